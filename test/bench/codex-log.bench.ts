/** What the largest of Codex's logs costs the main process after a turn. */
import { mkdirSync, mkdtempSync, rmSync } from "node:fs";
import { appendFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { monitorEventLoopDelay } from "node:perf_hooks";
import { readCodexContext } from "../../src/main/engine/index.ts";
import { type Figure, ms } from "./figures.ts";

const LOG_MB = 200;
const STALL_LIMIT_MS = 50;
const MB = 1024 * 1024;

export async function measure(): Promise<Figure[]> {
  const sessionsRoot = mkdtempSync(join(tmpdir(), "tamsel-bench-"));
  try {
    await writeLog(join(sessionsRoot, "2026", "01", "05"));
    const delays = monitorEventLoopDelay({ resolution: 1 });
    const began = performance.now();
    delays.enable();
    const context = await readCodexContext("thread", { sessionsRoot });
    delays.disable();
    const longest = delays.max / 1e6;
    return [
      {
        what: `longest standstill while a Codex log of ${LOG_MB} MB is read`,
        measured: ms(longest),
        against: `at most ${STALL_LIMIT_MS} ms; all of it in ${ms(performance.now() - began)}`,
        holds: context?.window === 258_400 && context.tokens === 2550 && longest <= STALL_LIMIT_MS,
      },
    ];
  } finally {
    rmSync(sessionsRoot, { recursive: true });
  }
}

/** The worst case: only its first line names the window, and half of it is one tool's output. */
async function writeLog(folder: string): Promise<void> {
  const file = join(folder, "rollout-2026-01-05-thread.jsonl");
  const line = (type: string, payload: object) => `${JSON.stringify({ type, payload })}\n`;
  const step =
    line("response_item", { output: "x".repeat(900) }) +
    line("token_usage_record", { usage: { input_tokens: 2500, output_tokens: 50 } });
  mkdirSync(folder, { recursive: true });
  await appendFile(file, line("event_msg", { model_context_window: 258_400 }));
  await appendFile(file, line("response_item", { output: "x".repeat((LOG_MB / 2) * MB) }));
  await appendFile(file, step.repeat(Math.ceil(((LOG_MB / 2) * MB) / step.length)));
}
