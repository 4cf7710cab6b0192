/** The choices of the Settings screen that belong to no other domain. */
import { join } from "node:path";
import type { Domain } from "../../base/domain.ts";
import { removeCutWrites } from "../../base/files/whole-file.ts";
import type { Host } from "../../base/host.ts";
import { registerLoginItem } from "./login-item.ts";
import { preparePermissionIdentityReview } from "./permission-review.ts";
import { registerSettingsSwitches } from "./settings-switches.ts";

/**
 * The data folders from which cut writes are removed, because only the app itself writes whole files there.
 * The others also hold files of the user's, and of agents, browsers and installers.
 */
const OWN_FOLDERS = [
  ".",
  "agent-bin/commands",
  "agent-bin/reading",
  "background-tasks",
  "connectors",
  "preview-edits",
  "voice-samples",
];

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
      afterWindow: {
        "cut writes"() {
          for (const name of OWN_FOLDERS) removeCutWrites(join(dataDir, name));
        },
      },
    },
  };
}
