import { isTableStart } from "../../../../../common/rules/answers/table-cells.ts";

/** A line of nothing but a bold label, with its colon on either side of the closing marks. */
export const LEAD_LABEL = /^\s*\*\*([^*]{1,80})(?::\*\*|\*\*:)\s*$/;

export const QUOTE_MARK = /^\s{0,3}>\s?/;
/** A longer number is more than a list can count from. */
export const LIST_MARK = /^\s*(?:[-*+]|(\d{1,9})[.)])\s+/;

/** A line that begins with a box-drawing character, holds a run of them, or is a rule such as +----+. */
const ART_MARK = /^\s*[\u2500-\u257f]|[\u2500-\u259f]{2}|^\s*[+|](?=.*[-=])[-=+|\s]*[+|]\s*$/;
const ART_ROW = /^\s*\|.*\|\s*$/;

export const isBlank = (line: string): boolean => !/\S/.test(line);
/** At any indent, since there are no indented code blocks to mistake it for. A row of tildes is only text. */
export const isFence = (line: string): boolean => /^\s*`{3,}[^`]*$/.test(line);
export const isHeadingLine = (line: string): boolean => /^\s{0,3}#{1,6}\s/.test(line);
export const isRule = (line: string): boolean => /^\s{0,3}([-*_])(?:\s*\1){2,}\s*$/.test(line);
export const isQuote = (line: string): boolean => QUOTE_MARK.test(line);
export const isListItem = (line: string): boolean => LIST_MARK.test(line);
export const isIndented = (line: string): boolean => /^(?:\s{2,}|\t)\S/.test(line);

export const indentOf = (line: string): number => line.length - line.trimStart().length;

/** Takes off as much of this indent as the line has. */
export const outdent = (line: string, indent: number): string => line.slice(Math.min(indent, indentOf(line)));

const BLOCK_OPENERS = [isFence, isHeadingLine, isRule, isQuote, isListItem];

export function startsBlock(lines: readonly string[], index: number): boolean {
  return BLOCK_OPENERS.some((opens) => opens(lines[index] ?? "")) || isTableStart(lines, index);
}

/** Whether a paragraph is a picture drawn in characters, such as a folder tree or a box. */
export function looksLikeArt(lines: readonly string[]): boolean {
  const marks = lines.filter((line) => ART_MARK.test(line)).length;
  if (marks < 2) return false;
  return 2 * lines.filter((line) => ART_MARK.test(line) || ART_ROW.test(line)).length >= lines.length;
}
