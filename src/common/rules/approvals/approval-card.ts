/** The one shape that every CLI's request to act is shown and saved in. */
import type { ApprovalCard, ApprovalRow } from "../../contract/records/chat-message.ts";
import { type Fields, fieldsOf, isFields, jsonOf, listOf, textOf } from "../loose-json.ts";

/** The user gives the first three. `cancel` is the engine's answer to a request that Stop found open. */
export type Decision = "allow" | "session" | "deny" | "cancel";

/** What an adapter gathered from a request, unchecked. `tool` only serves the title. */
export type CardFields = { readonly [Field in keyof ApprovalCard | "tool"]?: unknown };

const NOTE_MAX = 600;
/** While a request waits, the user sees all that a yes would run. One that is longer than this can only be denied. */
const WHOLE_MAX = 2_000_000;
const WHOLE = { detail: Infinity, path: Infinity, diff: Infinity, diffs: Infinity };
/** How much of a request the chat keeps once it is answered. */
const KEPT = { detail: 4000, path: 1000, diff: 12_000, diffs: 8 };
/** A longer change is reduced to the lines that differ: some CLIs give the whole file, before and after. */
const LONG_DIFF = 12_000;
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
const OUTCOMES = ["allow", "session", "deny", "cancel", "stopped", "changed", "ended"] as const;

/** Texts are cut here, and half a secret is no longer recognised: mask a request before it becomes a card. */
export function card(fields: CardFields, { isAnswered = false } = {}): ApprovalCard {
  const kind = KINDS.find((known) => known === fields.kind) ?? "other";
  const given = listOf(fields.diffs).map((diff) => changeIn(fieldsOf(diff)));
  const isCut = fields.isCut === true || jsonOf([fields.detail, fields.cwd, given]).length > WHOLE_MAX;
  const most = isAnswered || isCut ? KEPT : WHOLE;
  const diffs = given.slice(0, most.diffs).map((diff) => diffOf(diff, most));
  const note = clip(fields.note, NOTE_MAX);
  const said = clip(fields.said, NOTE_MAX);
  const cwd = clip(fields.cwd, most.path);
  const sessionHint = textOf(fields.sessionHint);
  const sessionRule = textOf(fields.sessionRule);
  return {
    kind,
    title: textOf(fields.title) || titleFor(kind, { tool: textOf(fields.tool), many: diffs.length > 1 }),
    detail: clip(fields.detail, most.detail),
    ...(note && { note }),
    ...(said && { said }),
    ...(cwd && { cwd }),
    ...(diffs.length > 0 && { diffs }),
    ...(isCut && { isCut }),
    canSession: Boolean(fields.canSession),
    ...(sessionHint && { sessionHint }),
    ...(sessionRule && { sessionRule }),
    denyEnds: Boolean(fields.denyEnds),
    reasonReaches: Boolean(fields.reasonReaches),
  };
}

/** A request as the chat saves it. A row that it made passes unchanged. */
export function sanitizeRow(value: unknown): ApprovalRow | null {
  if (!isFields(value)) return null;
  const reason = clip(value.reason, NOTE_MAX);
  const state = OUTCOMES.find((known) => known === value.state) ?? "waiting";
  return {
    ...card(value, { isAnswered: state !== "waiting" }),
    ...cursorFields(value),
    requestId: textOf(value.requestId).slice(0, ID_MAX),
    cli: textOf(value.cli).slice(0, 20),
    state,
    ...(reason && { reason }),
  };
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

/** A long change without the equal lines at its beginning and its end. */
function changeIn(given: Fields): Fields {
  const [old, fresh] = [textOf(given.old), textOf(given.new)];
  if (!old || !fresh || old.length + fresh.length <= LONG_DIFF) return given;
  const [before, after] = [old.split("\n"), fresh.split("\n")];
  let start = 0;
  while (start < before.length && start < after.length && before[start] === after[start]) start++;
  let end = 0;
  const shorter = Math.min(before.length, after.length) - start;
  while (end < shorter && before.at(-1 - end) === after.at(-1 - end)) end++;
  const changed = (lines: string[]) => lines.slice(start, lines.length - end).join("\n");
  return { ...given, old: changed(before), new: changed(after) };
}

function diffOf(given: Fields, most: typeof WHOLE): NonNullable<ApprovalCard["diffs"]>[number] {
  const parts = ["old", "new", "text"]
    .filter((part) => given[part] !== undefined && given[part] !== null)
    .map((part) => [part, clip(given[part], most.diff)]);
  return { path: clip(given.path, most.path), ...Object.fromEntries(parts) };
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
