/** What the main process does with a project's memory apart from any one conversation: searching, and upkeep. */

import { type Fields, numberOf, textOf } from "../../common/rules/loose-json.ts";
import type { BackendRequester } from "../backend/index.ts";
import type { Host } from "../base/host.ts";
import { messageOf } from "../base/page-registry.ts";
import { type Git, listWorktrees } from "../projects/index.ts";
import { SEARCH_LINE_CHARS, SEARCH_POOL } from "./commands/memory-command.ts";
import { reviewBlock } from "./recall/block.ts";
import { EMBED_MODEL_ID, embedTexts } from "./recall/embeddings.ts";
import { pick, type Query, search } from "./recall/pick.ts";
import { importLegacy } from "./store/legacy.ts";
import { formatLine, SEARCHABLE, type Status } from "./store/lesson.ts";
import {
  activeEntries,
  listEntries,
  missingVectors,
  recordUse,
  setVectors,
  vectorsFor,
} from "./store/lessons.ts";
import { type MemoryPlace, memoryOf } from "./store/place.ts";
import { upkeep } from "./store/upkeep.ts";

const MEMORY_UPKEEP_EVERY_MS = 60 * 60_000;
const MAX_QUERY_CHARS = 2000;
const NEIGHBOURS_SHOWN = 20;
const PASSAGE_BATCH = 16;
const MAX_PER_FILL = 48;

export interface ReviewedChange {
  repoPath: string;
  branch: string;
  /** What the user asked for. */
  request: string;
  files: string[];
}

export type ProjectMemories = ReturnType<typeof createProjectMemories>;

export function createProjectMemories(
  { clock, log, analytics }: Pick<Host, "clock" | "log" | "analytics">,
  { git, request }: { git: Git; request: BackendRequester },
) {
  const running = new Set<string>();
  const upkeepAt = new Map<string, number>();

  /**
   * A text as a query. `reason` says why it has no vector. If there are no stored vectors to compare it with,
   * the backend isn't asked for one.
   */
  async function queryOf(place: MemoryPlace, text: string): Promise<Query & { reason: string | null }> {
    const vectors = await vectorsFor(place, EMBED_MODEL_ID);
    if (vectors.size === 0) return { text, reason: "no-stored-vectors" };
    const made = await embedTexts(request, [text.slice(0, MAX_QUERY_CHARS)], "query");
    return made.ok ? { text, vectors, vector: made.vectors[0], reason: null } : { text, reason: made.error };
  }

  async function closest(place: MemoryPlace, statuses: readonly Status[], text: string, limit: number) {
    const query = await queryOf(place, text.slice(0, MAX_QUERY_CHARS));
    return {
      found: search(await listEntries(place, statuses, SEARCH_POOL), query, limit),
      semantic: !query.reason,
    };
  }

  async function answerSearch(repoPath: string, { op, query, limit }: Fields) {
    if (op !== "search") return { ok: false, error: "unknown request" };
    const began = clock.now();
    const place = await memoryOf(repoPath);
    const most = Math.min(10, Math.max(1, numberOf(limit) || 5));
    const { found, semantic } = await closest(place, SEARCHABLE, textOf(query), most);
    void recordUse(
      place,
      found.flatMap(({ id, status }) => (status === "active" ? id : [])),
      began,
    );
    return { ok: true, semantic, lines: found.map((entry) => formatLine(entry, SEARCH_LINE_CHARS)) };
  }

  async function reviewContext({ repoPath, branch, request: asked, files }: ReviewedChange): Promise<string> {
    const place = await memoryOf(repoPath);
    const picked = pick(await activeEntries(place), await queryOf(place, asked), {
      files,
      limit: 8,
      fileMax: 4,
    });
    return reviewBlock(
      place,
      branch,
      picked.map(({ entry }) => entry),
      [asked, ...files].join(" "),
    );
  }

  /** A call during a run returns at once. */
  async function maintain(repoPath: string): Promise<void> {
    if (running.has(repoPath)) return;
    running.add(repoPath);
    try {
      const place = await memoryOf(repoPath);
      const now = clock.now();
      await importLegacy(place, now);
      if (now - (upkeepAt.get(repoPath) ?? -Infinity) > MEMORY_UPKEEP_EVERY_MS) {
        const worktrees = await listWorktrees(git, repoPath).catch(() => []);
        await upkeep(
          place,
          worktrees.map(({ worktreePath }) => worktreePath),
          now,
        );
        upkeepAt.set(repoPath, now);
      }
      const made = await backfill(request, place);
      if (made > 0)
        analytics.track("shared_memory_index_completed", {
          item_count: made,
          duration_ms: clock.now() - now,
          success: true,
          trigger: "background_continuation",
        });
    } catch (error) {
      log(`[tamsel] project memory upkeep: ${messageOf(error)}`);
    } finally {
      running.delete(repoPath);
    }
  }

  return {
    queryOf,
    answerSearch,
    reviewContext,
    maintain,
    neighbours: async (place: MemoryPlace, text: string) =>
      (await closest(place, ["active", "needs_check"], text, NEIGHBOURS_SHOWN)).found,
  };
}

/** Makes a few of the vectors that are missing, and answers how many. The rest wait for the next time. */
async function backfill(request: BackendRequester, place: MemoryPlace): Promise<number> {
  const missing = await missingVectors(place, EMBED_MODEL_ID, MAX_PER_FILL);
  let done = 0;
  while (done < missing.length) {
    const batch = missing.slice(done, done + PASSAGE_BATCH);
    const made = await embedTexts(
      request,
      batch.map(({ text }) => text),
      "passage",
    );
    if (!made.ok) break;
    const rows = batch.map((passage, at) => ({ ...passage, vector: made.vectors[at]! }));
    if (!(await setVectors(place, EMBED_MODEL_ID, rows))) break;
    done += batch.length;
  }
  return done;
}
