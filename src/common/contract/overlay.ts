import { bridgeObject, lasting, notice, push } from "./operations.ts";
import type { OverlayPrefs } from "./records/app.ts";
import type { Size } from "./records/geometry.ts";

/**
 * What the dictation pill's page asks of its window. The page decides when the window is shown, and the main
 * process where.
 */
export const pallmoor = bridgeObject("pallmoor", ["overlay"], {
  overlaySetVisible: notice<[visible: boolean]>(),
  /** The size that the window should have, with room for the pill's shadow. */
  overlaySetSize: notice<[size: Size]>(),
  /** The words heard so far, for the box above the pill. */
  overlaySetTranscript: notice<[text: string]>(),
  /**
   * A button of the pill was pressed. That can make Tamsel the active app, but the dictated words must still
   * go to the app that was active before.
   */
  overlayPressStamp: notice(),
  onBatteryWarning: lasting(push<{ active: boolean }>()),
  onLiveTranscript: lasting(push<boolean>()),
  onOverlayPrefs: lasting(push<OverlayPrefs>()),
});
