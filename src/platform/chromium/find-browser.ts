/** Finds Chromium-family browsers: the one `TAMSEL_BROWSER` names, else those on PATH and in their usual places. */
import { createHash } from "node:crypto";
import { existsSync, readFileSync, realpathSync, statSync } from "node:fs";
import { basename, isAbsolute, join, posix, relative, sep, win32 } from "node:path";
import type { Os } from "../desktop.ts";
import { isProgram } from "../is-program.ts";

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
export function findBrowser(search: BrowserSearch): string | null {
  return findBrowsers(search)[0] ?? null;
}

/** All browsers on this computer, the preferred one first. */
function findBrowsers({ os, env, isProgram: canRun = isProgram }: BrowserSearch): string[] {
  if (env.TAMSEL_BROWSER) return [env.TAMSEL_BROWSER];
  return [...new Set(places(os, env).filter(canRun))];
}

/** A browser, and the folder for its data. Only one browser may use it at a time. */
export interface BrowserSeat {
  program: string;
  profile: string;
}

/**
 * The ways to start a browser on this computer, in the order to try them. On Linux one may be shut off from the hidden
 * folders of the home, as every snap is, and has its profile in the folder that snaps have for their data. Once a
 * profile is there it stays in use: it holds what the pages have stored.
 */
export function findSeats(search: BrowserSearch, home: string, profile: string): BrowserSeat[] {
  return findBrowsers(search).flatMap((program) => {
    const usual = { program, profile };
    if (search.os !== "linux" || isVisible(home, profile)) return [usual];
    const name = snapOf(program);
    const id = createHash("sha256").update(profile).digest("hex").slice(0, 8);
    const open = join(home, "snap", name || basename(program), "common", `tamsel-${id}`);
    return name || existsSync(open) ? [{ program, profile: open }] : [usual, { program, profile: open }];
  });
}

function isVisible(home: string, folder: string): boolean {
  const way = relative(home, folder);
  return !isAbsolute(way) && !way.split(sep)[0]?.startsWith(".");
}

/** The snap behind a program, which may be a link into its folder or a script that starts it; else empty. */
function snapOf(program: string): string {
  const inSnaps = /\/snap\/bin\/([\w-]+)/;
  try {
    if (inSnaps.test(program) || basename(realpathSync(program)) === "snap") return basename(program);
    return statSync(program).size < 10_000 ? (inSnaps.exec(readFileSync(program, "utf8"))?.[1] ?? "") : "";
  } catch {
    return "";
  }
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
