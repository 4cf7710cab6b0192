import type { Environment } from "../../base/system.ts";
import type { DictationSupport } from "../gate/dictation.ts";

/** Given at the pane's start, so that its first paint already offers only what this computer can do. */
export function onboardingArgs(isOnboarded: boolean, support: DictationSupport, env: Environment): string[] {
  return [
    `--zp-returning-user=${isOnboarded ? 1 : 0}`,
    `--zp-dictation-supported=${support.supported ? 1 : 0}`,
    ...(support.supported && support.assetsInstalled ? ["--zp-dictation-assets=1"] : []),
    ...(env.ZP_ONBOARDING_REVIEW === "1" ? ["--zp-onboarding-review=1"] : []),
  ];
}
