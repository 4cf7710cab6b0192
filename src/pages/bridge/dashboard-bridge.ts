import type { InstallBridge } from "../../platform/page-transport.ts";
import { exposeObjects } from "./calls.ts";
import { reportClicks } from "./click-analytics.ts";
import { outputModes, reportActivity, reportErrors, runEach, startValue } from "./start-up.ts";
import { followAppTheme, followTone } from "./theme-bootstrap.ts";

export const install: InstallBridge = (transport) => {
  const modes = outputModes(transport.startArguments);
  const cloudIsLocal = transport.startArguments.includes("--zp-local-cloud=1");
  const appRun = startValue(transport.startArguments, "--zp-app-run=");
  const filePath = (file: unknown) => transport.pathOfFile(file);
  runEach([
    () => reportErrors(transport),
    () => reportClicks(transport, "dashboard"),
    () =>
      exposeObjects(transport, {
        zpDash: { platform: transport.os, appRun, cloudIsLocal, filePath },
        zpAgent: { ...modes, filePath },
        zpWebView: { filePath },
      }),
    () => followTone(transport),
    () => followAppTheme(transport),
    () => reportActivity(transport),
  ]);
};
