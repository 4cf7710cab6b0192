import type { Cloud } from "../../cloud/index.ts";
import type { Dictation } from "../../dictation/index.ts";

/** Given at the pane's start, so that its first paint already offers only what this computer can do. */
export function onboardingArgs({
  cloud,
  dictation,
}: {
  cloud: Pick<Cloud, "config">;
  dictation: Pick<Dictation, "support">;
}): string[] {
  const support = dictation.support();
  return [
    `--zp-dictation-supported=${support.supported ? 1 : 0}`,
    ...(support.supported && support.assetsInstalled ? ["--zp-dictation-assets=1"] : []),
    ...cloudArgs(cloud),
  ];
}

/** Without an account service of its own, a page shows nothing that needs one. */
export function cloudArgs({ config }: Pick<Cloud, "config">): string[] {
  return config.isLocal ? ["--zp-local-cloud=1"] : [];
}
