/** The one shape that every CLI's request to act is shown and saved in. Its limits bound what a request adds to a chat. */
import type { ApprovalCard, ApprovalRow } from "../../contract/records/chat-message.ts";
import { type Fields, fieldsOf, isFields, listOf, numberOf, textOf } from "../loose-json.ts";

/** The user gives the first three. `cancel` is the engine's answer to a request that Stop found open. */
export type Decision = "allow" | "session" | "deny" | "cancel";

/** What an adapter gathered from a request, unchecked. `tool` only serves the title. */
export type CardFields = { readonly [Field in keyof ApprovalCard | "tool"]?: unknown };

const DETAIL_MAX = 4000;
const NOTE_MAX = 600;
const PATH_MAX = 1000;
const DIFF_MAX = 12_000;
const DIFFS_MAX = 8;
const QUESTIONS_MAX = 12;
const OPTIONS_MAX = 30;
const ID_MAX = 200;

const TITLES = {
  command: "Run a command",
  create: "Create a file",
  edit: "Edit a file",
  fetch: "Fetch a web page",
  search: "Search the web",
} as const;

const KINDS = ["command", "create", "edit", "fetch", "search"] as const;
const OUTCOMES = ["allow", "session", "deny", "cancel", "stopped", "ended"] as const;

/** Texts are cut here, and half a secret is no longer recognised: mask a request before it becomes a card. */
export function card(fields: CardFields): ApprovalCard {
  const kind = KINDS.find((known) => known === fields.kind) ?? "other";
  const given = listOf(fields.diffs);
  const diffs = given.slice(0, DIFFS_MAX).map((diff) => diffOf(fieldsOf(diff)));
  const moreDiffs = given.length - diffs.length + Math.max(0, Math.trunc(numberOf(fields.moreDiffs)));
  const note = clip(fields.note, NOTE_MAX);
  const cwd = clip(fields.cwd, PATH_MAX);
  const sessionHint = textOf(fields.sessionHint);
  return {
    kind,
    title: textOf(fields.title) || titleFor(kind, { tool: textOf(fields.tool), many: diffs.length > 1 }),
    detail: clip(fields.detail, DETAIL_MAX),
    ...(note && { note }),
    ...(cwd && { cwd }),
    ...(diffs.length > 0 && { diffs }),
    ...(moreDiffs > 0 && { moreDiffs }),
    canSession: Boolean(fields.canSession),
    ...(sessionHint && { sessionHint }),
    denyEnds: Boolean(fields.denyEnds),
    reasonReaches: Boolean(fields.reasonReaches),
  };
}

/** A request as the chat saves it. A row that it made passes unchanged. */
export function sanitizeRow(value: unknown): ApprovalRow | null {
  if (!isFields(value)) return null;
  const reason = clip(value.reason, NOTE_MAX);
  return {
    ...card(value),
    ...cursorFields(value),
    requestId: textOf(value.requestId).slice(0, ID_MAX),
    cli: textOf(value.cli).slice(0, 20),
    state: OUTCOMES.find((known) => known === value.state) ?? "waiting",
    ...(reason && { reason }),
  };
}

/** The line under the changes that a card shows; empty when it shows them all. */
export function moreDiffsText({ moreDiffs }: ApprovalCard): string {
  return moreDiffs ? `${moreDiffs} more ${moreDiffs === 1 ? "change" : "changes"} not shown` : "";
}

/** Whether a row keeps these questions whole. Ones that it would cut can't be answered, and must be refused openly. */
export function questionsFit(questions: unknown): boolean {
  const fits = (entries: unknown, most: number) =>
    listOf(entries).length <= most &&
    listOf(entries).every((entry) => textOf(fieldsOf(entry).id).length <= ID_MAX);
  return (
    fits(questions, QUESTIONS_MAX) &&
    listOf(questions).every((question) => fits(fieldsOf(question).options, OPTIONS_MAX))
  );
}

function titleFor(kind: ApprovalCard["kind"], { tool, many }: { tool: string; many: boolean }): string {
  if (kind === "other") return `Use ${tool || "a tool"}`;
  return kind === "edit" && many ? "Edit files" : TITLES[kind];
}

function diffOf(given: Fields): NonNullable<ApprovalCard["diffs"]>[number] {
  const parts = ["old", "new", "text"]
    .filter((part) => given[part] !== undefined && given[part] !== null)
    .map((part) => [part, clip(given[part], DIFF_MAX)]);
  return { path: clip(given.path, PATH_MAX), ...Object.fromEntries(parts) };
}

function cursorFields(row: Fields): Partial<ApprovalRow> {
  const { cursorRequest } = row;
  if (row.cli !== "cursor" || (cursorRequest !== "question" && cursorRequest !== "plan")) return {};
  const first = (entries: unknown, most: number) => listOf(entries).slice(0, most).map(fieldsOf);
  return {
    cursorRequest,
    title: clip(row.title, 200),
    questions: first(cursorRequest === "question" && row.questions, QUESTIONS_MAX).map((question) => ({
      id: clip(question.id, ID_MAX),
      prompt: clip(question.prompt, 2000),
      allowMultiple: question.allowMultiple === true,
      options: first(question.options, OPTIONS_MAX).map((option) => ({
        id: clip(option.id, ID_MAX),
        label: clip(option.label, 500),
      })),
    })),
  };
}

function clip(value: unknown, limit: number): string {
  const text = textOf(value);
  return text.length > limit ? `${text.slice(0, limit)}\n...` : text;
}
