/** New versions of the app: found in a signed feed, and installed when the user asks for it. */

import { zpDash } from "../../common/contract/app.ts";
import type { Domain } from "../base/domain.ts";
import type { Host } from "../base/host.ts";
import { platformFeatures } from "../base/platform-features.ts";
import type { Cloud } from "../cloud/index.ts";
import type { Notifications } from "../notifications/index.ts";
import { createChecks, UPDATE_RECHECK_MS } from "./feed/checks.ts";
import { type Feed, feedFrom } from "./feed/feed.ts";
import type { Release } from "./feed/release.ts";
import { createInstaller, type InstallerNeeds } from "./install/installer.ts";
import { restoreLoginItem } from "./install/login-item-note.ts";
import { maybeShowWhatsNew, showUpdateNotice } from "./news.ts";
import { noUpdates, registerUpdateOperations } from "./update-operations.ts";

const FIRST_CHECK_MS = 1500;
/** How long What's New waits, so that the dashboard paints first. */
const WHATS_NEW_MS = 700;

export interface UpdatesNeeds extends InstallerNeeds {
  cloud: Pick<Cloud, "fetchPilotUpdateManifest">;
  notifications: Pick<Notifications, "cardActivation" | "showCard">;
}

export interface Updates extends Domain {
  /** From the click on "Update now" until the app quits or the update fails. */
  isInstalling(): boolean;
}

export function createUpdates(host: Host, needs: UpdatesNeeds): Updates {
  const { clock, dataDir, desktop, mainWindow, quit } = host;
  // A copy that is told which app to replace may be tried on any computer.
  const canReplace = platformFeatures(host.os).appUpdates || host.env.ZP_APP_PATH;
  const feed = canReplace ? feedFrom(host.env) : null;
  const updater = feed ? createUpdater(host, needs, feed) : null;

  /** Only in the dashboard. After a launch into the sign-in or the first run, a later one tells the user. */
  function offerWhatsNew(): void {
    if (mainWindow.dashboard()) quit.cancelOnQuit(clock.after(WHATS_NEW_MS, () => maybeShowWhatsNew(host)));
  }

  return {
    isInstalling: () => updater?.isInstalling() ?? false,
    operations: (registry) =>
      registerUpdateOperations(registry, {
        version: desktop.app.version,
        updater: updater ?? noUpdates,
      }),
    startSteps: {
      prepare: { "login item": () => restoreLoginItem(desktop.app, dataDir) },
      afterWindow: { "update checks": () => updater?.start(), "what's new": offerWhatsNew },
    },
  };
}

function createUpdater(host: Host, { cloud, notifications, ...work }: UpdatesNeeds, feed: Feed) {
  const { clock, desktop, pages, quit } = host;
  const { members } = zpDash;
  const installer = createInstaller(host, work);
  const checks = createChecks(host, {
    feed,
    fetchPilotUpdateManifest: cloud.fetchPilotUpdateManifest,
    isInstalling: installer.isInstalling,
    onFound(newest) {
      pages.push(members.onUpdateAvailable, offerOf(newest));
      showUpdateNotice(host, notifications, newest);
    },
  });

  pages.onLoaded((page) => {
    if (page.kind !== "dashboard") return;
    const newest = checks.newest();
    const step = installer.progress();
    if (newest) pages.pushTo(page, members.onUpdateAvailable, offerOf(newest));
    if (step) pages.pushTo(page, members.onUpdateStage, step);
  });

  return {
    ...installer,
    check: checks.run,
    newest: checks.newest,
    start() {
      quit.cancelOnQuit(clock.after(FIRST_CHECK_MS, checks.runWhenDue));
      quit.cancelOnQuit(clock.every(UPDATE_RECHECK_MS, () => void checks.run()));
      for (const event of ["resume", "unlock-screen", "user-did-become-active"] as const)
        quit.cancelOnQuit(desktop.power.on(event, checks.runWhenDue));
      quit.cancelOnQuit(desktop.app.onDidBecomeActive(checks.runWhenDue));
    },
  };
}

const offerOf = ({ version, notes }: Release) => ({ version, notes });
