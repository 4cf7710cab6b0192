/** Finds a Chromium-family browser: the one `TAMSEL_BROWSER` names, else one on PATH, else one in its usual place. */
import { accessSync, constants, statSync } from "node:fs";
import { posix, win32 } from "node:path";
import type { Os } from "../desktop.ts";

const NAMES = [
  "chromium",
  "chromium-browser",
  "google-chrome-stable",
  "google-chrome",
  "chrome",
  "microsoft-edge-stable",
  "microsoft-edge",
  "msedge",
  "brave-browser",
  "brave",
  "vivaldi",
];

const MAC_APPS = ["Chromium", "Google Chrome", "Microsoft Edge", "Brave Browser", "Vivaldi"];
const WINDOWS_PROGRAMS = [
  "Google\\Chrome\\Application\\chrome.exe",
  "Microsoft\\Edge\\Application\\msedge.exe",
  "Chromium\\Application\\chrome.exe",
  "BraveSoftware\\Brave-Browser\\Application\\brave.exe",
];

export interface BrowserSearch {
  os: Os;
  env: Record<string, string | undefined>;
  isProgram?: (path: string) => boolean;
}

/** The browser's program, or null when this computer has none. */
export function findBrowser({ os, env, isProgram = isProgramFile }: BrowserSearch): string | null {
  if (env.TAMSEL_BROWSER) return env.TAMSEL_BROWSER;
  return places(os, env).find(isProgram) ?? null;
}

function places(os: Os, env: BrowserSearch["env"]): string[] {
  const path = os === "win32" ? win32 : posix;
  const folders = (env.PATH ?? env.Path ?? "").split(path.delimiter).filter(Boolean);
  const ending = os === "win32" ? ".exe" : "";
  const onPath = NAMES.flatMap((name) => folders.map((folder) => path.join(folder, name + ending)));
  if (os === "darwin") {
    const roots = ["/Applications", path.join(env.HOME ?? "/", "Applications")];
    return [
      ...onPath,
      ...MAC_APPS.flatMap((app) => roots.map((root) => `${root}/${app}.app/Contents/MacOS/${app}`)),
    ];
  }
  if (os === "win32") {
    const roots = [env.ProgramFiles, env["ProgramFiles(x86)"], env.LOCALAPPDATA].filter(
      (root) => root !== undefined,
    );
    return [
      ...onPath,
      ...WINDOWS_PROGRAMS.flatMap((program) => roots.map((root) => path.join(root, program))),
    ];
  }
  return onPath;
}

function isProgramFile(path: string): boolean {
  try {
    accessSync(path, constants.X_OK);
    return statSync(path).isFile();
  } catch {
    return false;
  }
}
