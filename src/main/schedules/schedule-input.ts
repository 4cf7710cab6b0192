/** Checks what a person or an agent wants scheduled. What is wrong with it is thrown as a sentence for them. */

import { isAbsolute } from "node:path";
import type { ChatAddress } from "../../common/contract/records/chat.ts";
import type { Schedule, ScheduleTemplate, ScheduleTime } from "../../common/contract/schedules.ts";
import { normalizeLevel } from "../../common/rules/approvals/agent-approvals.ts";
import { capitalised } from "../../common/rules/capitalised.ts";
import { computerWord } from "../../common/rules/computer-word.ts";
import { type Fields, fieldsOf, isFields, listOf, textOf } from "../../common/rules/loose-json.ts";
import { oneLine } from "../../common/rules/one-line.ts";
import { PlainError } from "../../common/rules/plain-error.ts";
import {
  FREQUENCIES,
  instantAt,
  isTime,
  isWeekday,
  isZone,
  nextRun,
} from "../../common/rules/schedules/rule-times.ts";

const MINUTE_MS = 60_000;
const DAY_MS = 24 * 60 * MINUTE_MS;
const GRACE_MS = MINUTE_MS;
const MAX_AHEAD_MS = 366 * DAY_MS;
const MAX_PROMPT_CHARS = 8000;
const MAX_NAME_CHARS = 80;
const MAX_ACCOUNTS = 128;
const MAX_ID_CHARS = 200;

const UNKNOWN_ZONE = "Choose a valid time zone, such as Asia/Kolkata.";

type ScheduleFields = Pick<
  Schedule,
  | "name"
  | "prompt"
  | "repoPath"
  | "when"
  | "target"
  | "missed"
  | "notify"
  | "template"
  | "connectorConnectionIds"
>;

interface InputSurroundings {
  os: string;
  now: number;
  projectExists(repoPath: string): boolean;
  chatExists(address: ChatAddress): boolean;
}

/** The first problem is the one that is named. */
export function checkedInput(input: Fields, surroundings: InputSurroundings): ScheduleFields {
  const { os, now, projectExists, chatExists } = surroundings;
  const prompt = textOf(input.prompt).trim().slice(0, MAX_PROMPT_CHARS);
  if (!prompt) throw new PlainError("Say what the agent should do.");
  const repoPath = textOf(input.repoPath);
  const here = `on this ${computerWord(os)}`;
  if (!isAbsolute(repoPath)) throw new PlainError(`Choose a project folder that is still ${here}.`);
  if (!projectExists(repoPath))
    throw new PlainError(`The project folder ${repoPath} is no longer ${here}. Choose another project.`);
  const when = whenOf(fieldsOf(input.when), now);
  const target = targetOf(input.target);
  if (target !== "new-chat" && !chatExists({ repoPath, ...target }))
    throw new PlainError("The chat to continue is no longer in this project.");
  return {
    name: clean(input.name, MAX_NAME_CHARS) || nameFrom(prompt),
    prompt,
    repoPath,
    when,
    target,
    missed: "catch-up",
    notify: input.notify !== false,
    template: templateOf(fieldsOf(input.template)),
    connectorConnectionIds: accountIdsOf(input.connectorConnectionIds),
  };
}

/** White space of any kind becomes one space. */
export function clean(text: unknown, maxChars: number): string {
  return oneLine(textOf(text)).slice(0, maxChars);
}

function whenOf(input: Fields, now: number): ScheduleTime {
  const frequency = textOf(input.frequency);
  if (frequency !== "once" && !FREQUENCIES.includes(frequency))
    throw new PlainError("Choose when it runs: once, every day, weekdays or weekly.");
  const timezone = textOf(input.timezone) || Intl.DateTimeFormat().resolvedOptions().timeZone;
  if (!isZone(timezone)) throw new PlainError(UNKNOWN_ZONE);
  if (frequency === "once") return { frequency, at: onceAt(input.at, now), timezone };

  const { time } = input;
  const weekday = frequency === "weekly" ? input.weekday : 0;
  if (!isTime(time)) throw new PlainError("Choose a valid time, such as 09:00.");
  if (!isWeekday(weekday)) throw new PlainError("Choose a day of the week.");
  return { frequency: frequency as "daily", time, timezone, weekday };
}

