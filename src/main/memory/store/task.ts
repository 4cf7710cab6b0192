/** A task: a piece of work that an agent got done, as the task log keeps and shows it. */
import { fieldsOf, textOf } from "../../../common/rules/loose-json.ts";
import { paragraphs } from "../../../common/rules/paragraphs.ts";
import { cut, lines, shortLine, uniqueList } from "./texts.ts";

const STATUSES = ["done", "partial", "abandoned"] as const;
const MAX_DETAILS = 8000;
export const MAX_TASK_FILES = 60;

export interface Task {
  /** The id of the earlier task that this one continues, or empty. */
  id: string;
  status: (typeof STATUSES)[number];
  title: string;
  summary: string;
  details: string;
  files: string[];
}

/** Where a task was done, and by whom. The app knows this by itself, and never takes it from the model. */
export interface TaskSource {
  /** The chat's or the terminal's id. */
  sessionId: string;
  agentName: string;
  cli: string;
  model: string;
  branch: string;
}

export interface TaskRecord extends Task, TaskSource {
  createdAt: number;
  updatedAt: number;
}

/** Null for one that is not worth a row. */
export function normalizeTask(raw: unknown): Task | null {
  const fields = fieldsOf(raw);
  const title = shortLine(fields.title, 160);
  const summary = shortLine(fields.summary, 400);
  const details = cut(textOf(fields.details).replaceAll("\r\n", "\n").trim(), MAX_DETAILS);
  if (title.length < 4 || !(summary || details)) return null;
  const status = STATUSES.find((word) => word === textOf(fields.status).trim().toLowerCase()) ?? "done";
  return {
    id: textOf(fields.id).trim(),
    status,
    title,
    summary,
    details,
    files: uniqueList(fields.files, MAX_TASK_FILES),
  };
}

/** A pass reads only what happened since the last one, so its text continues the record. */
export function mergeDetails(previous: string, next: string, now: number): string {
  if (!previous || previous.includes(next)) return previous || next;
  return cut(`${previous}\n\nUpdate ${localDate(now)}:\n${next}`, MAX_DETAILS);
}

/** A task as one line of about `maxChars`. Its id is never cut off. */
export function formatTaskLine(
  { id, status, title, summary, updatedAt }: TaskRecord,
  maxChars: number,
): string {
  const [lead, tail] = [`${localDate(updatedAt)} [${status}] `, ` (${id})`];
  const room = Math.max(40, maxChars - lead.length - tail.length);
  return lead + shortLine(summary ? `${title}: ${summary}` : title, room) + tail;
}

export function formatTaskFull(task: TaskRecord): string {
  const [created, updated] = [localTime(task.createdAt), localTime(task.updatedAt)];
  const agent = [task.agentName, task.model].filter(Boolean).join(", ");
  return paragraphs(
    lines(
      `${task.title} (${task.id})`,
      `Status: ${task.status}`,
      `Recorded: ${created}${updated === created ? "" : `, last updated ${updated}`}`,
      agent && `Agent: ${agent}`,
      task.branch && `Branch: ${task.branch}`,
      task.sessionId && `Chat or session: ${task.sessionId}`,
    ),
    task.summary && `Summary: ${task.summary}`,
    task.details && `Details:\n${task.details}`,
    task.files.length > 0 && lines("Files:", ...task.files.map((file) => `  ${file}`)),
  );
}

/** "2026-03-07 14:05", as the user remembers it. */
function localTime(ms: number): string {
  const shifted = new Date(ms - new Date(ms).getTimezoneOffset() * 60_000);
  return (shifted.toJSON() ?? "").slice(0, 16).replace("T", " ");
}

function localDate(ms: number): string {
  return localTime(ms).slice(0, 10);
}
