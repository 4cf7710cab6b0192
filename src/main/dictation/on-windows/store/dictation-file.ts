/** The one file of the dictation store. It is read once and held in memory, and written whole at every change. */
import { readdirSync, renameSync, rmSync } from "node:fs";
import { basename, dirname, join } from "node:path";
import { isFields } from "../../../../common/rules/loose-json.ts";
import type { Clock } from "../../../base/clock.ts";
import { codeOf, readJsonFile, writeWhole } from "../../../base/files/whole-file.ts";
import type { Log } from "../../../base/reporting.ts";
import { emptyState, type StoreState, sanitize } from "./state.ts";

export interface DictationFile {
  /** Only `change` may alter it. */
  state(): StoreState;
  /** When the work or the save fails, the state is as it was before. */
  change<Result>(apply: (state: StoreState) => Result): Result;
  /** The time, as rows carry it. */
  stamp(): string;
  readonly clock: Pick<Clock, "now">;
}

export interface DictationFileOptions {
  file: string;
  clock: Pick<Clock, "now">;
  log: Log;
}

/** Throws for a file that the disk refuses to read, since a later save would replace it. */
export function createDictationFile({ file, clock, log }: DictationFileOptions): DictationFile {
  removeLeftovers(file);
  let state = load(file, log);

  return {
    clock,
    state: () => state,
    stamp: () => new Date(clock.now()).toISOString().replace("Z", "000+00:00"),
    change(apply) {
      const before = JSON.stringify(state);
      try {
        const result = apply(state);
        writeWhole(file, JSON.stringify(state), { ownerOnly: true, flush: true });
        return result;
      } catch (error) {
        state = JSON.parse(before);
        throw error;
      }
    },
  };
}

function load(file: string, log: Log): StoreState {
  const found = readJsonFile(file);
  if (found.state === "missing") return emptyState();
  if (found.state === "read" && isFields(found.value)) return sanitize(found.value);
  // Whatever the disk refused has a code, and text that is no JSON has none.
  if (found.state === "damaged" && codeOf(found.error)) throw found.error;
  renameSync(file, `${file}.corrupt`);
  log(`[dictation-store] ${file} was unreadable; kept as .corrupt, starting empty`);
  return emptyState();
}

/** A save that was cut short leaves the user's words in a file that nobody reads. */
function removeLeftovers(file: string): void {
  try {
    const isLeftover = (name: string) => name.startsWith(`${basename(file)}.`) && name.endsWith(".tmp");
    for (const name of readdirSync(dirname(file)).filter(isLeftover)) rmSync(join(dirname(file), name));
  } catch {
    // There is no folder yet, or nothing that may be removed.
  }
}
