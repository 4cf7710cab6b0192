import { oneLine } from "../../../common/rules/one-line.ts";

const MAX_TEXT = 120;

/** In one line, and not longer than this. */
export function clip(text: string, max = MAX_TEXT): string {
  const line = oneLine(text);
  return line.length > max ? `${line.slice(0, max - 3)}...` : line;
}

export function quoted(text: string, max = MAX_TEXT): string {
  return `"${clip(text, max).replaceAll('"', '\\"')}"`;
}
