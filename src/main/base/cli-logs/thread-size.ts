/**
 * How much a CLI has recorded of a conversation. They all only add to their records, also when they compact one, so a
 * smaller figure than before tells of an older record. 0 for a CLI or a thread of which that isn't known.
 */
import { existsSync, statSync } from "node:fs";
import { join } from "node:path";
import { numberOf } from "../../../common/rules/loose-json.ts";
import { namesIn } from "../files/folder-entries.ts";
import { behindLinks } from "../files/links.ts";
import type { Environment } from "../system.ts";
import { attempt } from "../thrown.ts";
import { claudeProjectSlug, claudeProjectsDir, codexSessionsDir } from "./session-logs.ts";

export interface CliThread {
  cli: string;
  sessionId: string;
  /** The folder that it works in. */
  cwd: string;
  /** As its login has them. */
  env: Environment;
}

/** Neither a path nor a pattern: a chat's file may have been written by anybody. */
const PLAIN_ID = /^\w[\w-]*$/;
const DAY_MS = 24 * 60 * 60 * 1000;

export function threadSize(thread: CliThread): number {
  const sizeOf = SIZES[thread.cli];
  return (sizeOf && PLAIN_ID.test(thread.sessionId) && attempt(() => sizeOf(thread))) || 0;
}

const SIZES: Readonly<Record<string, (thread: CliThread) => number>> = {
  claude: ({ sessionId, cwd, env }) =>
    statSync(join(claudeProjectsDir(env), claudeProjectSlug(behindLinks(cwd)), `${sessionId}.jsonl`)).size,

  codex({ sessionId, env }) {
    // Its ids begin with the time at which they were made, and its folders are named after the day.
    const madeAt = Number.parseInt(sessionId.replace("-", "").slice(0, 12), 16);
    for (const days of [0, -1, 1]) {
      const day = new Date(madeAt + days * DAY_MS);
      const parts = [day.getFullYear(), day.getMonth() + 1, day.getDate()];
      const folder = join(codexSessionsDir(env), ...parts.map((part) => `${part}`.padStart(2, "0")));
      const name = namesIn(folder).find((name) => name.endsWith(`-${sessionId}.jsonl`));
      if (name) return statSync(join(folder, name)).size;
    }
    return 0;
  },

  opencode({ sessionId, env }) {
    const file = join(
      env.XDG_DATA_HOME || join(env.HOME ?? "", ".local", "share"),
      "opencode",
      "opencode.db",
    );
    if (!existsSync(file)) return 0;
    const { DatabaseSync } = process.getBuiltinModule("node:sqlite");
    const db = new DatabaseSync(file, { readOnly: true });
    try {
      return numberOf(
        db.prepare("SELECT count(*) AS parts FROM part WHERE session_id = ?").get(sessionId)?.parts,
      );
    } finally {
      db.close();
    }
  },
};
