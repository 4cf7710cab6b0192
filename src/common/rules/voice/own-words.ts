/** Whether the user ordered something themselves, by the words that they were heard to say. */

/**
 * Words that make no difference to an order. Any other word may turn its meaning around, in whatever
 * language: "don't", "if", "did you".
 */
const FILLERS = new Set(
  `a an the this that these those it its i me my we us our you your them their s d and so then also one please now just
  again ok okay yes thanks thank hey hi want need like let lets get make tell ask say send give take can could will would
  to of in on at for with from by about into as chat agent user likes prefer prefers`.split(/\s+/),
);
const QUESTION = /[?？؟]/;
/** An order in the form of a question. */
const POLITE = /^\W*(can|could|will|would) you\b/i;
const LEAST_STEM = 3;

/**
 * True when `heard` is the order `asked` and nothing else: each word that matters is in both, whatever its
 * ending. Words of `aside`, such as the name of whom the order is for, may be said too. An order without a
 * word that matters is never the user's own.
 */
export function isOwnOrder(asked: string, heard: string, aside = ""): boolean {
  const [said, words] = [tellingWords(heard), tellingWords(asked)];
  const allowed = [...words, ...tellingWords(aside)];
  const isOrder = !QUESTION.test(heard) || QUESTION.test(asked) || POLITE.test(heard);
  return words.length > 0 && isOrder && areAmong(words, said) && areAmong(said, allowed);
}

function areAmong(words: string[], others: string[]): boolean {
  return words.every((word) => others.some((other) => isSameWord(word, other)));
}

function tellingWords(text: string): string[] {
  const words =
    text
      .normalize("NFKC")
      .toLowerCase()
      .match(/[\p{L}\p{M}\p{N}]+/gu) ?? [];
  return words.filter((word) => !FILLERS.has(word));
}

function isSameWord(one: string, other: string): boolean {
  const [short, long] = one.length < other.length ? [one, other] : [other, one];
  const isNumber = /^\p{N}/u.test(short);
  return (
    short === long ||
    (!isNumber && short.length >= LEAST_STEM && long.startsWith(short) && long.length - short.length <= 4)
  );
}
