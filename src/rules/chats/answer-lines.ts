/** How an answer begins and ends, for lists and notices. Fenced code never counts: there the agent only shows something. */

const MAX_LINE_CHARS = 160;
const LETTER = /\p{L}/u;
const LETTER_OR_DIGIT = /[\p{L}\d]/u;

/** The question an answer ends on, or empty. An earlier one was answered by the text under it. */
export function trailingQuestion(answer: string): string {
  const line = plainLine(spokenLines(answer).at(-1) ?? "");
  return line.endsWith("?") && LETTER.test(line) ? shortened(line) : "";
}

/** The first readable line, as plain words. */
export function firstSpokenLine(answer: string): string {
  for (const line of spokenLines(answer)) {
    if (/^\s*#/.test(line)) continue;
    const words = withoutMarks(plainLine(line));
    if (LETTER_OR_DIGIT.test(words)) return shortened(words);
  }
  return "";
}

/** The lines outside fences that are not blank. */
export function spokenLines(answer: string): string[] {
  let fenced = false;
  return answer.split(/\r?\n/).filter((line) => {
    if (!/^\s*(?:```|~~~)/.test(line)) return !fenced && line.trim() !== "";
    fenced = !fenced;
    return false;
  });
}

/** A line without what makes it a list item, a quote or a heading, and without emphasis at its ends. */
export function plainLine(line: string): string {
  return line
    .replace(/^\s*(?:[-*+]|\d+[.)])\s+/, "")
    .replace(/^\s*>+\s*/, "")
    .replace(/^\s*#+\s*/, "")
    .replace(/(?<![*_`~\s])[*_`~\s]+$/, "")
    .replace(/^[*_`]+/, "")
    .trim();
}

export function withoutMarks(line: string): string {
  return line
    .replaceAll(/\[([^[\]]*)\]\([^()]*\)/g, "$1")
    .replaceAll(/\*\*|__|`/g, "")
    .trim();
}

export function shortened(text: string, limit = MAX_LINE_CHARS): string {
  return text.length > limit ? `${text.slice(0, limit - 1).trimEnd()}…` : text;
}
