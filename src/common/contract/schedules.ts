import type { Answer } from "./answers.ts";
import { bridgeObject, push, request } from "./operations.ts";
import type { ChatAddress, ChatRecord } from "./records/chat.ts";
import type { Repeat, RepeatRule } from "./records/chat-work.ts";
import type { ApprovalLevel } from "./records/clis.ts";

/** Times are milliseconds; `time` is "HH:MM" on the 24-hour clock and `weekday` counts from Sunday, 0. */
export type ScheduleTime =
  | { frequency: "once"; at: number; timezone: string }
  | { frequency: "daily" | "weekdays" | "weekly"; time: string; timezone: string; weekday: number };

/** The settings of the chat a schedule makes for itself. */
export interface ScheduleTemplate {
  coderChoiceId: string;
  effort: string;
  mode: string;
  accountId: string;
  fullPermissions: boolean;
  /** How its actions are approved while nobody watches. */
  approvalLevel: ApprovalLevel;
}

export interface ScheduleRun {
  runId: string;
  dueAt: number;
  at: number;
  /** The last two exist only in older files. */
  status: "running" | "done" | "needs-you" | "stopped" | "failed" | "interrupted" | "missed" | "skipped";
  /** Empty until the schedule's own chat is made. */
  chatId: string;
  /** Started with "Run now". */
  manual: boolean;
  seen: boolean;
  summary?: string;
  error?: string;
  finishedAt?: number;
  /** The run needs the user, and goes on by itself once they have answered its card. Never saved. */
  asksUser?: true;
}

export interface Schedule {
  id: string;
  name: string;
  prompt: string;
  repoPath: string;
  when: ScheduleTime;
  /** A chat of its own, or one that exists already. */
  target: "new-chat" | { chatId: string };
  chatId?: string;
  /** Where its own chat works: in the worktree of the agent that proposed it. Missing for the project's folder. */
  place?: Pick<ChatRecord, "cwd" | "worktreeId" | "branchSlug">;
  missed: "catch-up";
  notify: boolean;
  template: ScheduleTemplate;
  connectorConnectionIds: string[];
  enabled: boolean;
  /** An agent made it, and the user hasn't turned it on yet. */
  awaitingOk?: true;
  /** "user", or "agent:" and a chat id. */
  createdBy: string;
  createdAt: number;
  updatedAt: number;
  /** Null once a schedule for one time has had its run. */
  nextAt: number | null;
  /** Newest first. */
  runs: ScheduleRun[];
  /** A run is due and waits for its chat to finish a turn. */
  waitingSince?: number;
}

export interface ScheduleInput {
  name?: string;
  prompt: string;
  repoPath: string;
  when: ScheduleTime;
  target: Schedule["target"] | string;
  notify?: boolean;
  template: Partial<ScheduleTemplate>;
  connectorConnectionIds?: string[];
}

/** How long a discarded schedule can be had back. */
export const UNDO_MS = 8000;

export type SchedulerCall =
  | { op: "list" }
  | { op: "create"; input: ScheduleInput }
  | { op: "update"; id: string; input: ScheduleInput }
  | { op: "pause" | "resume" | "remove" | "run" | "skip"; id: string }
  /** `discard` turns it off and deletes it when the time to undo is over. Until then, `keep` undoes that. */
  | { op: "discard" | "keep"; id: string }
  /** Without a run id, every run of the schedule. */
  | { op: "seen"; id: string; runId?: string }
  | { op: "options"; id: string; notify: boolean };

export const zpScheduler = bridgeObject("zpScheduler", ["dashboard"], {
  /** `attention`: how many schedules and runs wait for the user. */
  call: request<[call: SchedulerCall], Answer<{ schedules: Schedule[]; attention: number }>>(),
  onChanged: push<{ attention: number }>(),
});

export const repeatOperations = {
  chatRepeat: request<
    [payload: ChatAddress & RepeatCommand],
    Answer<{ repeats: Repeat[]; accounts: { id: string; label: string; status: string }[] }>
  >(),
};

export type RepeatCommand =
  | { action: "list" }
  | ({ action: "save"; messageId: string; expectedConnectorConnectionIds: string[] } & RepeatRule)
  | { action: "run" | "pause" | "resume" | "remove"; id: string };
