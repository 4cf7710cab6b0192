/** `settings.json`: one flat record, read anew for every question and written whole. */
import { join } from "node:path";
import { type DictationKey, normalizeDictationHotkey } from "../rules/dictation/dictation-keys.ts";
import { type Fields, fieldsOf, isFields } from "../rules/loose-json.ts";
import type { ReportError } from "./reporting.ts";
import { readJsonFile, setAside, writeWhole } from "./whole-file.ts";

/** A person can edit the file, so every reader checks the value it takes. */
export type Settings = Fields;

const SWITCH_DEFAULTS = {
  shareCrashReports: true,
  liveTranscript: true,
  agentCaffeinate: true,
  agentMeetings: true,
  agentSelectionCopy: true,
  agentSendNow: false,
  agentCodeChanges: true,
  agentBackupModel: true,
  agentModePicker: true,
  agentApprovalPicker: false,
  agentNewButton: true,
  agentNewWorktree: false,
  agentChatsInProjects: false,
  autoUpdateAgents: true,
  permissionIdentityReviewNeeded: false,
};

export type SwitchName = keyof typeof SWITCH_DEFAULTS;

export interface SettingsStore {
  /** Empty when the file is missing or can't be read. */
  readSettings(): Settings;
  /** Lays the changes over what is stored; `undefined` removes a key. A failure is reported and not thrown. */
  writeSettings(changes: Settings): void;
  /** The same for a choice of the user's, who must hear when the disk refuses. */
  writeSettingsOrThrow(changes: Settings): void;
  /** Only a stored true or false overrules a switch's default. */
  isOn(name: SwitchName): boolean;
  currentDictationHotkey(): DictationKey;
}

export function createSettingsStore(dataDir: string, reportError: ReportError): SettingsStore {
  const file = join(dataDir, "settings.json");

  function readSettings(): Settings {
    const found = readJsonFile(file);
    return found.state === "read" ? fieldsOf(found.value) : {};
  }

  function writeSettingsOrThrow(changes: Settings): void {
    writeWhole(file, JSON.stringify({ ...readForWriting(), ...changes }));
  }

  /** What can't be read may still be mended by hand, so it is never written over. */
  function readForWriting(): Settings {
    const found = readJsonFile(file);
    if (found.state === "missing") return {};
    if (found.state === "read" && isFields(found.value)) return found.value;
    reportError("settings", new Error(`The settings could not be read and are kept as ${setAside(file)}`));
    return {};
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
      return typeof stored === "boolean" ? stored : SWITCH_DEFAULTS[name];
    },
    currentDictationHotkey: () => normalizeDictationHotkey(readSettings().dictationHotkey),
  };
}
