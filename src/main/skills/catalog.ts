/** The skills of each project, remembered so that a key press can ask for them. */

import type { Skill } from "../../common/contract/records/clis.ts";
import type { Clock } from "../base/clock.ts";
import { buildCatalog, type ClaudeCommand } from "./merge.ts";
import type { FoundSkills } from "./skill-folders.ts";

const FOLDER_TTL_MS = 15_000;
const CLAUDE_LIST_TTL_MS = 600_000;

interface CatalogParts {
  clock: Clock;
  readFolders(repoPath: string): FoundSkills;
  mayAskClaude(repoPath: string): boolean;
  /** Null when Claude gave no list. */
  askClaude(repoPath: string): Promise<ClaudeCommand[] | null>;
}

export type Catalog = ReturnType<typeof createCatalog>;

export function createCatalog({ clock, readFolders, mayAskClaude, askClaude }: CatalogParts) {
  const folders = new Map<string, { at: number; found: FoundSkills }>();
  /** `seen` names the skills that had a file when Claude was asked. */
  const claude = new Map<string, { dueAt: number; list: ClaudeCommand[] | null; seen: string[] }>();

  function foundIn(repoPath: string): FoundSkills {
    const last = folders.get(repoPath);
    if (last && clock.steady() - last.at < FOLDER_TTL_MS) return last.found;
    const found = readFolders(repoPath);
    folders.set(repoPath, { at: clock.steady(), found });
    return found;
  }

  async function renewClaudeList(repoPath: string): Promise<void> {
    const { dueAt = 0, ...last } = claude.get(repoPath) ?? { list: null, seen: [] };
    if (clock.steady() < dueAt) return;
    claude.set(repoPath, { dueAt: Number.POSITIVE_INFINITY, ...last });
    const seen = foundIn(repoPath).claude.map(({ name }) => name);
    const list = await askClaude(repoPath).catch(() => null);
    claude.set(repoPath, { dueAt: clock.steady() + CLAUDE_LIST_TTL_MS, ...(list ? { list, seen } : last) });
  }

  return {
    /** The skills, with Claude's own list as far as it has arrived. Never waits for that. */
    list(repoPath: string): Skill[] {
      const found = foundIn(repoPath);
      if (mayAskClaude(repoPath)) {
        void renewClaudeList(repoPath);
        const { list, seen } = claude.get(repoPath)!;
        // Claude could not name what was written only afterwards.
        const added = found.claude.filter(({ name }) => !seen.includes(name));
        return buildCatalog(found, list && [...list, ...added]);
      }
      // Asked outside of the project, Claude names all skills but the project's own.
      void renewClaudeList("");
      const elsewhere = claude.get("")?.list;
      return buildCatalog(found, elsewhere && [...elsewhere, ...found.claude]);
    },
    /** The skills on disk, which `tamsel-skills` finds too. */
    fromFolders: (repoPath: string): Skill[] => buildCatalog(foundIn(repoPath)),
  };
}
