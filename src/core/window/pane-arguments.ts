import type { AppParts } from "../app-parts.ts";

/** Given at the pane's start, so that its first paint already offers only what this computer can do. */
export function onboardingArgs(parts: Pick<AppParts, "cloud" | "dictation" | "env" | "flags">): string[] {
  const support = parts.dictation.support();
  return [
    `--zp-returning-user=${parts.flags.isOnboarded() ? 1 : 0}`,
    `--zp-dictation-supported=${support.supported ? 1 : 0}`,
    ...(support.supported && support.assetsInstalled ? ["--zp-dictation-assets=1"] : []),
    ...(parts.cloud.config.isLocal ? ["--zp-local-cloud=1"] : []),
    ...(parts.env.ZP_ONBOARDING_REVIEW === "1" ? ["--zp-onboarding-review=1"] : []),
  ];
}
