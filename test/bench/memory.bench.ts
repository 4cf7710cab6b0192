/** What a large memory adds to a send, and what a locked one costs the main process. */
import { execFileSync } from "node:child_process";
import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { monitorEventLoopDelay } from "node:perf_hooks";
import { DatabaseSync } from "node:sqlite";
import { setTimeout } from "node:timers/promises";
import { addMemory } from "../../src/main/memory/memory.fixture.ts";
import { normalizeEntry } from "../../src/main/memory/store/lesson.ts";
import { recordUse } from "../../src/main/memory/store/lessons.ts";
import { insertRow, lessonsDb } from "../../src/main/memory/store/lessons-table.ts";
import { type MemoryPlace, memoryOf } from "../../src/main/memory/store/place.ts";
import { type OpenAgents, openAgents } from "../../src/main/turns/agents.fixture.ts";
import { type Figure, ms, percentile } from "./figures.ts";

const LESSONS = 2000;
const TRACKED_FILES = 50_000;
const EMPTY_BLOB = "e69de29bb2d1d6434b8b29ae775ad8c2e48c5391";
const SENDS = 30;
const PICK_LIMIT_MS = 20;
const LOCKED_MS = 1000;
const STALL_LIMIT_MS = 50;

/** A sentence from a vocabulary of 3,000 words, some of which come far more often than others. */
const sentence = (words: number) =>
  Array.from({ length: words }, () => `word${Math.floor(3000 * Math.random() ** 3).toString(36)}x`).join(" ");

export async function measure(): Promise<Figure[]> {
  const folder = mkdtempSync(join(tmpdir(), "tamsel-bench-"));
  const app = openAgents(folder);
  try {
    trackFiles(app.repoPath);
    const place = await memoryOf(app.repoPath);
    await lessonsDb.add(place, undefined, (db) => {
      for (let at = 0; at < LESSONS; at++) {
        const lesson = normalizeEntry({
          kind: "trap",
          text: sentence(12),
          why: sentence(5),
          proof: sentence(15),
        });
        insertRow(db, lesson!, { source: "agent", now: Date.now() });
      }
    });
    return [await pickFigure(app), await lockFigure(place)];
  } finally {
    await app.close();
    rmSync(folder, { recursive: true });
  }
}

/** Every send asks whether Git tracks the memory, which must not cost more in a large project. */
function trackFiles(cwd: string): void {
  const rows = Array.from(
    { length: TRACKED_FILES },
    (_, at) => `100644 ${EMPTY_BLOB}\tsrc/parts/${String(at).padStart(6, "0")}.ts\n`,
  );
  execFileSync("git", ["init", "-q"], { cwd });
  execFileSync("git", ["update-index", "--index-info"], { cwd, input: rows.join("") });
}

/**
 * Only the hooks that hold the message up are run. The memory's upkeep would cut the lessons down to its cap.
 */
async function pickFigure(app: OpenAgents): Promise<Figure> {
  const { participant } = addMemory(app).memory;
  const times: number[] = [];
  app.turns.setParticipants([
    {
      name: "timed",
      begin(turn) {
        const hooks = participant.begin?.(turn);
        return {
          async brief() {
            const began = performance.now();
            const text = await hooks?.brief?.();
            times.push(performance.now() - began);
            return text;
          },
          beforeSend: hooks?.beforeSend,
        };
      },
    },
  ]);
  const chat = await app.newChat({ branchSlug: "main" });
  for (let sent = 0; sent < SENDS; sent++) await app.zp.chatSend({ ...chat, text: sentence(15) });
  const row = app.chats.readChat(chat)?.messages.findLast((message) => message.role === "user");
  const median = percentile(times, 0.5);
  return {
    what: `picking from ${LESSONS} lessons adds to a send`,
    measured: ms(median),
    against: `under ${PICK_LIMIT_MS} ms; the fastest ${ms(percentile(times, 0))}`,
    holds:
      median < PICK_LIMIT_MS &&
      row?.memoryRetrieval?.mode === "words" &&
      row.memoryRetrieval.activeEntries > 0,
  };
}

async function lockFigure(place: MemoryPlace): Promise<Figure> {
  const holder = new DatabaseSync(join(place.folder, "memory.db"));
  holder.exec("BEGIN IMMEDIATE");
  const delays = monitorEventLoopDelay({ resolution: 1 });
  delays.enable();
  await Promise.all([recordUse(place, ["m-0"], 1), setTimeout(LOCKED_MS).then(() => holder.close())]);
  delays.disable();
  return {
    what: `longest standstill while memory is locked for ${LOCKED_MS} ms`,
    measured: ms(delays.max / 1e6),
    against: `at most ${STALL_LIMIT_MS} ms`,
    holds: delays.max / 1e6 <= STALL_LIMIT_MS,
  };
}
