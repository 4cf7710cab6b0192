/** The version that runs, the check for a newer one, and the "Update now" click. */

import type { Answer } from "../../common/contract/answers.ts";
import { zpDash } from "../../common/contract/app.ts";
import type { UpdateInfo, UpdateStage, UpdateStart } from "../../common/contract/records/app.ts";
import type { PageRegistry } from "../base/page-registry.ts";

export interface UpdateParts {
  version: string;
  updater: Updater;
}

export interface Updater {
  /** Never rejects. */
  check(): Promise<UpdateInfo>;
  /** The newest release that any check has found. */
  newest(): UpdateInfo | null;
  isInstalling(): boolean;
  isDownloadComplete(): boolean;
  /** Tells the dashboard how far the update is. */
  showStage(stage: UpdateStage, version: string): void;
  /** Downloads, waits for a quiet moment and hands over to the install program. Never rejects. */
  install(update: UpdateInfo): Promise<Answer<UpdateStart>>;
}

/** The updater of a build that is not updated by the app itself, such as a working copy. */
export const noUpdates: Updater = {
  check: async () => ({ available: false, noUpdater: true }),
  newest: () => null,
  isInstalling: () => false,
  isDownloadComplete: () => false,
  showStage() {},
  install: async () => ({ ok: false, error: "no update available" }),
};

export function registerUpdateOperations(registry: PageRegistry, { version, updater }: UpdateParts): void {
  registry.handle(zpDash.members.getVersion, () => version);
  registry.handle(zpDash.members.canUpdate, () => updater !== noUpdates);
  registry.handle(zpDash.members.checkUpdate, () => updater.check());

  registry.handle(zpDash.members.startUpdate, async () => {
    if (updater.isInstalling()) {
      const downloadComplete = updater.isDownloadComplete();
      if (downloadComplete) updater.showStage("preparing", updater.newest()?.version ?? "");
      return { ok: true, inProgress: true, restartRequested: true, downloadComplete };
    }

    // The offer on screen can be hours old, and installing it would bring a release that is no longer the newest.
    await updater.check();
    if (updater.isInstalling()) return { ok: true, inProgress: true };
    const update = updater.newest();
    if (!update?.available) return { ok: false, error: "no update available" };
    return updater.install(update);
  });
}
