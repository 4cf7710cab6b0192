/** What the browser reads from its profile as it starts, and has no switches for. */
import { mkdirSync, readFileSync, readlinkSync, renameSync, rmSync, writeFileSync } from "node:fs";
import { hostname } from "node:os";
import { join } from "node:path";
import type { Look } from "../desktop.ts";

interface Preferences {
  autofill?: object;
  browser?: object;
  extensions?: object;
  profile?: object;
}

/** Larger than any display: the browser cuts it down to the work area before the window is shown. */
const FILLING = { left: 0, top: 0, right: 30_000, bottom: 30_000, maximized: true };

/** Windows that open under `fillingKey` fill the screen from their first frame. */
export function prepareProfile(profile: string, fillingKey?: string): void {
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
    ...(fillingKey && { browser: { ...before.browser, app_window_placement: { [fillingKey]: FILLING } } }),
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

/** The browser too starts afresh from a file that it can't read. */
function readPreferences(file: string): Preferences {
  try {
    return JSON.parse(readFileSync(file, "utf8")) ?? {};
  } catch {
    return {};
  }
}

function writeIfPossible(folder: string, name: string, text: string): void {
  const draft = join(folder, `${name}.new`);
  try {
    mkdirSync(folder, { recursive: true, mode: 0o700 });
    writeFileSync(draft, text, { mode: 0o600 });
    renameSync(draft, join(folder, name));
  } catch {
    // On a full disk the app still starts, with the file as it was.
  }
}
