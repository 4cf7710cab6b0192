/** Matching by words. It is plain arithmetic, so the commands rank as the app does, also while the app is shut. */

const STOP_WORDS = new Set(
  `the are was were been being for with and not its this that these those from must has have had never always does did
  you how what where when why which who can could should would will just get got use used using make made need want
  please let now then here there about into out down over under`.split(/\s+/),
);
const NEGATION =
  /\b(?:not|never|no|none|without|cannot|(?:can|don|doesn|didn|won|isn|aren)['’]t|avoid|unless|instead)\b/i;

const K1 = 1.5;
const B = 0.75;
const PARTIAL_WEIGHT = 0.7;
const MIN_PARTIAL_LENGTH = 4;
/** A pasted log has thousands of words, and each is compared with every word of the memory. */
const MAX_QUERY_WORDS = 200;

export function tokenize(text: string): string[] {
  return (text.toLowerCase().match(/[a-z0-9]{3,}/g) ?? []).filter((word) => !STOP_WORDS.has(word));
}

/** The words that a query is matched by. Of a very long one, those at its two ends, where the request stands. */
export function queryWords(query: string): string[] {
  const words = [...new Set(tokenize(query))];
  return words.toSpliced(MAX_QUERY_WORDS / 2, words.length - MAX_QUERY_WORDS);
}

/** "auth" finds "oauth", and "worktree" finds "worktrees". */
export function tokenMatch(one: string, other: string): number {
  if (one === other) return 1;
  if (one.length < MIN_PARTIAL_LENGTH || other.length < MIN_PARTIAL_LENGTH) return 0;
  return (one.length > other.length ? one.includes(other) : other.includes(one)) ? PARTIAL_WEIGHT : 0;
}

/** The share of their words that two texts have in common, from 0 to 1. */
export function similarity(left: string, right: string): number {
  const [one, other] = [new Set(tokenize(left)), new Set(tokenize(right))];
  return (2 * [...one].filter((word) => other.has(word)).length) / (one.size + other.size || 1);
}

/** The same, except that a sentence and its opposite have nothing in common. */
export function overlap(left: string, right: string): number {
  return NEGATION.test(left) === NEGATION.test(right) ? similarity(left, right) : 0;
}

/** The texts of the last ranking with their words. One message after another is matched against the same lessons. */
let lastRanked = new Map<string, string[]>();

function wordsOfEach(texts: string[]): string[][] {
  lastRanked = new Map(texts.map((text) => [text, lastRanked.get(text) ?? tokenize(text)]));
  return texts.map((text) => lastRanked.get(text)!);
}

/** The items that share a word with the query, best first by BM25. Equal ones keep their order. */
export function rank<Item>(query: string, items: readonly Item[], textOf: (item: Item) => string): Item[] {
  const wanted = queryWords(query);
  if (wanted.length === 0) return [];
  const documents = wordsOfEach(items.map(textOf))
    .map((words, at) => ({ item: items[at]!, words, score: 0 }))
    .filter(({ words }) => words.length > 0);
  const meanLength = documents.reduce((sum, { words }) => sum + words.length, 0) / documents.length;
  type Counts = Map<(typeof documents)[number], number>;
  /** For each word that the query matches, how often it stands in each document. Null for any other word. */
  const index = new Map<string, Counts | null>();
  for (const document of documents)
    for (const word of document.words) {
      let holders = index.get(word);
      if (holders === undefined) {
        holders = wanted.some((asked) => tokenMatch(asked, word) > 0) ? new Map() : null;
        index.set(word, holders);
      }
      holders?.set(document, (holders.get(document) ?? 0) + 1);
    }

  const matched = [...index].filter(([, holders]) => holders);
  for (const asked of wanted) {
    const best: Counts = new Map();
    for (const [word, holders] of matched) {
      const match = tokenMatch(asked, word);
      if (match === 0 || !holders) continue;
      const rarity = Math.log(1 + (documents.length - holders.size + 0.5) / (holders.size + 0.5));
      for (const [document, count] of holders) {
        const damping = K1 * (1 - B + (B * document.words.length) / meanLength);
        const value = (match * rarity * count * (K1 + 1)) / (count + damping);
        best.set(document, Math.max(value, best.get(document) ?? 0));
      }
    }
    for (const [document, value] of best) document.score += value;
  }
  return documents
    .filter(({ score }) => score > 0)
    .sort((a, b) => b.score - a.score)
    .map(({ item }) => item);
}
