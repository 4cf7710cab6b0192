/** What has happened once on this computer, each fact a small file in the data folder. */
import { existsSync } from "node:fs";
import { join } from "node:path";
import { fieldsOf } from "../../common/rules/loose-json.ts";
import type { Clock } from "./clock.ts";
import { readJsonFile, writeWhole } from "./files/whole-file.ts";
import type { ReportError } from "./reporting.ts";

/** Flow 1 set dictation up for everyone and showed Meetings; since flow 2 dictation is a choice. */
const CURRENT_FLOW = 2;

/** The writers answer false when the disk refused, and the fact then stays as it was. */
export interface FlagFiles {
  /** True once in a data folder's life. False when the mark can't be written, or every launch would be the first. */
  markFirstLaunch(): boolean;
  isOnboarded(): boolean;
  /** 0 before onboarding. A damaged record counts as flow 1, the reading that takes no feature away. */
  onboardedFlow(): 0 | 1 | 2;
  /** Whether onboarding ended with dictation wanted, be it possible on this computer or not. */
  onboardedWithDictation(): boolean;
  markOnboarded(choice: { dictation: boolean }): boolean;
  /** For a computer that is set up. Flow 1 has dictation always on, so turning it off moves the record to flow 2. */
  saveDictationChoice(dictation: boolean): boolean;
  readLastSeenVersion(): string | null;
  writeLastSeenVersion(version: string): boolean;
}

export function createFlagFiles(parts: {
  dataDir: string;
  clock: Clock;
  reportError: ReportError;
}): FlagFiles {
  const firstRun = join(parts.dataDir, "first-run.json");
  const onboarded = join(parts.dataDir, "onboarded.json");
  const lastSeenVersion = join(parts.dataDir, "last-seen-version.json");

  function write(file: string, facts: object): boolean {
    try {
      writeWhole(file, JSON.stringify({ at: parts.clock.now(), ...facts }));
      return true;
    } catch (error) {
      parts.reportError("flag-file", error);
      return false;
    }
  }

  function onboardedFlow(): 0 | 1 | 2 {
    if (!existsSync(onboarded)) return 0;
    return Number(read(onboarded).flow) >= CURRENT_FLOW ? CURRENT_FLOW : 1;
  }

  return {
    markFirstLaunch: () => !existsSync(firstRun) && write(firstRun, {}),
    isOnboarded: () => existsSync(onboarded),
    onboardedFlow,
    onboardedWithDictation: () => onboardedFlow() === 1 || read(onboarded).dictation === true,
    markOnboarded: ({ dictation }) => write(onboarded, { flow: CURRENT_FLOW, dictation }),
    saveDictationChoice: (dictation) =>
      write(onboarded, { ...read(onboarded), dictation, flow: dictation ? onboardedFlow() : CURRENT_FLOW }),
    readLastSeenVersion() {
      const { version } = read(lastSeenVersion);
      return typeof version === "string" ? version : null;
    },
    writeLastSeenVersion: (version) => write(lastSeenVersion, { version }),
  };
}

function read(file: string): Record<string, unknown> {
  const found = readJsonFile(file);
  return found.state === "read" ? fieldsOf(found.value) : {};
}
