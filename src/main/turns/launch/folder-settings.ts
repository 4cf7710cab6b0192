/**
 * Whether agents start with the settings that a folder has of its own. By these an agent runs programs, and
 * sends the user's login to any address that they name, before it has read a word. They may have come with a
 * clone or a later pull. So the user is asked once, as in a terminal. Until there is a yes, every agent
 * starts without them.
 */
import { join } from "node:path";
import type { BroughtSettings } from "../../../common/contract/records/chat.ts";
import { AGENT_CLIS, type AgentCli } from "../../../common/rules/clis/agent-clis.ts";
import { upwardsInCheckout } from "../../base/files/folders-above.ts";
import { openStoreFile } from "../../base/files/store-file.ts";
import type { ReportError } from "../../base/reporting.ts";
import { rewriteRootPath } from "../../projects/index.ts";

const STORE_FILE = "agent-used-projects.json";

/** "any" is a yes, "none" a no. "read-only" is a folder with messages in which the user has yet to be asked. */
type Use = "any" | "none" | "read-only";

export interface SettingsPlace {
  /** The folder about which the user is asked. */
  folder: string;
  /** Where the agent starts. In a worktree lies another branch, with settings of its own. */
  cwd: string;
}

export type FolderSettings = ReturnType<typeof createFolderSettings>;

export function createFolderSettings(
  dataDir: string,
  report: ReportError,
  /** The files that the agent obeys there only with a yes, by their paths from the folder. */
  filesFor: (cwd: string, cli: AgentCli) => string[],
) {
  const file = openStoreFile({ file: join(dataDir, STORE_FILE), field: "projects", report });
  const uses = new Map(Object.entries(file.read()));
  /** An answer for the top of a checkout holds for the folders in it that have none. */
  const answerFor = (folder: string) =>
    upwardsInCheckout(folder)
      .map((each) => uses.get(each))
      .find((use) => use === "any" || use === "none");
  const isTrusted = (folder: string) => answerFor(folder) === "any";
  /** A message was sent there. Before that the app starts nothing there by itself. */
  const isKnown = (folder: string) => uses.has(folder);
  /** In a worktree, Claude also goes by some of the main checkout's settings. */
  const filesIn = ({ folder, cwd }: SettingsPlace, cli: AgentCli) => [
    ...new Set([cwd, folder].flatMap((each) => filesFor(each, cli))),
  ];
  const leftOut = (place: SettingsPlace, cli: AgentCli) =>
    isTrusted(place.folder) ? [] : filesIn(place, cli);

  return {
    isTrusted,
    isKnown,
    isAnswered: (folder: string) => answerFor(folder) !== undefined,
    leftOut,
    /** The settings that a folder brings, whatever the user has answered. */
    broughtTo: (place: SettingsPlace): BroughtSettings => ({
      folder: place.folder,
      files: AGENT_CLIS.flatMap((cli) => filesIn(place, cli)),
      areUsed: isTrusted(place.folder),
    }),

    note(folder: string, use: Use): void {
      if (uses.get(folder) === use) return;
      uses.set(folder, use);
      file.write(Object.fromEntries(uses));
    },

    /** Moves the answers for a folder, and for all folders in it, to its new path. */
    move(from: string, to: string): void {
      const moved = [...uses].map(([folder, use]) => [rewriteRootPath(folder, from, to), use] as const);
      uses.clear();
      for (const [folder, use] of moved) uses.set(folder, use);
      if (uses.size > 0) file.write(Object.fromEntries(uses));
    },
  };
}
