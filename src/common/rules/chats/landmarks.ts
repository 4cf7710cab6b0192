/** The rules behind a long chat's rail of turns, and the question that stays at its top. */
import { oneLine } from "../one-line.ts";
import type { Turn } from "./turns.ts";

const PUSH_GAP = 12;
const GLIMPSE_CHARS = 300;

/** A glimpse is made from no more of a text than this, however long it is. */
const READ_CHARS = 8000;

/** Groups the turns into runs of equal length, with no more runs than there is room for. */
export function railGroups<Item>(turns: Item[], capacity: number): Item[][] {
  const per = Math.ceil(turns.length / Math.max(1, Math.floor(capacity)));
  return Array.from({ length: per && Math.ceil(turns.length / per) }, (_, at) =>
    turns.slice(at * per, (at + 1) * per),
  );
}

export function railQuestion({ user }: Turn): string {
  return plainPreview(user?.text ?? "") || "No message";
}

export function railAnswer({ items }: Turn): string {
  const last = items.findLast(({ kind, role }) => role !== "user" && (kind === "text" || kind === "error"));
  return plainPreview(last?.text ?? "").slice(0, GLIMPSE_CHARS);
}

/** Markdown as one line of words. */
export function plainPreview(text: string): string {
  return text
    .slice(0, READ_CHARS)
    .replaceAll(/```[\s\S]*?```/g, " ")
    .replaceAll(/`([^`]*)`/g, "$1")
    .replaceAll(/!?\[([^[\]]*)\]\([^()]*\)/g, "$1")
    .replaceAll(/^ {0,3}#{1,6}\s+/gm, "")
    .replaceAll(/^[ \t]*[-*+]\s+/gm, "")
    .replaceAll(/[*_]/g, "")
    .replaceAll(/\s+/g, " ")
    .trim();
}

/** The last of `count` things down a page that has passed some line, or -1. Found by halving the list. */
export function lastPassed(count: number, hasPassed: (index: number) => boolean): number {
  let [low, high] = [0, count];
  while (low < high) {
    const middle = (low + high) >> 1;
    if (hasPassed(middle)) low = middle + 1;
    else high = middle;
  }
  return low - 1;
}

interface Questions {
  count: number;
  /** Measured from the top of the conversation, as `contentEnd` is. */
  topAt(index: number): number;
  contentEnd: number;
  scrollTop: number;
  viewHeight: number;
  barHeight: number;
}

/** The question of the long answer that is being read. `offset` is how far the next one has pushed it up. */
export function pinnedQuestion(questions: Questions): { index: number; offset: number } | null {
  const { count, topAt, contentEnd, scrollTop, viewHeight, barHeight } = questions;
  const index = lastPassed(count, (at) => topAt(at) < scrollTop);
  if (index < 0) return null;
  const end = index + 1 < count ? topAt(index + 1) : contentEnd;
  const offset = Math.min(0, end - scrollTop - PUSH_GAP - barHeight);
  return end - topAt(index) > viewHeight && offset > -barHeight ? { index, offset } : null;
}

export function questionLabel(text: string, files: number): string {
  const words = oneLine(text).slice(0, GLIMPSE_CHARS);
  return words || (files > 0 ? `${files} attached ${files === 1 ? "file" : "files"}` : "");
}
