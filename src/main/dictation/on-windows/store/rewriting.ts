/** How the Dictionary and the Expansions change the words that were heard. */
import type { DictionaryEntry, Expansion } from "../../../../common/contract/records/dictation-lists.ts";
import type { GlobalEntry } from "./global-dictionary.ts";
import type { ChangedBy } from "./history.ts";
import { foldCase, lengthOf } from "./limits.ts";

export interface WordRules {
  /** Both by ascending id. */
  dictionary: readonly DictionaryEntry[];
  expansions: readonly Expansion[];
  globalDictionary: readonly GlobalEntry[];
}

const WORD = String.raw`\p{L}\p{M}\p{N}_`;

export function applyWords(heard: string, rules: WordRules): { text: string; changedBy: ChangedBy } {
  const corrected = applyDictionary(heard, replacementPairs(rules));
  const text = applyExpansions(corrected, rules.expansions);
  const changedBy: ChangedBy = [];
  if (corrected !== heard) changedBy.push("dictionary");
  if (text !== corrected) changedBy.push("expansions");
  return { text, changedBy };
}

/** The user's own, and the admin's for whatever the user has no correction of. */
function replacementPairs({ dictionary, globalDictionary }: WordRules): GlobalEntry[] {
  const own = dictionary.filter(({ enabled, replacement }) => enabled && replacement).reverse();
  const claimed = new Set(own.map(({ phrase }) => foldCase(phrase)));
  const others = globalDictionary.filter(
    ({ phrase, replacement }) => replacement && !claimed.has(foldCase(phrase)),
  );
  return longestFirst([...own, ...others], ({ phrase }) => phrase);
}

/** Each correction reads what those before it have written. */
function applyDictionary(heard: string, pairs: readonly GlobalEntry[]): string {
  return pairs.reduce((text, { phrase, replacement }) => {
    // A sign before the phrase marks a name, such as ".env", that an earlier correction has just written.
    const found = new RegExp(`(?<![${WORD}.@/\\-])${quote(phrase)}(?![${WORD}])`, "giu");
    return text.replace(found, () => replacement);
  }, heard);
}

/** All in one pass, so that an inserted text is never expanded again. */
function applyExpansions(text: string, all: readonly Expansion[]): string {
  const expansions = longestFirst(
    all.filter(({ enabled }) => enabled),
    ({ trigger }) => trigger,
  );
  if (!text || expansions.length === 0) return text;

  // Speech ends a sentence with a full stop, which a dictation of nothing but the phrase doesn't want.
  const isWhole = ({ trigger }: Expansion) =>
    new RegExp(`^\\s*${quote(trigger)}\\s*[.!?]*\\s*$`, "iu").test(text);
  const whole = expansions.find(isWhole);
  if (whole) return whole.expanded_text;

  const triggers = expansions.map(({ trigger }) => quote(trigger)).join("|");
  return text.replace(new RegExp(`(?<![${WORD}])(?:${triggers})(?![${WORD}])`, "giu"), (match) => {
    const expansion = expansions.find(({ trigger }) => foldCase(trigger) === foldCase(match));
    return expansion?.expanded_text ?? match;
  });
}

function longestFirst<Row>(rows: readonly Row[], textOf: (row: Row) => string): Row[] {
  return rows.toSorted((one, other) => lengthOf(textOf(other)) - lengthOf(textOf(one)));
}

/** Nothing in the user's words may act as a pattern. */
function quote(text: string): string {
  return text.replace(/[\\^$.*+?()[\]{}|/]/g, "\\$&");
}
