import type { InstallBridge } from "../../platform/page-transport.ts";
import { exposeObjects } from "./calls.ts";
import { reportErrors, runEach } from "./start-up.ts";
import { followAppTheme } from "./theme-bootstrap.ts";

export const install: InstallBridge = (transport) =>
  runEach([
    () => followAppTheme(transport),
    () => reportErrors(transport),
    () => exposeObjects(transport, { zpWebView: { filePath: (file) => transport.pathOfFile(file) } }),
  ]);
