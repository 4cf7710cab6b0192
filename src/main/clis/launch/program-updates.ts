import { statSync } from "node:fs";
import { basename, join } from "node:path";
import { type Clock, sleep } from "../../base/clock.ts";
import { namesIn } from "../../base/files/folder-entries.ts";
import { isLastingRun } from "../../base/programs/run-lasting.ts";

const LOOK_MS = 500;

export interface ProgramUpdates {
  /** Runs an update of the program of that name. */
  whileUpdating<Value>(name: string, update: () => Promise<Value>): Promise<Value>;
  /**
   * Wait for this before you start the program: an update has taken it away, or is putting a new one in its
   * place. Undefined while the program can be started. Most updates find nothing new, and hold up nobody.
   */
  updateOf(name: string): Promise<unknown> | undefined;
}

interface UpdatesParts {
  resolveExecutable(name: string): string;
  /** Where the updates have their folders. */
  scratch: string;
  clock: Clock;
}

/** What the name of an update's folder begins with. `program` is what runs the update, by name or path. */
export const updateFolder = (program: string) => `update-${basename(program)}`;

export function createProgramUpdates({ resolveExecutable, scratch, clock }: UpdatesParts): ProgramUpdates {
  const updates = new Map<string, { before: string; over: Promise<unknown> }>();

  /** Changes as soon as the file is another one. Empty when there is none. */
  function markOf(name: string): string {
    const program = resolveExecutable(name);
    const file = program && statSync(program, { throwIfNoEntry: false });
    return file ? `${file.ino} ${file.mtimeMs}` : "";
  }

  /** Resolves at the end of an update that a quit of the app has left running. Undefined if there is none. */
  function leftUpdateOf(name: string): Promise<void> | undefined {
    const own = namesIn(scratch).filter((folder) => folder.startsWith(`${updateFolder(name)}-`));
    const folder = own.map((found) => join(scratch, found)).find(isLastingRun);
    return folder === undefined ? undefined : endOf(folder);
  }

  async function endOf(folder: string): Promise<void> {
    while (isLastingRun(folder)) await sleep(clock, LOOK_MS);
  }

  return {
    async whileUpdating(name, update) {
      const over = Promise.withResolvers<void>();
      updates.set(name, { before: markOf(name), over: over.promise });
      try {
        return await update();
      } finally {
        updates.delete(name);
        over.resolve();
      }
    },
    updateOf(name) {
      const update = updates.get(name);
      const mark = markOf(name);
      if (update) return update.before === mark ? undefined : update.over;
      return mark ? undefined : leftUpdateOf(name);
    },
  };
}
