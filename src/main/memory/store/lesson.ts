/** A lesson: one sentence that the next agent must not have to learn again, with its proof. */
import { createHash } from "node:crypto";
import { fieldsOf, textOf } from "../../../common/rules/loose-json.ts";
import { lengthInLetters } from "../recall/words.ts";
import { counted, lines, shortLine, uniqueList, utcDate } from "./texts.ts";

const KIND_LABEL = {
  decision: "decision",
  correction: "correction",
  trap: "trap",
  deadend: "dead end",
};
export type Kind = keyof typeof KIND_LABEL;

/** Only an active lesson is sent unasked. A legacy one came from the old notes, and was never reviewed. */
export type Status = "active" | "needs_check" | "archived" | "superseded" | "legacy";
export const SEARCHABLE: readonly Status[] = ["active", "needs_check", "legacy"];

const MIN_TEXT = 8;

export interface Lesson {
  kind: Kind;
  text: string;
  why: string;
  proof: string;
  /** How to avoid the trap or the mistake. */
  guard: string;
  files: string[];
  area: string;
}

export interface MemoryEntry extends Lesson {
  id: string;
  status: Status;
  statusNote: string;
  source: string;
  sourceChat: string;
  sourceAgent: string;
  createdAt: number;
  updatedAt: number;
  confirmedAt: number;
  confirmations: number;
  uses: number;
  usedAt: number;
  pinned: boolean;
  supersededBy: string;
  legacyRef: string;
}

/** As much of a lesson as it takes to pick it and to tell it. */
export type Candidate = Omit<Lesson, "proof"> & Pick<MemoryEntry, "id" | "status" | "pinned">;

const OTHER_KIND_WORDS = new Map<string, Kind>([
  ["dead", "deadend"],
  ["constraint", "decision"],
  ["rule", "decision"],
  ["convention", "decision"],
]);

export function normalizeKind(raw: unknown): Kind | undefined {
  const word = textOf(raw)
    .toLowerCase()
    .replaceAll(/[\s_-]/g, "");
  return Object.hasOwn(KIND_LABEL, word) ? (word as Kind) : OTHER_KIND_WORDS.get(word);
}

/** A line that the user wrote in the Shared memory dialog. */
export function typedLesson(kind: Kind, text: string): Lesson | null {
  return normalizeEntry({ kind, text, proof: "The user wrote it in Shared memory." });
}

/** Null without a known kind or a sentence. What is too long is cut. */
export function normalizeEntry(raw: unknown): Lesson | null {
  const fields = fieldsOf(raw);
  const kind = normalizeKind(fields.kind || fields.category);
  const text = shortLine(fields.text || fields.content, 400);
  if (!kind || lengthInLetters(text) < MIN_TEXT) return null;
  return {
    kind,
    text,
    why: shortLine(fields.why, 400),
    proof: shortLine(fields.proof, 600),
    guard: shortLine(fields.guard, 300),
    files: uniqueList(fields.files, 20),
    area: shortLine(fields.area, 40).toLowerCase(),
  };
}

export function labelOf({ kind }: Pick<Lesson, "kind">): string {
  return Object.hasOwn(KIND_LABEL, kind) ? KIND_LABEL[kind] : kind;
}

/** The one line that an agent sees. */
export function formatLine(entry: Candidate, maxChars = 320): string {
  const { id, status, text, guard } = entry;
  const doubt = status === "needs_check" ? ", needs a check" : "";
  const tag = status === "legacy" ? `old, unchecked ${id}` : `${labelOf(entry)} ${id}${doubt}`;
  return shortLine(`• [${tag}] ${text}${guard && ` Guard: ${guard}`}`, maxChars);
}

export function formatFull(entry: MemoryEntry): string {
  const details = {
    Why: entry.why,
    Proof: entry.proof,
    Guard: entry.guard,
    Files: entry.files.join(", "),
    Area: entry.area,
    Note: entry.statusNote,
    "Replaced by": entry.supersededBy,
  };
  const from = [entry.source, entry.sourceAgent].filter(Boolean).join(", ") || "unknown";
  const last = entry.confirmedAt ? `, last ${utcDate(entry.confirmedAt)}` : "";
  return lines(
    `${entry.id}  ${labelOf(entry)}  ${entry.status}${entry.pinned ? "  pinned" : ""}`,
    entry.text,
    ...Object.entries(details).map(([name, text]) => text && `${name}: ${text}`),
    `From: ${from} on ${utcDate(entry.createdAt)}; confirmed ${counted(entry.confirmations, "time")}${last}; used ${counted(entry.uses, "time")}`,
    entry.legacyRef && `Old store entry: ${entry.legacyRef}`,
  );
}

export function embeddingText({ text, why, area }: Lesson): string {
  return shortLine(`${text} ${why} ${area}`, 1200);
}

export function textHash(text: string): string {
  return createHash("sha1").update(text).digest("hex").slice(0, 16);
}
