/** The log that Codex keeps of each thread. It can be hundreds of megabytes, so it is only ever read in pieces. */
import { createReadStream } from "node:fs";
import { open, readdir, stat } from "node:fs/promises";
import { join } from "node:path";
import { fieldsOf, numberOf, parseJson, textOf } from "../../../common/rules/loose-json.ts";
import type { Clock } from "../../base/clock.ts";
import type { EventOf } from "../agent-events.ts";

const CODEX_LOG_CHUNK_BYTES = 262_144;
const MAX_DEPTH = 5;
const WATCH_EVERY_MS = 1000;
/** Looking for a log walks all the folders, and a new thread's is made a moment after its id is known. */
const SEARCH_EVERY_MS = 2000;
const USAGE_RECORD = "token_usage_record";
const WINDOW_FIELD = "model_context_window";
const LINE_FEED = 10;

/**
 * The path of the thread's log, or empty when there is none. The newest are tried first, by the time in their
 * names, because the thread is nearly always among them.
 */
async function findCodexLog(threadId: string, folder: string, depth = 0): Promise<string> {
  if (!threadId || depth > MAX_DEPTH) return "";
  const entries = await readdir(folder, { withFileTypes: true }).catch(() => []);
  for (const entry of entries.sort((one, other) => (one.name < other.name ? 1 : -1))) {
    const path = join(folder, entry.name);
    if (entry.isFile() && entry.name.includes(threadId)) return path;
    const found = entry.isDirectory() && (await findCodexLog(threadId, path, depth + 1));
    if (found) return found;
  }
  return "";
}

/** Null for any line that doesn't tell of a request which this thread has made since `sinceMs`. */
function readCodexUsageLine(line: string, threadId: string, sinceMs: number): EventOf<"usage-live"> | null {
  if (!line.includes(USAGE_RECORD)) return null;
  const { type, timestamp, payload } = fieldsOf(parseJson(line));
  const { usage, thread_id = threadId } = fieldsOf(payload);
  if (type !== USAGE_RECORD || thread_id !== threadId || !(Date.parse(textOf(timestamp)) >= sinceMs))
    return null;
  const { input_tokens, cached_input_tokens, output_tokens } = fieldsOf(usage);
  const [input, output] = [numberOf(input_tokens), numberOf(output_tokens)];
  if (!input && !output) return null;
  return { kind: "usage-live", input: Math.max(0, input - numberOf(cached_input_tokens)), output };
}

interface UsageWatch {
  clock: Clock;
  sessionsRoot: string;
  /** Empty until a new thread has its id. */
  threadId(): string;
  onUsage(event: EventOf<"usage-live">): void;
}

/** Tells of each request that is logged from now on. Returns the function that ends this. */
export function watchCodexUsage({ clock, sessionsRoot, threadId, onUsage }: UsageWatch): () => void {
  const sinceMs = clock.now();
  let file = "";
  let offset = 0;
  let carry = "";
  let searchedAt = Number.NEGATIVE_INFINITY;
  let stopped = false;
  let busy = false;

  async function skipEarlierTurns(): Promise<void> {
    file = await findCodexLog(threadId(), sessionsRoot);
    if (file) offset = (await stat(file)).size;
  }

  async function tick(): Promise<void> {
    if (!file && threadId() && clock.now() - searchedAt >= SEARCH_EVERY_MS) {
      searchedAt = clock.now();
      file = await findCodexLog(threadId(), sessionsRoot);
    }
    if (!file) return;
    const { size } = await stat(file);
    // The log was replaced. The time of each record keeps earlier turns out.
    if (size < offset) [offset, carry] = [0, ""];
    if (size === offset) return;
    // Only figures are read, so a character that two pieces share may be lost.
    for await (const piece of createReadStream(file, { start: offset, end: size - 1 })) {
      if (stopped) return;
      offset += piece.length;
      const lines = String(piece).split("\n");
      lines[0] = carry + lines[0];
      carry = lines.pop() ?? "";
      for (const line of lines) {
        const event = readCodexUsageLine(line, threadId(), sinceMs);
        if (event && !stopped) onUsage(event);
      }
    }
  }

  /** A log that can't be read now gives no figure, and is tried again. */
  async function attempt(step: () => Promise<void>): Promise<void> {
    if (busy) return;
    busy = true;
    await step().catch(() => {});
    busy = false;
  }

  void attempt(skipEarlierTurns);
  const cancel = clock.every(WATCH_EVERY_MS, () => void attempt(tick));
  return () => {
    stopped = true;
    cancel();
  };
}

/** How long the thread's last request was, and how long one may be. Null when the log says neither. */
export async function readCodexContext(
  threadId: string,
  { sessionsRoot, chunkBytes = CODEX_LOG_CHUNK_BYTES }: { sessionsRoot: string; chunkBytes?: number },
): Promise<{ tokens: number; window: number } | null> {
  const file = await findCodexLog(threadId, sessionsRoot);
  if (!file) return null;
  let tokens: number | undefined;
  let window = 0;
  try {
    for await (const line of figureLinesBackwards(file, chunkBytes)) {
      const { type, payload } = fieldsOf(parseJson(line));
      const { usage, [WINDOW_FIELD]: size } = fieldsOf(payload);
      const { input_tokens, output_tokens } = fieldsOf(usage);
      if (type === USAGE_RECORD && usage) tokens ??= numberOf(input_tokens) + numberOf(output_tokens);
      window ||= numberOf(size);
      if (tokens !== undefined && window) break;
    }
  } catch {
    return null;
  }
  return tokens || window ? { tokens: tokens ?? 0, window } : null;
}

/**
 * The log's lines with figures, from the last to the first. Other work runs between the pieces that are read.
 * A line longer than a piece is a tool's output, and is never put together.
 */
async function* figureLinesBackwards(file: string, chunkBytes: number): AsyncGenerator<string> {
  await using log = await open(file);
  const holdsFigure = (line: Buffer) => line.includes(USAGE_RECORD) || line.includes(WINDOW_FIELD);
  /** The end of the line that begins in an earlier piece. Null while a long line is skipped. */
  let rest: Buffer | null = Buffer.alloc(0);
  for (let end = (await log.stat()).size; end > 0; end -= chunkBytes) {
    const start = Math.max(0, end - chunkBytes);
    let { buffer: piece } = await log.read(Buffer.alloc(end - start), { position: start });
    for (let cut = piece.lastIndexOf(LINE_FEED); cut >= 0; cut = piece.lastIndexOf(LINE_FEED)) {
      const head = piece.subarray(cut + 1);
      const line = rest?.length ? Buffer.concat([head, rest]) : rest && head;
      if (line && holdsFigure(line)) yield line.toString();
      rest = Buffer.alloc(0);
      piece = piece.subarray(0, cut);
    }
    rest = rest && rest.length < CODEX_LOG_CHUNK_BYTES ? Buffer.concat([piece, rest]) : null;
  }
  if (rest && holdsFigure(rest)) yield rest.toString();
}
