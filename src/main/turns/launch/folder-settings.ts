/**
 * Whether agents in a folder start with its own settings. By these an agent runs programs, and sends the user's login to any
 * address that they name, before it has read a word, and they may have come with a clone. So the user is asked once, as
 * in a terminal. Until there is a yes, every agent starts without them.
 */
import { join } from "node:path";
import { startingSettingsIn } from "../../base/files/starting-settings.ts";
import { openStoreFile } from "../../base/files/store-file.ts";
import type { ReportError } from "../../base/reporting.ts";
import { rewriteRootPath } from "../../projects/index.ts";

const STORE_FILE = "agent-used-projects.json";

/**
 * With "any", agents use the folder's settings, and with "none" the user has said no. "read-only" is a folder where no
 * message went to an agent that would obey them, so the user has yet to be asked.
 */
type Use = "any" | "none" | "read-only";

export type FolderSettings = ReturnType<typeof createFolderSettings>;

export function createFolderSettings(dataDir: string, home: string, report: ReportError) {
  const file = openStoreFile({ file: join(dataDir, STORE_FILE), field: "projects", report });
  const uses = new Map(Object.entries(file.read()));
  const areUsed = (folder: string) => uses.get(folder) === "any";

  return {
    areUsed,
    isAnswered: (folder: string) => areUsed(folder) || uses.get(folder) === "none",
    /** A message was sent there. Before that the app starts nothing there by itself. */
    isKnown: (folder: string) => uses.has(folder),
    known: () => [...uses.keys()],
    /** The files that agents don't obey for want of a yes, by their paths from the folder. */
    leftOut: (folder: string) => (areUsed(folder) ? [] : startingSettingsIn(folder, home)),

    note(folder: string, use: Use): void {
      if (uses.get(folder) === use) return;
      uses.set(folder, use);
      file.write(Object.fromEntries(uses));
    },

    /** With all folders in it. */
    move(from: string, to: string): void {
      const moved = [...uses].map(([folder, use]) => [rewriteRootPath(folder, from, to), use] as const);
      uses.clear();
      for (const [folder, use] of moved) uses.set(folder, use);
      if (uses.size > 0) file.write(Object.fromEntries(uses));
    },
  };
}
