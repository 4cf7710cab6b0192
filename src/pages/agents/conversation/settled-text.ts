import { fenceAfter } from "../../../rules/code-fences.ts";

/** What may still belong to the list above it: an indented line, an item, or a line that could yet become one. */
const MAY_GO_ON = /^(?:\s|(?:[-*+]|\d+[.)]?)$|(?:[-*+]|\d+[.)])\s)/;

/** How much of a growing Markdown text is whole blocks, which look the same whatever is written after them. */
export function settledLength(text: string): number {
  let settled = 0;
  let at = 0;
  let fence = "";
  let afterBlank = false;
  for (const line of text.split("\n")) {
    const blank = !line.trim();
    if (afterBlank && !blank && !fence && !MAY_GO_ON.test(line)) settled = at;
    fence = fenceAfter(fence, line);
    afterBlank = blank;
    at += line.length + 1;
  }
  return settled;
}
