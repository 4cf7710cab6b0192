/** A reviewer's working, as one capped log: read live by the window, and kept with the saved review. */
import type { ChatMessage, ReviewLog, ReviewMessage } from "../../contract/records/chat-message.ts";
import { parseJson } from "../loose-json.ts";

const LOG_CHARS = 16_000;

type Entries = ReviewLog["entries"];

/** A step, a piece of the verdict that is still being written, or words. */
export type ReviewBlock =
  | { type: "tool"; name: string; detail: string }
  | { type: "verdict"; lines: VerdictLine[] }
  | { type: "prose"; text: string };

export interface VerdictLine {
  label: string;
  text: string;
}

const SEVERITY_LABEL: Record<string, string> = {
  CRITICAL: "Must fix",
  WARNING: "Should fix",
  NIT: "Small point",
};
/** A string of the verdict that has arrived whole. One that is still coming makes no line, so no line ever changes. */
const FINISHED_FIELD = /"(status|summary|severity|issue|approach)"\s*:\s*("(?:[^"\\]|\\.)*")/gs;
const OPENS_LIKE_VERDICT = /^\s*(?:```(?:json)?\s*)?\{/;
/** A shorter last sentence is shown with the one before it. */
const SHORT_SENTENCE = 24;
/** How reviews were headed before they said how they ended. */
const OLD_ENDINGS = [
  [/^\*\*Review\*\* · stopped after 30 minutes\b/, "timeout"],
  [/^\*\*Review\*\* · stopped\b/, "stopped"],
  [/^\*\*Review\*\* · could not run\b/, "failed"],
] as const;

/** The newest part. `dropped` counts what was let go from the front. */
export function trimmed(entries: Entries, most = LOG_CHARS): { entries: Entries; dropped: number } {
  const kept = [...entries];
  const surplus = entries.reduce((sum, entry) => sum + sizeOf(entry), 0) - most;
  let dropped = 0;
  while (dropped < surplus) {
    const oldest = kept.shift()!;
    const over = surplus - dropped;
    if (oldest.k !== "tool" && oldest.t.length > over) kept.unshift({ ...oldest, t: oldest.t.slice(over) });
    dropped += oldest.k === "tool" ? sizeOf(oldest) : Math.min(sizeOf(oldest), over);
  }
  return { entries: kept, dropped };
}

export function readable(entries: Entries): ReviewBlock[] {
  return entries.flatMap((entry): ReviewBlock[] => {
    if (entry.k === "tool") return [{ type: "tool", name: entry.name || "tool", detail: entry.detail }];
    if (entry.k === "say" && OPENS_LIKE_VERDICT.test(entry.t))
      return [{ type: "verdict", lines: verdictLines(entry.t) }];
    const text = entry.t.trim();
    return text ? [{ type: "prose", text }] : [];
  });
}

/** What the reviewer did or said last, in one line. Empty while there is nothing. */
export function latestLine(entries: Entries): string {
  const block = readable(entries).at(-1);
  if (!block) return "";
  if (block.type === "tool") return `${block.name} ${block.detail}`.trim();
  if (block.type === "prose") return lastSentence(block.text);
  const line = block.lines.at(-1);
  return line ? `Writing the verdict. ${line.label}: ${line.text}` : "Writing the verdict";
}

/** How a review ended that reached no verdict. Empty for a verdict, and for any other message. */
export function endingOf(message: ChatMessage): NonNullable<ReviewMessage["ending"]> | "" {
  if (message.kind !== "review") return "";
  return message.ending ?? OLD_ENDINGS.find(([head]) => head.test(message.text))?.[1] ?? "";
}

function sizeOf(entry: Entries[number]): number {
  return entry.k === "tool" ? entry.name.length + entry.detail.length : entry.t.length;
}

function verdictLines(text: string): VerdictLine[] {
  const lines: VerdictLine[] = [];
  let severity = "";
  for (const [, field, written = ""] of text.matchAll(FINISHED_FIELD)) {
    const value = String(parseJson(written) ?? written.slice(1, -1)).trim();
    if (!value) continue;
    if (field === "severity") severity = SEVERITY_LABEL[value.toUpperCase()] ?? "";
    else if (field === "status")
      lines.push({
        label: "Verdict",
        text: value === "APPROVED" ? "Approves the change" : "Asks for changes",
      });
    else if (field === "summary") lines.push({ label: "Summary", text: value });
    else if (field === "approach") lines.push({ label: "Considered", text: value });
    else {
      lines.push({ label: severity || "Finding", text: value });
      severity = "";
    }
  }
  return lines;
}

function lastSentence(text: string): string {
  const line = text.split(/\s*[\r\n]+\s*/).findLast(Boolean) ?? "";
  const sentences = line.split(/(?<=[.!?])\s+/);
  const last = sentences.at(-1)!;
  return sentences.length > 1 && last.length < SHORT_SENTENCE ? sentences.slice(-2).join(" ") : last;
}
