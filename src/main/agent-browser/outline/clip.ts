import { oneLine } from "../../../common/rules/one-line.ts";

const MAX_TEXT = 120;

/** A text in one line of at most `max` characters. */
export function clip(text: string, max = MAX_TEXT): string {
  const line = oneLine(text);
  return line.length > max ? `${line.slice(0, max - 3)}...` : line;
}

export function quoted(text: string, max = MAX_TEXT): string {
  return `"${clip(text, max).replaceAll('"', '\\"')}"`;
}

/** The part of a text around some words that it holds; without them, its beginning. */
export function passage(text: string, words: string, room: number): string {
  const line = oneLine(text);
  if (line.length <= room) return line;
  const at = line.toLowerCase().indexOf(oneLine(words).toLowerCase());
  const from = Math.min(Math.max(0, at - Math.floor(room / 3)), line.length - room);
  const to = from + room;
  return `${from > 0 ? "..." : ""}${line.slice(from, to)}${to < line.length ? "..." : ""}`;
}
