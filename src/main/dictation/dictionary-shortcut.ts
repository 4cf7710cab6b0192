/** The system-wide key that adds a selection to the Dictionary. */

import type { DictionaryShortcut } from "../../common/contract/records/app.ts";
import type { Shortcuts } from "../../platform/desktop.ts";
import type { CancelTimer, Clock } from "../base/clock.ts";
import type { SettingsStore } from "../base/settings-store.ts";

const DEFAULT_ACCELERATOR = "Control+Option+D";
/**
 * At least two modifiers. With fewer, a key that was written into the settings file could take a letter from
 * every app.
 */
const USABLE = /^$|^(?:(?:Command|Control|Option|Shift)\+){2,4}(?:[A-Z\d]|F[1-9]|F1[0-2])$/;
/** How long the key is given up for while Settings records a new one. Settings may never end that. */
const CAPTURE_LIMIT_MS = 15_000;

const SYMBOLS: Record<string, string> = { Command: "⌘", Control: "⌃", Option: "⌥", Shift: "⇧" };

export interface DictionaryShortcutParts {
  clock: Clock;
  shortcuts: Pick<Shortcuts, "register" | "unregister">;
  settings: Pick<SettingsStore, "readSettings" | "writeSettingsOrThrow">;
  pressed(): void;
  isQuitting(): boolean;
}

export interface DictionaryShortcutKeeper {
  state(): DictionaryShortcut;
  /** Takes the stored key from the system, in place of any that is held. */
  resume(): Promise<DictionaryShortcut>;
  /** Gives the key up while Settings records a new one. */
  suspend(): DictionaryShortcut;
  /**
   * Stores another key; empty turns the shortcut off. False when the system refuses the key, and rejects when
   * the disk does. The old key then stays.
   */
  change(accelerator: string): Promise<boolean>;
  unregister(): void;
}

export function createDictionaryShortcut(parts: DictionaryShortcutParts): DictionaryShortcutKeeper {
  let registered: string | null = null;
  let cancelResume: CancelTimer | undefined;

  /** Empty when the user has turned it off. */
  function stored(): string {
    const { dictionaryShortcut } = parts.settings.readSettings();
    return typeof dictionaryShortcut === "string" && USABLE.test(dictionaryShortcut)
      ? dictionaryShortcut
      : DEFAULT_ACCELERATOR;
  }

  function state(): DictionaryShortcut {
    const accelerator = stored();
    const keys = accelerator.split("+").map((key) => SYMBOLS[key] ?? key);
    return {
      accelerator,
      display: keys.join("") || "Off",
      enabled: accelerator !== "",
      registered: accelerator === "" || accelerator === registered,
    };
  }

  async function resume(): Promise<DictionaryShortcut> {
    unregister();
    const accelerator = stored();
    if (!parts.isQuitting()) await register(accelerator);
    return state();
  }

  function suspend(): DictionaryShortcut {
    unregister();
    cancelResume = parts.clock.after(CAPTURE_LIMIT_MS, resume);
    return state();
  }

  async function change(accelerator: string): Promise<boolean> {
    unregister();
    try {
      if (!(await register(accelerator))) return false;
      parts.settings.writeSettingsOrThrow({ dictionaryShortcut: accelerator });
      return true;
    } finally {
      await resume();
    }
  }

  async function register(accelerator: string): Promise<boolean> {
    // Noted before the system has answered, so that a suspension meanwhile gives the key up.
    registered = accelerator;
    const isOurs = !accelerator || (await parts.shortcuts.register(accelerator, parts.pressed));
    if (!isOurs && registered === accelerator) registered = null;
    return isOurs;
  }

  function unregister(): void {
    cancelResume?.();
    if (registered) parts.shortcuts.unregister(registered);
    registered = null;
  }

  return { state, resume, suspend, change, unregister };
}
