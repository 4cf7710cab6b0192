/**
 * How an agent schedules work for later. It may do so only while it answers the user, sees only its own project's
 * schedules, and changes only those made in its own chat. What it makes waits for the user's OK.
 */

import type { ChatAddress } from "../../common/contract/records/chat.ts";
import type { ApprovalLevel } from "../../common/contract/records/clis.ts";
import type { Schedule, ScheduleTime } from "../../common/contract/schedules.ts";
import { stricterLevel } from "../../common/rules/approvals/agent-approvals.ts";
import { type Fields, fieldsOf, textOf } from "../../common/rules/loose-json.ts";
import { PlainError, sentenceOf } from "../../common/rules/plain-error.ts";
import { DAY_NAMES } from "../../common/rules/schedules/day-names.ts";
import type { Chats } from "../chats/index.ts";
import type { AgentCommand } from "../tools/index.ts";
import type { Turn } from "../turns/index.ts";
import type { ConnectorAccounts } from "./accounts.ts";
import { atFrom } from "./schedule-input.ts";
import type { AgentSchedules } from "./schedules.ts";

const MIN_ID_CHARS = 6;

interface DescribedSchedule {
  id: string;
  name: string;
  when: string;
  nextRun: string;
  output: string;
  connectors: string;
}

interface BridgeParts {
  schedules: AgentSchedules;
  chats: Chats;
  connectors: ConnectorAccounts;
  now(): number;
}

interface RunningTurn {
  isUsers: boolean;
  /** The schedules it has made, in order. */
  made: string[];
  /** What the turn's agent may do now, which can be less than its chat allows. */
  level: ApprovalLevel;
}

export function createScheduleBridge({ schedules, chats, connectors, now }: BridgeParts) {
  const turns = new Map<string, RunningTurn>();

  function beginTurn({ address, onDispose, settings }: Turn, { isUsers }: { isUsers: boolean }): RunningTurn {
    const turn: RunningTurn = { isUsers, made: [], level: settings.approval };
    turns.set(address.chatId, turn);
    onDispose(() => turns.get(address.chatId) === turn && turns.delete(address.chatId));
    return turn;
  }

  /** Runs an agent's request. `caller` is the chat whose key came with it. */
  async function dispatch({ action, args: sent }: Fields, caller: ChatAddress): Promise<object> {
    const { repoPath, chatId } = caller;
    const turn = turns.get(chatId);
    if (!turn) throw new PlainError("Schedules can be changed only while answering the user.");
    if (!turn.isUsers)
      throw new PlainError("A scheduled run or a job report cannot change schedules. Tell the user instead.");
    const args = fieldsOf(sent);
    const here = schedules.list().filter((row) => row.repoPath === repoPath);
    if (action === "list") return { schedules: here.map(describe) };
    if (action === "add") {
      const made = await add(caller, args);
      turn.made.push(made.id);
      return { schedule: describe(made) };
    }
    if (action !== "pause" && action !== "resume" && action !== "remove")
      throw new PlainError("Unknown command. Use add, list, pause, resume or remove.");
    const id = textOf(args.id);
    const found = here.find((row) => row.id === id || (id.length >= MIN_ID_CHARS && row.id.startsWith(id)));
    if (!found) throw new PlainError("No schedule with that id in this project. Run tamsel-schedule list.");
    schedules.action(found.id, action, { agent: chatId });
    return { done: action, id: found.id };
  }

  async function add(caller: ChatAddress, args: Fields): Promise<Schedule> {
    const { repoPath, chatId } = caller;
    const when = whenFromArgs(args, now());
    const selected = await connectors.selectedForChat(caller).catch(() => []);
    const turn = turns.get(chatId);
    if (!turn?.isUsers) throw new PlainError("Schedules can be changed only while answering the user.");
    const chat = chats.readChat(caller);
    const { coderChoiceId, effort, mode, accountId, fullPermissions, approvalLevel } = fieldsOf(chat);
    const template = {
      ...({ coderChoiceId, effort, mode, accountId, fullPermissions } as Partial<Schedule["template"]>),
      approvalLevel: stricterLevel(approvalLevel, turn.level),
    };
    return schedules.create(
      {
        name: textOf(args.name),
        prompt: textOf(args.prompt),
        repoPath,
        when,
        template,
        target: args.thisChat === true ? { chatId } : "new-chat",
        connectorConnectionIds: selected.flatMap(({ id, status }) => (status === "connected" ? id : [])),
      },
      `agent:${chatId}`,
      chat?.worktreeId
        ? { cwd: chat.cwd, worktreeId: chat.worktreeId, branchSlug: chat.branchSlug }
        : undefined,
    );
  }

  const command: AgentCommand = {
    name: "tamsel-schedule",
    told: "`tamsel-schedule` does something later or on a schedule. Never promise to come back later without one.",
    wrapperComment: [
      "Written by Tamsel. Lets an agent schedule work for a later time; Tamsel",
      "runs it then and tells the user.",
    ],
    socket: {
      name: "agent-schedule.sock",
      label: "schedules",
      prefix: "TAMSEL_SCHEDULE",
      maxRequestChars: 32_768,
      maxAnswerMs: 30_000,
      maxConnections: 16,
      answer: (request, caller) =>
        dispatch(request, caller).then(
          (result) => ({ ...result, ok: true }),
          (error) => ({ ok: false, error: sentenceOf(error, "The schedule could not be saved.") }),
        ),
    },
  };
  return { command, beginTurn };
}

