/** What the browser reads from its profile as it starts, and has no switches for. */
import { mkdirSync, readFileSync, readlinkSync, renameSync, rmSync, writeFileSync } from "node:fs";
import { hostname } from "node:os";
import { join } from "node:path";
import type { Look, Os, Rect } from "../desktop.ts";

interface Preferences {
  autofill?: object;
  browser?: { app_window_placement?: Record<string, { left: number; right: number }> };
  extensions?: object;
  partition?: object;
  profile?: object;
}

/**
 * Larger than any display: the browser cuts it down to the work area before the window is shown. Only for where the
 * display isn't known, since the browser can be busy for ever with painting so large a window.
 */
const LARGEST = { left: 0, top: 0, right: 30_000, bottom: 30_000 };

/**
 * The first window that ever opens under this key fills that display from its first frame. Each later one opens where
 * the user left the one before, which the browser notes by itself.
 */
export function placeFirstWindow(profile: string, key: string, os: Os, display?: Rect): void {
  const before = readPreferences(join(profile, "Default", "Preferences"));
  const place = { ...(display ? restored(display) : fitted(LARGEST)), maximized: os !== "darwin" };
  const app_window_placement = { ...before.browser?.app_window_placement, [key]: place };
  const wanted = { ...before, browser: { ...before.browser, app_window_placement } };
  writeIfPossible(join(profile, "Default"), "Preferences", JSON.stringify(wanted));
}

/**
 * Where the window lies once the user restores it. This counts in points, and how many the display has is not known yet:
 * one of 2560 pixels can have 1280.
 */
function restored({ x, y, width, height }: Rect) {
  const [left, top] = [x + 40, y + 40];
  const right = left + Math.min(1200, Math.round(width * 0.8));
  return { left, top, right, bottom: top + Math.min(700, Math.round(height * 0.8)) };
}

/**
 * No window is maximised on a Mac, nor by a tiling window manager, and the browser then paints one as large as it was
 * told. But one that comes from a display with another work area is fitted into the present one.
 */
function fitted(edges: typeof LARGEST) {
  const workArea = Object.entries(edges).map(([edge, at]) => [`work_area_${edge}`, at]);
  return { ...edges, ...Object.fromEntries(workArea) };
}

export function hasPlace(profile: string, key: string): boolean {
  const { browser } = readPreferences(join(profile, "Default", "Preferences"));
  const place = browser?.app_window_placement?.[key];
  return place !== undefined && place.right - place.left < LARGEST.right;
}

export function prepareProfile(profile: string): void {
  const folder = join(profile, "Default");
  const file = join(folder, "Preferences");
  const before = readPreferences(file);
  const wanted = {
    ...before,
    // An app's forms are no web site's: nothing typed there is kept, filled in, or sent off to be checked.
    credentials_enable_service: false,
    credentials_enable_autosignin: false,
    autofill: { ...before.autofill, profile_enabled: false, credit_card_enabled: false },
    profile: { ...before.profile, password_manager_leak_detection: false },
    // On Linux, the browser takes all of its colours from the GTK theme.
    extensions: { ...before.extensions, theme: { system_theme: 1 } },
    // The browser's own zoom of each site would come on top of the app's, which can't undo it.
    partition: undefined,
  };
  if (JSON.stringify(wanted) !== JSON.stringify(before))
    writeIfPossible(folder, "Preferences", JSON.stringify(wanted));
}

/**
 * A killed browser leaves its lock, a link to "<host name>-<process id>". The next one clears it only when the host name
 * is still the same. The app's own instance lock has already shown that nobody uses this profile.
 */
export function removeForeignLock(profile: string): void {
  const lock = join(profile, "SingletonLock");
  try {
    if (readlinkSync(lock).replace(/-\d+$/, "") !== hostname()) rmSync(lock);
  } catch {
    // A browser that ended in order has left no lock.
  }
}

/**
 * On Linux the browser fills a new window with the colour of the GTK theme until its first page is painted. This writes
 * a theme in the app's colour into the profile, and answers the variables that give it to this browser alone.
 */
export function provideGtkTheme(profile: string, { tone, background }: Look): Record<string, string> {
  const dark = tone === "dark";
  const builtIn = {
    "gtk-3.0": `Adwaita/gtk-contained${dark ? "-dark" : ""}.css`,
    "gtk-4.0": `Default/Default-${tone}.css`,
  };
  for (const [version, sheet] of Object.entries(builtIn)) {
    const css = `@import url("resource:///org/gtk/libgtk/theme/${sheet}");
window.chromium, window.chromium * { background-color: ${background}; }\n`;
    writeIfPossible(join(profile, "share", "themes", "Tamsel", version), "gtk.css", css);
  }
  return { GTK_DATA_PREFIX: profile, GTK_THEME: "Tamsel" };
}

/**
 * The variables for a browser that must open no other program. By itself it hands on a mail address without a
 * click or a question, and for a page in a sandbox no script of ours hears of it. It finds the programs that
 * open addresses by their names, so these come first on its path, and refuse.
 */
export function withoutOpeners(profile: string, env: NodeJS.ProcessEnv): NodeJS.ProcessEnv {
  const folder = join(profile, "Refused Programs");
  for (const name of ["xdg-open", "xdg-email"]) writeIfPossible(folder, name, "#!/bin/sh\nexit 1\n", 0o700);
  return { ...env, PATH: `${folder}:${env.PATH}` };
}

/** The browser too starts afresh from a file that it can't read. */
function readPreferences(file: string): Preferences {
  try {
    return JSON.parse(readFileSync(file, "utf8")) ?? {};
  } catch {
    return {};
  }
}

function writeIfPossible(folder: string, name: string, text: string, mode = 0o600): void {
  const draft = join(folder, `${name}.new`);
  try {
    mkdirSync(folder, { recursive: true, mode: 0o700 });
    writeFileSync(draft, text, { mode });
    renameSync(draft, join(folder, name));
  } catch {
    // On a full disk the app still starts, with the file as it was.
  }
}
