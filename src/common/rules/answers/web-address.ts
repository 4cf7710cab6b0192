/** Web addresses as they stand in running text. */

/**
 * An address in running text. It ends before Chinese and Japanese punctuation, which stands without a blank,
 * and before the end of a link's label. An apostrophe belongs to it within a word, as in "Moore's_law".
 */
export const BARE_ADDRESS =
  /(?:https?:\/\/|www\.)(?:(?!\]\()[^\s<>"'`，。；：！？、（）「」『』【】《》“”‘’…]|'(?=[\w%\u00c0-\u024f]))+/i;
/** The host before an apostrophe that belongs to the sentence, as in "example.com's". */
const HOST_BEFORE_APOSTROPHE = /^(?:https?:\/\/)?[^/?#']+(?=')/i;

const PUNCTUATION = ".,;:!?*";

/** The address without the sentence's punctuation, and without closing brackets that it never opened. */
export function trimWebAddress(token: string): string {
  const raw = HOST_BEFORE_APOSTROPHE.exec(token)?.[0] ?? token;
  const count = (bracket: string) => raw.split(bracket).length;
  const unopened: Record<string, number> = { ")": count(")") - count("("), "]": count("]") - count("[") };
  let end = raw.length;
  for (; end > 0; end--) {
    const last = raw.charAt(end - 1);
    const surplus = unopened[last] ?? 0;
    if (surplus > 0) unopened[last] = surplus - 1;
    else if (!PUNCTUATION.includes(last)) break;
  }
  return raw.slice(0, end);
}

/** Whether the text is one address and nothing else. */
export function isWebAddress(text: string): boolean {
  return BARE_ADDRESS.exec(text)?.[0] === text && trimWebAddress(text) === text;
}

/** Tells a real address from a mention such as "http://host". */
export function namesHost(address: string): boolean {
  return /[\w-]\.[\w-]|\/\/localhost\b|\/\/\[/i.test(address);
}
