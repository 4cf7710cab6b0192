/** How a schedule's run becomes a turn of a chat, and how the user hears of its end. */
import { basename } from "node:path";
import type { AgentNudge } from "../../common/contract/records/backend.ts";
import type { ChatAddress, TurnOutcome } from "../../common/contract/records/chat.ts";
import type { Repeat } from "../../common/contract/records/chat-work.ts";
import type { Schedule, ScheduleRun } from "../../common/contract/schedules.ts";
import { sanitizeAgentTaskPreview } from "../../common/rules/chats/answer-lines.ts";
import type { Chats } from "../chats/index.ts";
import type { Turns } from "../turns/index.ts";
import type { ConnectorAccounts } from "./accounts.ts";
import type { RunChecks } from "./run-checks.ts";
import { clean } from "./schedule-input.ts";
import type { RunOutcome, ScheduleHooks, ScheduleRow } from "./schedules.ts";

const MAX_LINE_CHARS = 300;
const UNFINISHED = "The run did not finish. Open its chat to see why.";

interface RunParts {
  chats: Chats;
  turns: Turns;
  connectors: ConnectorAccounts;
  checks: RunChecks;
}

export function scheduleRuns({
  chats,
  turns,
  connectors,
  checks,
}: RunParts): Pick<ScheduleHooks, "createChat" | "send"> {
  /** Selects a run's accounts. The chat is saved first, since connectors know a chat by its file. */
  async function selectAccounts(address: ChatAddress, row: ScheduleRow): Promise<void> {
    await chats.flushChat(address);
    const ids = row.connectorConnectionIds;
    await connectors.selectForChat(address, ids).catch((error) => {
      // A run that needs no account goes ahead, also if the connectors fail.
      if (ids.length > 0) throw error;
    });
  }

  /**
   * The login that the schedule names, or the one that took its place in this chat when it ran out. That one stays,
   * as in every chat: nothing tells when the first is free again, and each try would cost a run.
   */
  function loginOf({ template, repoPath }: ScheduleRow, chatId = ""): string {
    const { accountId } = template;
    return (accountId && chatId && chats.readChat({ repoPath, chatId })?.accountId) || accountId;
  }

  return {
    async createChat(row) {
      const { id: scheduleId, name, repoPath } = row;
      const settings = {
        ...row.template,
        accountId: loginOf(row, row.chatId),
        title: name,
        agentName: name,
        scheduleId,
        cwd: repoPath,
        ...row.place,
      };
      const chat = chats.createChat(repoPath, settings as Parameters<typeof chats.createChat>[1]);
      if (row.connectorConnectionIds.length > 0) await selectAccounts({ repoPath, chatId: chat.id }, row);
      chats.sendChatEvent(chat.id, { kind: "schedule-chat", repoPath, scheduleId });
      return chat.id;
    },

    async send(row, chatId, check): Promise<RunOutcome> {
      const { id: scheduleId, name: scheduleName, repoPath, target, prompt, template } = row;
      const address = { repoPath, chatId };
      // A chat that is used again follows the schedule's present choice of apps.
      if (target === "new-chat") await selectAccounts(address, row);
      check();
      const { fullPermissions: _, ...chosen } = template;
      const settings = { ...chosen, accountId: loginOf(row, chatId) };
      const request = checks.guard(
        {
          ...address,
          text: prompt,
          origin: "schedule",
          ...(target === "new-chat" && { settings: settings as object }),
          scheduleId,
          scheduleName,
          connectorConnectionIds: [...row.connectorConnectionIds],
        },
        check,
      );
      return endingOf(await turns.runErrand(request, "schedule"));
    },
  };
}

function endingOf(outcome: TurnOutcome): RunOutcome {
  if (outcome.refused && outcome.busy) return { status: "busy" };
  if (outcome.refused && outcome.moved) return { status: "needs-you", summary: outcome.error, moved: true };
  if (outcome.ok) {
    const summary = clean(outcome.question || outcome.summary, MAX_LINE_CHARS);
    return { status: outcome.needsUser ? "needs-you" : "done", summary };
  }
  const error = clean(outcome.error, MAX_LINE_CHARS) || UNFINISHED;
  return { status: outcome.stopped ? "stopped" : "failed", error };
}

const ENDINGS: Partial<Record<ScheduleRun["status"], string>> = {
  done: "finished",
  "needs-you": "needs you",
  failed: "failed",
};

/** The notice of a run's end. Null when the user wants none, or stopped the run. */
export function noticeOf(schedule: Schedule, run: ScheduleRun): AgentNudge | null {
  const { id, name, notify, repoPath } = schedule;
  const ending = ENDINGS[run.status];
  if (!notify || !ending) return null;
  return {
    type: "agent_nudge",
    source: "tamsel",
    title: `${name} ${ending}`,
    outcome: run.status as AgentNudge["outcome"],
    app_name: sanitizeAgentTaskPreview(run.summary || run.error || "") || name,
    reason: run.status === "done" ? "finished" : "question",
    window_title: basename(repoPath),
    bundle_id: "",
    target_id: run.chatId ? `tamsel:chat:${run.chatId}` : `tamsel:schedule:${id}`,
    reminder: false,
  };
}

const HOW_OFTEN: Record<Repeat["frequency"], string> = {
  daily: "Daily",
  weekdays: "Weekday",
  weekly: "Weekly",
};

/** The notice of a repeat that has turned itself off. Nothing else would say so. */
export function pausedNotice({ frequency, repoPath, chatId }: Repeat, why: string): AgentNudge {
  return {
    type: "agent_nudge",
    source: "tamsel",
    title: `${HOW_OFTEN[frequency]} message paused`,
    outcome: "failed",
    app_name: sanitizeAgentTaskPreview(why),
    reason: "question",
    window_title: basename(repoPath),
    bundle_id: "",
    target_id: `tamsel:chat:${chatId}`,
    reminder: false,
  };
}
