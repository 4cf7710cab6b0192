/** Matching by words. It is plain arithmetic, so the commands rank as the app does, also while the app is shut. */

const STOP_WORDS = new Set(
  `the are was were been being for with and not its this that these those from must has have had never always does did
  you how what where when why which who can could should would will just get got use used using make made need want
  please let now then here there about into out down over under
  的 了 在 是 和 与 就 都 也 很 把 被 请 吗 呢 吧 这 那 有 我 你 它 我们 你们 什么 怎么 为什么 一个 这个 那个`.split(
    /\s+/,
  ),
);
/** These scripts put no blanks between words. */
const UNSPACED = /[\p{sc=Han}\p{sc=Hira}\p{sc=Kana}\p{sc=Thai}\p{sc=Lao}\p{sc=Khmer}\p{sc=Myanmar}]/u;
/** Korean writes these to the end of a word, so one word would have a dozen spellings. */
const KOREAN_PARTICLE = /(?<=\p{sc=Hangul}{2})(?:은|는|이|가|을|를|의|에|에서|으로|로|와|과|도)$/u;
/** A Russian or Ukrainian noun ends in another way in each case: "миграция" is found by "миграции" and "миграциями". */
const CYRILLIC_ENDING = /(?<=\p{sc=Cyrillic}{3})(?:[аеёиоуыэюяійїє]+(?:ми|го|му|[мхв])?|ь)$/u;
/**
 * Finds the words in such scripts, whichever language is named here. Naming one keeps the computer's own
 * language from changing the ranking.
 */
