import { arch, release } from "node:os";
import { fieldsOf } from "../../common/rules/loose-json.ts";
import type { DesktopApp } from "../../platform/desktop.ts";
import type { Analytics } from "../base/analytics.ts";
import type { FlagFiles } from "../base/flag-files.ts";
import type { SettingsStore } from "../base/settings-store.ts";
import type { Environment } from "../base/system.ts";

export interface LaunchFacts {
  app: Pick<DesktopApp, "os" | "osVersion" | "version">;
  env: Environment;
  analytics: Analytics;
  flags: Pick<FlagFiles, "markFirstLaunch">;
  settings: SettingsStore;
}

export function trackFirstLaunchOnce({ app, analytics, flags }: LaunchFacts): void {
  if (!flags.markFirstLaunch()) return;
  analytics.track("app_first_launch", { appVersion: app.version, os: app.os, osVersion: app.osVersion() });
}

/** Called when the first pane has loaded. Only a launch that gets so far proves that an update is in. */
export function recordUsableAnalyticsLaunch({ app, env, analytics, settings }: LaunchFacts): void {
  analytics.track("app_launched", {
    launch_reason: env.TAMSEL_LAUNCH_REASON ?? "user",
    osVersion: release(),
    architecture: arch(),
  });
  const { from, to } = fieldsOf(settings.readSettings().analyticsPendingUpdate);
  if (to !== app.version) return;
  analytics.track("app_update_installed", { version_from: from, version_to: to });
  settings.writeSettings({ analyticsPendingUpdate: undefined });
}
