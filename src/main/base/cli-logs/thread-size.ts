/**
 * How much a CLI has recorded of a conversation. CLIs only ever add to their records, even when they compact
 * a conversation. So a smaller figure than before means that the record is an older one.
 */
import { closeSync, existsSync, fstatSync, openSync, readSync } from "node:fs";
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
  /** The variables of its login. */
  env: Environment;
}

/** An id that is no path and no pattern. It comes from a chat's file, which anybody may have written. */
const PLAIN_ID = /^\w[\w-]*$/;
const DAY_MS = 24 * 60 * 60 * 1000;

/** `before` is an earlier figure. Returns 0 if nothing is known of the thread, -1 for a damaged record. */
export function threadSize(thread: CliThread, before = 0): number {
  const sizeOf = SIZES[thread.cli];
  return (sizeOf && PLAIN_ID.test(thread.sessionId) && attempt(() => sizeOf(thread, before))) || 0;
}

const SIZES: Readonly<Record<string, (thread: CliThread, before: number) => number>> = {
  claude: ({ sessionId, cwd, env }, before) =>
    textSize(join(claudeProjectsDir(env), claudeProjectSlug(behindLinks(cwd)), `${sessionId}.jsonl`), before),

  codex({ sessionId, env }, before) {
    // Its ids begin with the time at which they were made, and its folders are named after the day.
    const madeAt = Number.parseInt(sessionId.replace("-", "").slice(0, 12), 16);
    for (const days of [0, -1, 1]) {
      const day = new Date(madeAt + days * DAY_MS);
      const parts = [day.getFullYear(), day.getMonth() + 1, day.getDate()];
      const folder = join(codexSessionsDir(env), ...parts.map((part) => `${part}`.padStart(2, "0")));
      const name = namesIn(folder).find((name) => name.endsWith(`-${sessionId}.jsonl`));
      if (name) return textSize(join(folder, name), before);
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

/**
 * The size of a record, or -1 if it has null bytes, which no text has. A file may end in them after a power
 * cut, and its CLI would also lose the next line, which begins behind them. A run in a terminal may have
 * added lines since, so the byte at `before` is looked at too.
 */
function textSize(path: string, before: number): number {
  const file = openSync(path, "r");
  try {
    const { size } = fstatSync(file);
    const isText = (end: number) => {
      const last = Buffer.alloc(1);
      readSync(file, last, 0, 1, Math.max(0, end - 1));
      return last[0] !== 0;
    };
    return isText(size) && isText(Math.min(before || size, size)) ? size : -1;
  } finally {
    closeSync(file);
  }
}
