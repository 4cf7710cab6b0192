/**
 * When the app's identity toward macOS changes, macOS forgets every privacy grant. Whoever had set the app up before
 * is then taken to Settings, once.
 */

import type { DesktopApp } from "../../../platform/desktop.ts";
import type { FlagFiles } from "../../base/flag-files.ts";
import type { SettingsStore } from "../../base/settings-store.ts";

const PERMISSION_IDENTITY_VERSION = 2;

export function preparePermissionIdentityReview(
  { os, isPackaged }: Pick<DesktopApp, "os" | "isPackaged">,
  settings: SettingsStore,
  flags: Pick<FlagFiles, "isOnboarded">,
): void {
  if (os !== "darwin" || !isPackaged) return;
  if (settings.readSettings().permissionIdentityVersion === PERMISSION_IDENTITY_VERSION) return;
  settings.writeSettings({
    permissionIdentityVersion: PERMISSION_IDENTITY_VERSION,
    permissionIdentityReviewNeeded: flags.isOnboarded(),
  });
}

/** True when a review was pending. It no longer is. */
export function consumePermissionIdentityReview(settings: SettingsStore): boolean {
  const isPending = settings.isOn("permissionIdentityReviewNeeded");
  if (isPending) settings.writeSettings({ permissionIdentityReviewNeeded: false });
  return isPending;
}
