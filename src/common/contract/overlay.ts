import { bridgeObject, lasting, notice, push } from "./operations.ts";
import type { OverlayPrefs } from "./records/app.ts";
import type { Size } from "./records/geometry.ts";

/** What the dictation pill's page asks of its window. The page knows when it should be seen; where is not its business. */
export const pallmoor = bridgeObject("pallmoor", ["overlay"], {
  overlaySetVisible: notice<[visible: boolean]>(),
  /** The size that the window should have, with room for the pill's shadow. */
  overlaySetSize: notice<[size: Size]>(),
  /** The words heard so far, for the box above the pill. */
  overlaySetTranscript: notice<[text: string]>(),
  /** A button of the pill went down. That can make the app the active one, and the words must still land in the other. */
  overlayPressStamp: notice(),
  onBatteryWarning: lasting(push<{ active: boolean }>()),
  onLiveTranscript: lasting(push<boolean>()),
  onOverlayPrefs: lasting(push<OverlayPrefs>()),
});
