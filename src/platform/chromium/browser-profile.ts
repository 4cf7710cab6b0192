import { mkdirSync, readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";

interface Preferences {
  autofill?: object;
  profile?: object;
}

/**
 * An app's forms are no web site's: the browser must not offer to keep or fill in what is typed there, nor send a
 * password off to be checked. It has no switches for that, only preferences, which it reads as it starts.
 */
export function prepareProfile(profile: string): void {
  const folder = join(profile, "Default");
  const file = join(folder, "Preferences");
  const before = readPreferences(file);
  const quiet = {
    ...before,
    credentials_enable_service: false,
    credentials_enable_autosignin: false,
    autofill: { ...before.autofill, profile_enabled: false, credit_card_enabled: false },
    profile: { ...before.profile, password_manager_leak_detection: false },
  };
  if (JSON.stringify(quiet) === JSON.stringify(before)) return;
  mkdirSync(folder, { recursive: true, mode: 0o700 });
  writeFileSync(file, JSON.stringify(quiet), { mode: 0o600 });
}

/** The browser too starts afresh from a file that it can't read. */
function readPreferences(file: string): Preferences {
  try {
    return JSON.parse(readFileSync(file, "utf8")) ?? {};
  } catch {
    return {};
  }
}
