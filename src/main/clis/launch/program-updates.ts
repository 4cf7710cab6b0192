import { statSync } from "node:fs";

export interface ProgramUpdates {
  /** Runs an update of the program of that name. */
  whileUpdating<Value>(name: string, update: () => Promise<Value>): Promise<Value>;
  /**
   * To be waited for before the program is started: its update has taken it away, or is putting a new one in its place.
   * Undefined while it can be started. Most updates find nothing new, and hold up nobody.
   */
  updateOf(name: string): Promise<unknown> | undefined;
}

export function createProgramUpdates(resolveExecutable: (name: string) => string): ProgramUpdates {
  const updates = new Map<string, { before: string; over: Promise<unknown> }>();

  /** Changes as soon as the file is another one. Empty when there is none. */
  function markOf(name: string): string {
    const program = resolveExecutable(name);
    const file = program && statSync(program, { throwIfNoEntry: false });
    return file ? `${file.ino} ${file.mtimeMs}` : "";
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
      return update && update.before !== markOf(name) ? update.over : undefined;
    },
  };
}