function onceAt(wanted: unknown, now: number): number {
  const at = typeof wanted === "number" ? wanted : Number.NaN;
  if (!Number.isFinite(at)) throw new PlainError("Choose the date and time for this run.");
  if (at < now - GRACE_MS) throw new PlainError("That time has already passed. Choose a later time.");
  if (at > now + MAX_AHEAD_MS) throw new PlainError("Choose a time within the next year.");
  return Math.max(at, now);
}

/** The next time after `after`. Null when a schedule for one time is over. */
export function nextAtOf(when: ScheduleTime, after: number): number | null {
  if (when.frequency !== "once") return nextRun(when, after);
  return when.at > after ? when.at : null;
}

/** "remind me to water the plants, thanks" is named "Remind me to water the plants". */
export function nameFrom(prompt: string): string {
  const words = clean(prompt, 400)
    .split(/[.,;:!?]/)[0]!
    .trim();
  const name = words.split(" ").slice(0, 7).join(" ").slice(0, MAX_NAME_CHARS);
  return capitalised(name) || "Scheduled task";
}

const UNITS: Record<string, number> = { m: MINUTE_MS, h: 60 * MINUTE_MS, d: DAY_MS };
const RELATIVE = /^(?:in\s+)?(\d{1,4})\s*(m|min|mins|minutes?|h|hrs?|hours?|d|days?)$/;
const WALL = /^(\d{4})-(\d\d)-(\d\d)[ T](\d{1,2}):(\d\d)(?::\d\d)?$/;
/** As the command `date` writes it: "Thu Oct  8 16:30:00 CEST 2026". */
const PRINTED = /^[a-z]{3},? .*\d:\d\d:\d\d/i;
/** The letters of a time zone. They mean this computer's own, unless they are UTC or GMT. */
const ZONE_LETTERS = /\b(?!UTC|GMT|AM|PM)[A-Z]{3,5}\b/;

/** The moment that words such as "in 90m" or "2026-10-08 16:30" name. Null for one that makes no sense or never comes. */
export function atFrom(words: string, timezone: string, now: number): number | null {
  const text = words.trim();
  if (timezone && !isZone(timezone)) throw new PlainError(UNKNOWN_ZONE);
  const relative = RELATIVE.exec(text.toLowerCase());
  if (relative) return now + Number(relative[1]) * UNITS[relative[2]![0]!]!;
  if (PRINTED.test(text)) return Date.parse(text.replace(ZONE_LETTERS, "")) || null;
  if (!isDate(text.slice(0, 10))) return null;
  if (/(?:z|[+-]\d\d:?\d\d)$/i.test(text) && text.includes(":")) return Date.parse(text) || null;
  const [, ...digits] = WALL.exec(text) ?? [];
  if (digits.length === 0) return null;
  const [year, month, day, hour, minute] = digits.map(Number) as [number, number, number, number, number];
  if (hour > 23 || minute > 59) return null;
  const wall = Date.UTC(year, month - 1, day, hour, minute);
  return instantAt(wall, timezone || Intl.DateTimeFormat().resolvedOptions().timeZone) ?? null;
}

/** Whether the date exists. One that doesn't, such as 2026-02-30, reads back as another. */
function isDate(date: string): boolean {
  const at = Date.parse(`${date}T00:00Z`);
  return !Number.isNaN(at) && new Date(at).toISOString().startsWith(date);
}

function targetOf(input: unknown): Schedule["target"] {
  const named = isFields(input) ? textOf(input.chatId) : textOf(input).replace(/^chat:/, "");
  const chatId = clean(named, MAX_ID_CHARS);
  return !chatId || chatId === "new-chat" ? "new-chat" : { chatId };
}

function templateOf(input: Fields): ScheduleTemplate {
  const coderChoiceId = clean(input.coderChoiceId, MAX_ID_CHARS);
  if (!coderChoiceId) throw new PlainError("Choose which agent runs this.");
  return {
    coderChoiceId,
    effort: clean(input.effort, 40),
    mode: clean(input.mode, 40),
    accountId: clean(input.accountId, MAX_ID_CHARS),
    fullPermissions: input.fullPermissions !== false,
    approvalLevel: normalizeLevel(input.approvalLevel),
  };
}

function accountIdsOf(input: unknown): string[] {
  const ids = listOf(input ?? []);
  const isId = (id: unknown): id is string =>
    typeof id === "string" && id !== "" && id.length <= MAX_ID_CHARS;
  if ((input && !Array.isArray(input)) || ids.length > MAX_ACCOUNTS || !ids.every(isId))
    throw new PlainError("Choose the connected apps again.");
  return [...new Set(ids)];
}
