/** The choices of the Settings screen that belong to no other domain. */
import type { Domain } from "../../base/domain.ts";
import { removeCutWrites } from "../../base/files/whole-file.ts";
import type { Host } from "../../base/host.ts";
import { registerLoginItem } from "./login-item.ts";
import { preparePermissionIdentityReview } from "./permission-review.ts";
import { registerSettingsSwitches } from "./settings-switches.ts";

export function createSettings({ dataDir, desktop: { app }, flags, settings }: Host): Domain {
  return {
    operations(registry) {
      registerSettingsSwitches(registry, settings);
      registerLoginItem(registry, app);
    },
    startSteps: {
      prepare: {
        "permission review": () => preparePermissionIdentityReview(app, settings, flags),
      },
      afterWindow: { "cut writes": () => removeCutWrites(dataDir) },
    },
  };
}
