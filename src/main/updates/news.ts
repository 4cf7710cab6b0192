/** The two times that the app speaks of versions unasked: once after an update, and once when there is a new one. */

import { zpDash } from "../../common/contract/app.ts";
import type { Host } from "../base/host.ts";
import type { Notifications } from "../notifications/index.ts";
import { compareVersions, type Release } from "./feed/release.ts";
import { notesFor } from "./release-notes.ts";

/** Called at a launch that opens the dashboard. Shows the notes of a version once, after an update to it. */
export function maybeShowWhatsNew({
  desktop,
  flags,
  pages,
}: Pick<Host, "desktop" | "flags" | "pages">): void {
  const { version } = desktop.app;
  const seen = flags.readLastSeenVersion();
  if (seen === version) return;
  // A new user has just been shown around, and needs no notes.
  const notes = seen !== null && compareVersions(version, seen) > 0 ? notesFor(version) : null;
  if (notes) pages.push(zpDash.members.onWhatsNew, { version, ...notes });
  flags.writeLastSeenVersion(version);
}

/** A card for a user who has no window open. An open one shows the update at the foot of its rail. */
export function showUpdateNotice(
  { errors, flags, mainWindow, settings }: Pick<Host, "errors" | "flags" | "mainWindow" | "settings">,
  { cardActivation, showCard }: Pick<Notifications, "cardActivation" | "showCard">,
  { version }: Release,
): void {
  if (!flags.isOnboarded() || settings.readSettings().updateNoticeVersion === version) return;
  settings.writeSettings({ updateNoticeVersion: version });
  if (mainWindow.window()?.isVisible()) return;

  async function open(): Promise<void> {
    await mainWindow.openDashboard(undefined, { userAsked: true, reason: "update-notice-click" });
    await cardActivation.guardNoticeActivation();
  }
  try {
    showCard({
      title: `Tamsel ${version} is available`,
      body: "Open Tamsel to update. It restarts when ready.",
      tone: "none",
      onPress: cardActivation.activateForNoticePress,
      onClick: () => void open().catch((error) => errors.reportError("update-notice", error)),
    });
  } catch (error) {
    errors.reportError("update-notice", error);
  }
}
