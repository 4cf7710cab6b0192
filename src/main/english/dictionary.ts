/** The dictionary that comes with macOS. No other system has one that can be asked. */

import type { DictionarySense } from "../../common/contract/records/english.ts";
import { oneLine } from "../../common/rules/one-line.ts";
import type { Os } from "../../platform/desktop.ts";
import type { RunProgram } from "../base/programs/run-program.ts";
import { sentence } from "./lookups.ts";
import { clean } from "./words-store.ts";

/** Null for what the dictionary doesn't know. Never rejects. */
export type LookInDictionary = (word: string) => Promise<DictionarySense | null>;

const TIMEOUT_MS = 3000;
const MAX_BYTES = 1024 * 1024;
const MAX_KNOWN = 500;
const MAX_WORD_CHARS = 40;
const MAX_SENTENCE_CHARS = 220;

/** The word comes as an argument, and never stands in the script. */
const SCRIPT = `function run([word]) {
  ObjC.import("CoreServices");
  const entry = $.DCSCopyTextDefinition(null, $(word), $.CFRangeMake(0, word.length));
  return entry ? ObjC.unwrap(ObjC.castRefToObject(entry)) || "" : "";
}`;

export function createDictionary({ os, run }: { os: Os; run: RunProgram }): LookInDictionary {
  /** The words that were looked up, the oldest first. */
  const known = new Map<string, DictionarySense | null>();

  return async (clicked) => {
    const word = singleWord(clicked).toLowerCase();
    if (os !== "darwin" || !word) return null;
    if (known.has(word)) return known.get(word)!;
    const args = ["-l", "JavaScript", "-e", SCRIPT, word];
    const limits = { timeoutMs: TIMEOUT_MS, maxBytes: MAX_BYTES };
    const { ok, stdout } = await run({ command: "/usr/bin/osascript", args }, limits);
    if (!ok) return null;
    const sense = senseIn(stdout);
    known.set(word, sense);
    if (known.size > MAX_KNOWN) known.delete(known.keys().next().value!);
    return sense;
  };
}

/** Empty for a phrase, a number, or what is longer than any word. */
function singleWord(text: string): string {
  const word = clean(text, 1000).replaceAll("\u2019", "'");
  const isWord = /^[a-z\u00c0-\u024f]+(?:['-][a-z\u00c0-\u024f]+)*$/i.test(word);
  return isWord && word.length <= MAX_WORD_CHARS ? word : "";
}

const SECTIONS = /\s(?:ORIGIN|PHRASES|PHRASAL VERBS|DERIVATIVES|USAGE)\b.*/;
const TYPES =
  /\b(?:noun|verb|adjective|adverb|pronoun|preposition|conjunction|exclamation|determiner|abbreviation|prefix|suffix|contraction)\b/;

/**
 * The first sense of an entry, which reads: the word, its pronunciation between bars, its type, other forms in
 * brackets, then numbered senses with parts after a bullet, each with its examples after a colon.
 */
export function senseIn(entry: string): DictionarySense | null {
  const [head = "", spoken, ...rest] = oneLine(entry).replace(SECTIONS, "").split("|");
  const [word = ""] = head.split(" ");
  const text = rest.join("|");
  const type = TYPES.exec(text);
  if (!word || spoken === undefined || !type) return null;
  const sense = text
    .slice(type.index + type[0].length)
    .replace(/^(?:\s*\([^)]*\))+/, "")
    .replaceAll(/\[[^\]]*\]/g, " ")
    .replaceAll(/Compare with [^:.]*(?=[:.])/g, "")
    .replaceAll(/\s+/g, " ")
    .trim()
    .replace(/^1 /, "")
    .replace(/\s(?:\d+|\u2022)\s.*/, "");
  const colon = sense.indexOf(":");
  const meaning = shortSentence(colon < 0 ? sense : sense.slice(0, colon));
  if (!meaning) return null;
  const [example = ""] =
    colon < 0
      ? []
      : sense
          .slice(colon)
          .replace(/^[\s:]+/, "")
          .split(" | ");
  return { word, type: type[0], meaning, example: shortSentence(example) };
}

function shortSentence(text: string): string {
  const whole = text.trim().replace(/[\s;,:]+$/, "");
  if (whole.length <= MAX_SENTENCE_CHARS) return sentence(whole);
  return sentence(`${whole.slice(0, MAX_SENTENCE_CHARS - 1).replace(/\s+\S*$/, "")}\u2026`);
}
