import { homedir } from "node:os";
import { join } from "node:path";
import { type AppTheme, getTheme } from "../../common/rules/looks/agent-appearance.ts";
import { fieldsOf } from "../../common/rules/loose-json.ts";
import { type ChromiumDesktop, createChromiumDesktop } from "../../platform/chromium/desktop.ts";
import { findSeats } from "../../platform/chromium/find-browser.ts";
import type { Os } from "../../platform/desktop.ts";
import { readJsonFile } from "../base/files/whole-file.ts";
import type { Log } from "../base/reporting.ts";
import type { Environment } from "../base/system.ts";
import { instanceSocket } from "./running-copy.ts";
import { APP_ICON } from "./tray/app-icon.ts";
import { hostLook } from "./window/looks/window-looks.ts";

export interface DesktopOptions {
  os: Os;
  env: Environment;
  version: string;
  /** The folder with the built pages and scripts. */
  buildFolder: string;
  /** False only records what would leave the app, for tests. */
  outside?: boolean;
  /** Called in place of ending this process, for tests. */
  exitProcess?(code: number): void;
}

/** The host that draws the app's windows. Its browser starts with `whenReady`. */
export function openDesktop(options: DesktopOptions, dataDir: string, log: Log): ChromiumDesktop {
  const { os, env, version, buildFolder, outside = true, exitProcess } = options;
  const seats = findSeats({ os, env }, env.HOME || homedir(), join(dataDir, "browser"));
  if (seats.length === 0)
    throw new Error("Tamsel needs a Chromium-family browser. Install one, or name it in TAMSEL_BROWSER.");
  return createChromiumDesktop({
    os,
    env,
    browser: {
      seats,
      display: hasDisplay(options),
      xDisplay: os === "linux" ? env.DISPLAY : undefined,
      devToolsPort: Number(env.TAMSEL_DEVTOOLS_PORT) || undefined,
      isRoot: process.getuid?.() === 0,
      icon: APP_ICON,
    },
    look: hostLook(storedTheme(dataDir)),
    pagesFolder: join(buildFolder, "pages"),
    scriptsFolder: join(buildFolder, "host"),
    version,
    isPackaged: false,
    resourcesPath: buildFolder,
    instanceSocket: instanceSocket(dataDir, os),
    outside,
    exitProcess,
    log,
  });
}

/** The first window is on screen before the app has its settings store. */
function storedTheme(dataDir: string): AppTheme {
  const found = readJsonFile(join(dataDir, "settings.json"));
  return getTheme(found.state === "read" ? fieldsOf(found.value).agentTheme : undefined).id;
}

/** A Mac and a Windows computer always have one; elsewhere the session says so. */
export function hasDisplay({ os, env }: Pick<DesktopOptions, "os" | "env">): boolean {
  return env.TAMSEL_HEADLESS !== "1" && (os !== "linux" || Boolean(env.DISPLAY || env.WAYLAND_DISPLAY));
}