const SEGMENTER = new Intl.Segmenter("en", { granularity: "word" });
/** In English, German, French, Spanish and Italian. */
const NEGATION =
  /\b(?:not|never|no|none|without|cannot|(?:can|don|doesn|didn|won|isn|aren)['’]t|avoid|unless|instead|nicht|nie|niemals|kein\w*|ohne|ne|pas|jamais|sans|aucune?|nunca|sin|non|mai|senza)\b/i;

const OTHER_SCRIPT = /[\p{L}--\p{sc=Latin}]/v;

const K1 = 1.5;
const B = 0.75;
const PARTIAL_WEIGHT = 0.7;
const MIN_LENGTH = 3;
const MIN_PARTIAL_LENGTH = 4;
/** A sign of Chinese, Japanese or Korean stands for a syllable or a whole word, so two say as much as four letters. */
const MIN_PARTIAL_SIGNS = 2;
const FIRST_SIGN = "\u2E80";
/** A pasted log has thousands of words, and each is compared with every word of the memory. */
const MAX_QUERY_WORDS = 200;

export function tokenize(text: string): string[] {
  const runs =
    text
      .normalize("NFKC")
      .toLowerCase()
      .match(/[\p{L}\p{N}][\p{L}\p{N}\p{M}]*/gu) ?? [];
  return runs
    .flatMap((run) =>
      UNSPACED.test(run) ? wordsIn(run) : run.replace(KOREAN_PARTICLE, "").replace(CYRILLIC_ENDING, ""),
    )
    .filter((word) => (word.length >= MIN_LENGTH || word >= FIRST_SIGN) && !STOP_WORDS.has(word));
}

export function hasUnspacedWords(text: string): boolean {
  return UNSPACED.test(text);
}

/** Hiragana alone is nearly always grammar. */
function wordsIn(run: string): string[] {
  return [...SEGMENTER.segment(run)]
    .map(({ segment }) => segment)
    .filter((word) => !/^\p{sc=Hiragana}+$/u.test(word));
}

/** The words that a query is matched by. Of a very long one, those at its two ends, where the request stands. */
export function queryWords(query: string): string[] {
  const words = [...new Set(tokenize(query))];
  return words.toSpliced(MAX_QUERY_WORDS / 2, words.length - MAX_QUERY_WORDS);
}

/** About how many words a text has, in any script. */
export function countWords(text: string): number {
  const runs = text.match(/\S+/g) ?? [];
  return runs.flatMap((run) => (UNSPACED.test(run) ? wordsIn(run) : run)).length;
}

/** About how long a text would be in English, by which it is judged too short to say anything. */
export function lengthInLetters(text: string): number {
  const signs = text.match(/[\p{sc=Han}\p{sc=Hira}\p{sc=Kana}\p{sc=Hang}]/gu) ?? [];
  return text.length + signs.length;
}

/** "auth" finds "oauth", and "worktree" finds "worktrees". */
export function tokenMatch(one: string, other: string): number {
  if (one === other) return 1;
  if (isTooShort(one) || isTooShort(other)) return 0;
  return (one.length > other.length ? one.includes(other) : other.includes(one)) ? PARTIAL_WEIGHT : 0;
}

function isTooShort(word: string): boolean {
  return word.length < (word >= FIRST_SIGN ? MIN_PARTIAL_SIGNS : MIN_PARTIAL_LENGTH);
}

/** The share of their words that two texts have in common, from 0 to 1. */
export function similarity(left: string, right: string): number {
  const [one, other] = [new Set(tokenize(left)), new Set(tokenize(right))];
  return (2 * [...one].filter((word) => other.has(word)).length) / (one.size + other.size || 1);
}

/**
 * How much two texts have in common. A sentence and its opposite have nothing. A "not" is known only in Latin
 * script, so in any other no two texts count as alike. Nor do two with different numbers: where one says "Node 20" and
 * the other "Node 22", just that is the news.
 */
export function overlap(left: string, right: string): number {
  if (OTHER_SCRIPT.test(left + right) || numbersIn(left) !== numbersIn(right)) return 0;
  return NEGATION.test(left) === NEGATION.test(right) ? similarity(left, right) : 0;
}

const numbersIn = (text: string) => text.match(/\d+/g)?.sort().join(" ");

export function isNearDuplicate(text: string, existing: readonly string[], threshold = 0.6): boolean {
  return existing.some((other) => likeness(text, other) >= threshold);
}

/** The same sentence in other letter cases is alike in every script. */
export function likeness(left: string, right: string): number {
  return left.toLowerCase() === right.toLowerCase() ? 1 : overlap(left, right);
}

/** Makes the items searchable. The answer gives those that share a word with a query, best first by BM25. */
export function rankerOf<Item>(
  items: readonly Item[],
  textOf: (item: Item) => string,
): (query: string) => Item[] {
  const documents = items.map((item) => tokenize(textOf(item)));
  const total = documents.filter(({ length }) => length > 0).length;
  const meanLength = documents.reduce((sum, { length }) => sum + length, 0) / total;
  const dampings = documents.map(({ length }) => K1 * (1 - B + (B * length) / meanLength));
  /** For each word, the documents that hold it, and how often each does. */
  const index = new Map<string, { holders: number[]; counts: number[] }>();
  for (const [at, words] of documents.entries())
    for (const word of words) {
      const found = index.get(word);
      if (!found) index.set(word, { holders: [at], counts: [1] });
      else if (found.holders.at(-1) === at) found.counts[found.counts.length - 1]!++;
      else {
        found.holders.push(at);
        found.counts.push(1);
      }
    }
  const vocabulary = [...index.keys()];

  return (query) => {
    const scores = new Float64Array(items.length);
    for (const asked of queryWords(query)) {
      const best = new Map<number, number>();
      for (const word of vocabulary) {
        const match = tokenMatch(asked, word);
        if (match === 0) continue;
        const { holders, counts } = index.get(word)!;
        const rarity = Math.log(1 + (total - holders.length + 0.5) / (holders.length + 0.5));
        for (const [place, at] of holders.entries()) {
          const value = (match * rarity * counts[place]! * (K1 + 1)) / (counts[place]! + dampings[at]!);
          best.set(at, Math.max(value, best.get(at) ?? 0));
        }
      }
      for (const [at, value] of best) scores[at]! += value;
    }
    // Equal ones keep their order.
    return [...scores.keys()]
      .filter((at) => scores[at]! > 0)
      .sort((a, b) => scores[b]! - scores[a]!)
      .map((at) => items[at]!);
  };
}

export interface Remembered {
  content: string;
  /** From 0 to 1. */
  confidence: number;
  updatedAt: number;
}

/** The items that share a word with the prompt, and behind them the surest and newest, up to the limit. */
export function recall<Item extends Remembered>(prompt: string, items: readonly Item[], limit = 8): Item[] {
  if (items.length <= limit) return [...items];
  const found = rankerOf(items, ({ content }) => content)(prompt);
  return [...found, ...surestFirst(items.filter((item) => !found.includes(item)))].slice(0, limit);
}

export function surestFirst<Item extends Remembered>(items: readonly Item[]): Item[] {
  return items.toSorted((a, b) => b.confidence - a.confidence || b.updatedAt - a.updatedAt);
}
