/** Whether the user asked for something themselves, by the words that they were heard to say. */

/** They name nothing, and a speech model puts them in and leaves them out as it likes. */
const FILLERS = new Set(
  `a an the this that these those it its i me my we us our you your he she they them his her their and or but so then also
  is are was were be been am do does did have has had can could will would shall should may might must to of in on at for
  with from by about into as if not please now just again ok okay yes no thanks thank hey hi hello want need like let lets
  get make tell ask say send give take chat agent`.split(/\s+/),
);
const LEAST_STEM = 3;

/**
 * True when each telling word of `asked` was heard, whatever its ending: one word more may be a stranger's. Something that
 * holds no such word isn't the user's either.
 */
export function isInOwnWords(asked: string, heard: string): boolean {
  const said = tellingWords(heard);
  const words = tellingWords(asked);
  return words.length > 0 && words.every((word) => said.some((other) => isSameWord(word, other)));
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
