import {
  type BridgeRoutine,
  SMALL_WINDOWS,
  type SmallWindowName,
} from "../../common/contract/small-windows.ts";
import type { InstallBridge, PageTransport } from "../../platform/page-transport.ts";
import { exposeObjects } from "./calls.ts";
import { reportClicks } from "./click-analytics.ts";
import { reportErrors, runEach } from "./start-up.ts";
import { followAppTheme, followTone } from "./theme-bootstrap.ts";

const ROUTINES: Record<BridgeRoutine, (transport: PageTransport) => void> = {
  errors: reportErrors,
  clicks: (transport) => reportClicks(transport, transport.kind),
  tone: followTone,
};

export const install: InstallBridge = (transport) => {
  const name = transport.kind as SmallWindowName;
  const { routines = [] } = SMALL_WINDOWS[name];
  runEach([
    () => followAppTheme(transport),
    ...routines.map((routine) => () => ROUTINES[routine](transport)),
    () => exposeObjects(transport),
  ]);
};
