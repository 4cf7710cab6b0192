/** Which words and phrases a user says most. */

/** Too common to tell anything. */
const STOPWORDS = new Set(
  `the and for are but not you all any can had has have her his him she was were one our out they them this that these
  those with will would could should what when where which who why how its it's your yours from been being than then
  there their theirs here about into over under again just also very much more most some such only own same too now did
  does doing don't down each few get got let lets like make made may might must off once per put say said see still take
  us use used want way well yes yet i'm i've i'll we're we've you're you've he's she's it'll that's there's what's going
  really think know need okay`.split(/\s+/),
);

const MIN_WORD_LENGTH = 3;

export function countWords(text: string): number {
  return text.split(/\s+/).filter(Boolean).length;
}

export function topWords(texts: readonly string[], limit: number): { word: string; count: number }[] {
  const words = texts
    .flatMap(tokenize)
    .filter((token) => token.length >= MIN_WORD_LENGTH && !STOPWORDS.has(token));
  return mostCommon(words, limit).map(([word, count]) => ({ word, count }));
}

/** Runs of two and three words. A common word may stand inside one, and never at its edge. */
export function topPhrases(texts: readonly string[], limit: number): { phrase: string; count: number }[] {
  const phrases = texts.map(tokenize).flatMap((tokens) =>
    [2, 3].flatMap((length) =>
      tokens
        .slice(0, Math.max(0, tokens.length - length + 1))
        .map((_, at) => tokens.slice(at, at + length))
        .filter((run) => !STOPWORDS.has(run[0]!) && !STOPWORDS.has(run.at(-1)!))
        .map((run) => run.join(" ")),
    ),
  );
  return mostCommon(phrases, limit).map(([phrase, count]) => ({ phrase, count }));
}

function tokenize(text: string): string[] {
  return text.toLowerCase().match(/[a-z0-9]+(?:'[a-z]+)?/g) ?? [];
}

/** The most common entries. When two are as common, the one that was said first leads. */
function mostCommon(entries: readonly string[], limit: number): [string, number][] {
  const counts = new Map<string, number>();
  for (const entry of entries) counts.set(entry, (counts.get(entry) ?? 0) + 1);
  return [...counts].sort((one, other) => other[1] - one[1]).slice(0, Math.max(1, limit));
}
