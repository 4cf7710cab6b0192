import type { InstallBridge } from "../../platform/page-transport.ts";
import { exposeObjects } from "./calls.ts";
import { reportClicks } from "./click-analytics.ts";
import { reportErrors, runEach } from "./start-up.ts";
import { followAppTheme, followTone } from "./theme-bootstrap.ts";

export const install: InstallBridge = (transport) => {
  const was = (argument: string) => transport.startArguments.includes(argument);
  runEach([
    () => reportErrors(transport),
    () => reportClicks(transport, "onboarding"),
    () =>
      exposeObjects(transport, {
        zp: {
          dictationSupported: !was("--zp-dictation-supported=0"),
          dictationAssetsInstalled: was("--zp-dictation-assets=1"),
          cloudIsLocal: was("--zp-local-cloud=1"),
        },
      }),
    () => followTone(transport),
    () => followAppTheme(transport),
  ]);
};
