/**
 * The user's own short replies. Each belongs to the chat that it was typed in, goes with it, and is told again only to
 * the login that read it there. The answer before it also stays in its project.
 */

import { rmSync } from "node:fs";
import { type Fields, fieldsOf, listOf, recordsOf, textOf } from "../../common/rules/loose-json.ts";
import { type CancelTimer, type Clock, within } from "../base/clock.ts";
import { readJsonFile, writeWhole } from "../base/files/whole-file.ts";
import type { ReportError } from "../base/reporting.ts";
import { EMBED_MODEL_ID } from "../memory/index.ts";
import { type Listener, mayTell } from "../turns/index.ts";
import { answerEnd, type LearntReply } from "./learnt-reply.ts";
import type { Habits } from "./suggestion-text.ts";

const MAX_EXAMPLES = 400;
const PICK = 5;
const OFTEN = 8;
const PICK_TIMEOUT_MS = 2500;
const EMBED_BATCH = 16;
const EMBED_PER_PICK = 64;
const SAVE_DELAY_MS = 1000;

export interface Example extends LearntReply {
  chatId: string;
  /** Of the answer and of the reply. */
  messageIds: string[];
  saidTo: Listener;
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
  /** Oldest first. */
  #examples: Example[];
  #cancelSave: CancelTimer | undefined;

  constructor(parts: ExampleParts) {
    this.#parts = parts;
    const found = readJsonFile(parts.file);
    // A damaged file is deleted, since no example could be taken out of it. The next replies bring new ones.
    if (found.state === "damaged") this.#remove();
    this.#examples = recordsOf(fieldsOf(found.state === "read" && found.value).examples).map(exampleFrom);
  }

  add(example: Example): void {
    this.#examples = [...this.#examples, example].slice(-MAX_EXAMPLES);
    this.#saveSoon();
  }

  /** Removes examples. When this returns, they are gone from the disk too. */
  forget(isMeant: (example: Example) => boolean): void {
    const kept = this.#examples.filter((example) => !isMeant(example));
    if (kept.length === this.#examples.length) return;
    this.#examples = kept;
    this.#save();
  }

  /** The replies to the answers most like this one; without a ranking in time, the newest. */
  async habitsFor(answer: string, reader: Listener): Promise<Habits> {
    const known = (what: "replies" | "answers") =>
      this.#examples.filter(({ saidTo }) => mayTell("suggestion", what, reader, saidTo));
    const ranking = this.#ranked(known("answers"), answerEnd(answer)).catch(() => null);
    const ranked = await within(this.#parts.clock, PICK_TIMEOUT_MS, ranking, null);
    // Some examples may have been forgotten in the meantime.
    const own = known("answers");
    const byReply = (list: Example[]) => [...Map.groupBy(list, ({ reply }) => reply.toLowerCase())];
    const picked = byReply(ranked?.filter((example) => own.includes(example)) ?? own.toReversed())
      .slice(0, PICK)
      .map(([, [first]]) => first);
    return {
      examples: own.filter((example) => picked.includes(example)),
      often: byReply(known("replies"))
        .map(([reply, uses]): [string, number] => [reply, uses.length])
        .filter(([, times]) => times > 1)
        .sort(([, one], [, other]) => other - one)
        .slice(0, OFTEN),
    };
  }

  moveProjects(moved: (repoPath: string) => string): void {
    for (const { saidTo } of this.#examples) saidTo.repoPath = moved(saidTo.repoPath);
    this.#saveSoon();
  }

  /** Writes what is waiting to be written. */
  flush(): void {
    if (this.#cancelSave) this.#save();
  }

  async #ranked(examples: Example[], answer: string): Promise<Example[] | null> {
    if (examples.length === 0) return null;
    const query = await this.#parts.embed([answer]);
    if (!query.ok) return null;
    await this.#fillVectors(examples);
    const wanted = Array.from(query.vectors[0] ?? []);
    return examples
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

  async #fillVectors(examples: Example[]): Promise<void> {
    const missing = examples.filter(({ model }) => model !== EMBED_MODEL_ID).slice(-EMBED_PER_PICK);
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
    this.#cancelSave ??= this.#parts.clock.after(SAVE_DELAY_MS, () => this.#save());
  }

  #save(): void {
    this.#cancelSave?.();
    this.#cancelSave = undefined;
    const { file, report } = this.#parts;
    try {
      writeWhole(file, JSON.stringify({ examples: this.#examples }), { ownerOnly: true });
    } catch (error) {
      report("suggestion-examples", error);
      // The old file may hold examples that the user has deleted since.
      this.#remove();
    }
  }

  #remove(): void {
    try {
      rmSync(this.#parts.file, { force: true });
    } catch (error) {
      this.#parts.report("suggestion-examples", error);
    }
  }
}

function exampleFrom(stored: Fields): Example {
  const { chatId, messageIds, saidTo, answer, reply, vector, model } = stored;
  const { maker, login, repoPath } = fieldsOf(saidTo);
  return {
    chatId: textOf(chatId),
    messageIds: listOf(messageIds).map(textOf),
    saidTo: { maker: textOf(maker), login: textOf(login), repoPath: textOf(repoPath) },
    answer: textOf(answer),
    reply: textOf(reply),
    ...(textOf(vector) && { vector: textOf(vector), model: textOf(model) }),
  };
}
