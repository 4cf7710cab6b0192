/** Web addresses as they stand in running text. */

export const BARE_ADDRESS = /(?:https?:\/\/|www\.)[^\s<>"'`]+/i;

const PUNCTUATION = ".,;:!?*";

/** Without the punctuation of the sentence around it, and without brackets that it never opened. */
export function trimWebAddress(raw: string): string {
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

/** The full address that a link's target stands for; empty when it is no web page. */
export function webLinkAddress(target: string): string {
  const address = target.trim().replace(/^(?=www\.)/i, "https://");
  return /^https?:\/\//i.test(address) ? (URL.parse(address)?.href ?? "") : "";
}
