/** `settings.json`: one flat record, read anew for every question and written whole. */
import { join } from "node:path";
import { type SwitchName, switchDefaults } from "../../common/contract/switches.ts";
import { type DictationKey, normalizeDictationHotkey } from "../../common/rules/dictation/dictation-keys.ts";
import { type Fields, isFields } from "../../common/rules/loose-json.ts";
import { readJsonFile, refusalIn, setAside, writeWhole } from "./files/whole-file.ts";
import type { ReportError } from "./reporting.ts";

/** A user can edit the file, so every reader checks the value it takes. */
export type Settings = Fields;

const DEFAULTS = {
  ...switchDefaults(),
  // These two are no rows of the switches' table, since `zpDash` has no operations for them.
  autoUpdateAgents: true,
  permissionIdentityReviewNeeded: false,
};

export interface SettingsStore {
  /** Empty when the file is missing. While it can't be read, what was read last. */
  readSettings(): Settings;
  /** Lays the changes over what is stored; `undefined` removes a key. A failure is reported and not thrown. */
  writeSettings(changes: Settings): void;
  /** Writes a choice of the user's, who must hear when the disk refuses. */
  writeSettingsOrThrow(changes: Settings): void;
  /** Only a stored true or false overrules a switch's default. */
  isOn(name: keyof typeof DEFAULTS): boolean;
  /** Stores the user's choice, and then tells the listeners. It throws when the disk refuses. */
  setSwitch(name: SwitchName, enabled: boolean): void;
  /** For what must follow a switch at once. Whatever can ask `isOn` when it starts needs no listener. */
  onSwitch(name: SwitchName, listener: (enabled: boolean) => void): void;
  currentDictationHotkey(): DictationKey;
}

export function createSettingsStore(dataDir: string, reportError: ReportError): SettingsStore {
  const file = join(dataDir, "settings.json");
  let last: Settings = {};
  const listeners = new Map<SwitchName, ((enabled: boolean) => void)[]>();

  function readSettings(): Settings {
    const found = readJsonFile(file);
    if (found.state === "missing") last = {};
    // A half-written file must not turn on what the user has turned off.
    else if (found.state === "read" && isFields(found.value)) last = found.value;
    return last;
  }

  function writeSettingsOrThrow(changes: Settings): void {
    const next = { ...readForWriting(), ...changes };
    writeWhole(file, JSON.stringify(next));
    last = next;
  }

  /** What can't be read may still be mended by hand, so it is never written over. */
  function readForWriting(): Settings {
    const found = readJsonFile(file);
    if (found.state === "missing") return {};
    if (found.state === "read" && isFields(found.value)) return found.value;
    const refusal = refusalIn(found);
    if (refusal) throw refusal;
    reportError("settings", new Error(`The settings could not be read and are kept as ${setAside(file)}`));
    return last;
  }

  return {
    readSettings,
    writeSettingsOrThrow,
    writeSettings(changes) {
      try {
        writeSettingsOrThrow(changes);
      } catch (error) {
        reportError("settings", error);
      }
    },
    isOn(name) {
      const stored = readSettings()[name];
      return typeof stored === "boolean" ? stored : DEFAULTS[name];
    },
    setSwitch(name, enabled) {
      writeSettingsOrThrow({ [name]: enabled });
      for (const listener of listeners.get(name) ?? []) {
        try {
          listener(enabled);
        } catch (error) {
          // The value is stored, so the page must not take it back.
          reportError("settings", error);
        }
      }
    },
    onSwitch: (name, listener) => void listeners.set(name, [...(listeners.get(name) ?? []), listener]),
    currentDictationHotkey: () => normalizeDictationHotkey(readSettings().dictationHotkey),
  };
}