function whenFromArgs(args: Fields, now: number): ScheduleTime {
  const timezone = textOf(args.timezone);
  if (args.at || args.in) {
    const at = atFrom(args.in ? `in ${textOf(args.in)}` : textOf(args.at), timezone, now);
    if (at === null)
      throw new PlainError('Give --at as "YYYY-MM-DD HH:MM" (local time) or --in as 90m, 2h or 1d.');
    return { frequency: "once", at, timezone };
  }
  const frequency = textOf(args.every);
  if (frequency !== "daily" && frequency !== "weekdays" && frequency !== "weekly")
    throw new PlainError("Give --at, --in, or --every daily|weekdays|weekly with --time HH:MM.");
  return { frequency, time: textOf(args.time), weekday: weekdayOf(textOf(args.weekday)), timezone };
}

/** The day's number: "mon", "Monday" and "1" are the same day. -1 for a word that is none. */
function weekdayOf(word: string): number {
  if (/^\d$/.test(word)) return Number(word);
  const start = word.slice(0, 3).toLowerCase();
  return start.length < 3 ? -1 : DAY_NAMES.findIndex((day) => day.toLowerCase().startsWith(start));
}

function describe(row: Schedule): DescribedSchedule {
  const { id, name, when, nextAt, enabled, awaitingOk, target, connectorConnectionIds: apps } = row;
  const moment = (at: number | null) =>
    at === null
      ? "none"
      : new Date(at).toLocaleString("en-GB", {
          timeZone: when.timezone,
          weekday: "short",
          day: "numeric",
          month: "short",
          year: "numeric",
          hour: "2-digit",
          minute: "2-digit",
          hourCycle: "h23",
        });
  const rule = {
    once: () => `once, ${moment(when.frequency === "once" ? when.at : null)}`,
    daily: (time: string) => `every day at ${time}`,
    weekdays: (time: string) => `weekdays at ${time}`,
    weekly: (time: string, day: number) => `${DAY_NAMES[day]}s at ${time}`,
  }[when.frequency];
  const said = when.frequency === "once" ? rule("", 0) : rule(when.time, when.weekday);
  const whileOff = awaitingOk ? `${moment(nextAt)}, once the user turns it on` : "paused";
  return {
    id,
    name,
    when: `${said} (${when.timezone})`,
    nextRun: enabled ? moment(nextAt) : whileOff,
    output: target === "new-chat" ? "one chat for this schedule, reused for every run" : "this chat",
    connectors:
      apps.length > 0
        ? `${apps.length} connected app${apps.length === 1 ? "" : "s"} from this chat`
        : "no connected apps",
  };
}
