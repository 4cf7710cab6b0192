/** The least that must happen before the browser can start. It is bundled apart, so keep its imports few. */

import type { ChromiumDesktop } from "../../platform/chromium/desktop.ts";
import type { Log } from "../base/reporting.ts";
import { createBackendLog } from "./folders/backend-log.ts";
import { resolveUserDataDir } from "./folders/data-dir.ts";
import { chooseLogDirectory } from "./folders/log-paths.ts";
import { type DesktopOptions, openDesktop } from "./open-desktop.ts";

export interface LaunchOptions extends DesktopOptions {
  home: string;
  /** Writes a line in the terminal that started the app. */
  tell?(line: string): void;
}

export interface Launch extends LaunchOptions {
  dataDir: string;
  logDir: string;
  log: Log;
  /** The desktop, whose browser is starting. */
  desktop: ChromiumDesktop;
}

/** Null when the app already runs: that copy has been asked to show itself. */
export async function launch(options: LaunchOptions): Promise<Launch | null> {
  const { os, env, home } = options;
  const dataDir = resolveUserDataDir(home, { os, env, log: options.tell });
  const logDir = chooseLogDirectory({ os, env, homeDir: home });
  const log = createBackendLog({ dir: logDir });
  const desktop = openDesktop(options, dataDir, log);
  if (!(await desktop.app.requestSingleInstanceLock())) return null;
  // Those who wait for the browser hear of a failure. Until then it mustn't count as an unhandled rejection.
  desktop.app.whenReady().catch(() => {});
  return { ...options, dataDir, logDir, log, desktop };
}
