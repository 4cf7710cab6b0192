/** The user's own short replies, from all projects. They leave the computer only in a prompt to the chat's own agent. */

import { fieldsOf, listOf, numberOf, recordsOf, textOf } from "../../common/rules/loose-json.ts";
import { type CancelTimer, type Clock, within } from "../base/clock.ts";
import type { ReportError } from "../base/reporting.ts";
import { readJsonFile, refusalIn, setAside, writeWhole } from "../base/whole-file.ts";
import { EMBED_MODEL_ID } from "../memory/index.ts";
import { answerEnd, type ReplyPair } from "./reply-pairs.ts";
import type { Habits } from "./suggestion-text.ts";

const VERSION = 1;
const MAX_EXAMPLES = 400;
const PICK = 5;
const OFTEN = 8;
const PICK_TIMEOUT_MS = 2500;
const EMBED_BATCH = 16;
const EMBED_PER_PICK = 64;
const SAVE_DELAY_MS = 1000;

interface Example extends ReplyPair {
  /** The answer's embedding: 32-bit floats in Base64. */
  vector?: string;
  model?: string;
}

export type Embed = (texts: string[]) => Promise<{ ok: true; vectors: ArrayLike<number>[] } | { ok: false }>;

interface ExampleParts {
  file: string;
  clock: Clock;
  report: ReportError;
  embed: Embed;
}

export class Examples {
  readonly #parts: ExampleParts;
  readonly #scanned: Set<string>;
  /** Oldest first. */
  #examples: Example[];
  #holdsUnread: boolean;
  /** The file may be sound, and these are only the examples since the start. */
  readonly #isRefused: boolean;
  #cancelSave: CancelTimer | undefined;

  constructor(parts: ExampleParts) {
    const found = readJsonFile(parts.file);
    const stored = fieldsOf(found.state === "read" && found.value);
    const isKnown = stored.version === VERSION;
    this.#parts = parts;
    this.#isRefused = refusalIn(found) !== undefined;
    this.#holdsUnread = found.state !== "missing" && !isKnown;
    this.#scanned = new Set(listOf(isKnown && stored.scanned).map(textOf));
    this.#examples = recordsOf(isKnown && stored.examples)
      .map(({ id, answer, reply, repo, at, vector, model }) => ({
        id: textOf(id),
        answer: textOf(answer),
        reply: textOf(reply),
        repo: textOf(repo),
        at: numberOf(at),
        ...(textOf(vector) && { vector: textOf(vector), model: textOf(model) }),
      }))
      .filter(({ answer, reply }) => answer && reply);
  }

  add(pairs: ReplyPair[]): void {
    const known = new Set(this.#examples.map(({ id }) => id));
    // A forked chat repeats the messages of its source.
    const added = pairs.filter(({ id }) => !id || (!known.has(id) && known.add(id)));
    this.#examples = [...this.#examples, ...added]
      .sort((one, other) => one.at - other.at)
      .slice(-MAX_EXAMPLES);
    this.#saveSoon();
  }

  /** Once ever for each project. */
  async backfill(repoPath: string, read: (repoPath: string) => Promise<ReplyPair[]>): Promise<void> {
    if (this.#scanned.has(repoPath)) return;
    const pairs = await read(repoPath);
    this.#scanned.add(repoPath);
    this.add(pairs);
  }

  /** The replies to the answers most like this one; without a ranking in time, the newest. */
  async habitsFor(answer: string): Promise<Habits> {
    const ranking = this.#ranked(answerEnd(answer)).catch(() => null);
    const ranked = await within(this.#parts.clock, PICK_TIMEOUT_MS, ranking, null);
    const byReply = (list: Example[]) => [...Map.groupBy(list, ({ reply }) => reply.toLowerCase())];
    return {
      examples: byReply(ranked ?? this.#examples.toReversed())
        .slice(0, PICK)
        .map(([, [first]]) => first!)
        .sort((one, other) => one.at - other.at),
      often: byReply(this.#examples)
        .map(([reply, uses]): [string, number] => [reply, uses.length])
        .filter(([, times]) => times > 1)
        .sort(([, one], [, other]) => other - one)
        .slice(0, OFTEN),
    };
  }

  /** Writes what is waiting to be written. A failure only costs examples, which later replies bring again. */
  flush(): void {
    if (!this.#cancelSave) return;
    this.#cancelSave();
    this.#cancelSave = undefined;
    const { file, report } = this.#parts;
    if (this.#isRefused) return;
    try {
      if (this.#holdsUnread) setAside(file);
      this.#holdsUnread = false;
      const stored = { version: VERSION, examples: this.#examples, scanned: [...this.#scanned] };
      writeWhole(file, JSON.stringify(stored), { ownerOnly: true });
    } catch (error) {
      report("suggestion-examples", error);
    }
  }

  async #ranked(answer: string): Promise<Example[] | null> {
    if (this.#examples.length === 0) return null;
    const query = await this.#parts.embed([answer]);
    if (!query.ok) return null;
    await this.#fillVectors();
    const wanted = Array.from(query.vectors[0] ?? []);
    return this.#examples
      .flatMap((example) => {
        const bytes = Buffer.from(example.vector ?? "", "base64");
        if (example.model !== EMBED_MODEL_ID || bytes.length !== wanted.length * 4) return [];
        return {
          example,
          score: wanted.reduce((sum, value, at) => sum + value * bytes.readFloatLE(at * 4), 0),
        };
      })
      .sort((one, other) => other.score - one.score)
      .map(({ example }) => example);
  }

  async #fillVectors(): Promise<void> {
    const missing = this.#examples
      .filter((example) => example.model !== EMBED_MODEL_ID)
      .slice(-EMBED_PER_PICK);
    for (let from = 0; from < missing.length; from += EMBED_BATCH) {
      const batch = missing.slice(from, from + EMBED_BATCH);
      const embedded = await this.#parts.embed(batch.map(({ answer }) => answer));
      if (!embedded.ok) return;
      for (const [at, example] of batch.entries()) {
        example.vector = Buffer.from(Float32Array.from(embedded.vectors[at] ?? []).buffer).toString("base64");
        example.model = EMBED_MODEL_ID;
      }
      this.#saveSoon();
    }
  }

  #saveSoon(): void {
    this.#cancelSave ??= this.#parts.clock.after(SAVE_DELAY_MS, () => this.flush());
  }
}
