import type { TestContext } from "node:test";
import { turnedClock } from "../../../test/clock.ts";
import { scratchFolder } from "../../../test/folders.ts";
import { createFlagFiles } from "./flag-files.ts";
import { createSettingsStore } from "./settings-store.ts";

/** The real stores in a data folder that has never been used. */
export function freshStores(t: TestContext) {
  const dataDir = scratchFolder(t);
  const reported: string[] = [];
  const reportError = (source: string) => void reported.push(source);
  return {
    dataDir,
    reported,
    settings: createSettingsStore(dataDir, reportError),
    flags: createFlagFiles({ dataDir, clock: turnedClock(), reportError }),
  };
}
