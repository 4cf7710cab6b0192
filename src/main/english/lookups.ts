/** What a word means in its caption line, asked of the user's AI: the question, its answer, and one at a time. */
import { type Fields, isFields, parseJson } from "../../common/rules/loose-json.ts";
import { holdsPhrase } from "../../common/rules/videos/words.ts";
import { clean } from "./words-store.ts";

export interface Lookup {
  word: string;
  line: string;
  /** The caption lines around it, and maybe the line itself. */
  context: readonly string[];
}

export interface Meaning {
  /** The clicked word, or the expression in the line that it belongs to. */
  word: string;
  type: string;
  meaning: string;
  example: string;
}

/** Answers with the reply's text. `stop` ends it early. */
export type AskAi = (prompt: string, stop: AbortSignal) => Promise<string>;

/** The user has clicked on something else meanwhile, so nobody waits for the answer. */
export class Replaced extends Error {}

const MAX_CONTEXT_LINES = 6;

function lookupPrompt({ word, line, context }: Lookup): string {
  const others = context.filter((other) => other && other !== line).slice(0, MAX_CONTEXT_LINES);
  return [
    "You help someone learn English while they watch a video. They paused it and clicked a word that they want explained.",
    `The word they clicked: ${word}`,
    `The caption line it is in: ${line}`,
    ...(others.length > 0 ? ["The caption lines around it:", ...others.map((other) => `- ${other}`)] : []),
    "Explain what the word means in this line.",
    'If it is part of a phrasal verb, idiom or fixed expression in the line (like "spread the work out" or "kick it up a notch"), explain the whole expression and give it as the word, written as it appears in the line.',
    "Give its part of speech, a meaning in one or two short sentences of simple English, and a new short everyday example sentence.",
    'Reply with JSON only, no other text: {"word":"","type":"","meaning":"","example":""}',
    "Do not run any tools.",
  ].join("\n");
}

/** Null for a reply without a meaning. The AI may widen the word to an expression around it, and to nothing else. */
function meaningIn(reply: string, { word, line }: Lookup): Meaning | null {
  const answer = firstObject(reply);
  const meaning = sentence(clean(answer?.meaning, 220));
  if (!answer || !meaning) return null;
  const named = clean(answer.word, 80);
  return {
    word: holdsPhrase(line, named) && holdsPhrase(named, word) ? named : word,
    type: clean(answer.type, 40),
    meaning,
    example: sentence(clean(answer.example, 220)),
  };
}

/** The first JSON object in the reply, whatever stands around it, such as a code fence. */
function firstObject(reply: string): Fields | null {
  const start = reply.indexOf("{");
  if (start < 0) return null;
  let depth = 0;
  for (const { 0: mark, index } of reply.slice(start).matchAll(/"(?:[^"\\]|\\.)*"|[{}]/gs)) {
    if (mark === "{") depth++;
    else if (mark === "}" && --depth === 0) {
      const found = parseJson(reply.slice(start, start + index + 1));
      return isFields(found) ? found : null;
    }
  }
  return null;
}

export function sentence(text: string): string {
  if (!text) return "";
  return text[0]!.toUpperCase() + text.slice(1) + (/[.!?\u2026]$/.test(text) ? "" : ".");
}

/** Runs one look-up at a time. Of those that wait, only the latest is kept. */
export class LookupQueue {
  readonly #ask: AskAi;
  readonly #stop = new AbortController();
  #isBusy = false;
  #waiting: { start(): void; drop(): void } | null = null;

  constructor(ask: AskAi) {
    this.#ask = ask;
  }

  async lookUp(lookup: Lookup): Promise<Meaning> {
    this.#waiting?.drop();
    if (this.#isBusy) await this.#turn();
    this.#isBusy = true;
    try {
      const meaning = meaningIn(await this.#ask(lookupPrompt(lookup), this.#stop.signal), lookup);
      if (!meaning) throw new Error("The AI gave no usable meaning.");
      return meaning;
    } finally {
      this.#isBusy = false;
      this.#waiting?.start();
    }
  }

  /** Ends all look-ups for good. What runs is stopped, and what waits is dropped. */
  close(): void {
    this.#waiting?.drop();
    this.#stop.abort();
  }

  #turn(): Promise<void> {
    const { promise, resolve, reject } = Promise.withResolvers<void>();
    this.#waiting = {
      start: () => {
        this.#waiting = null;
        // The queue stays busy, so that no new look-up gets in before the one that has waited.
        this.#isBusy = true;
        resolve();
      },
      drop: () => {
        this.#waiting = null;
        reject(new Replaced());
      },
    };
    return promise;
  }
}
