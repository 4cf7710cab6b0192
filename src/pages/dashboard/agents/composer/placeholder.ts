/** The grey words in the empty box say what a message sent now will do. */

import { opensTurn } from "../../../../common/rules/chats/turns.ts";
import { switches } from "../../../shared/switches.ts";
import { messageBox } from "../model/chats/message-box.ts";
import { chatBodyOf, chatRecordOf } from "../model/chats/selection.ts";
import type { Pane } from "../model/panes.ts";
import { canJoinLive } from "../model/sending/join-turn.ts";
import { workOf } from "../model/work/chat-work.ts";
import { isAnswering, isJobWaiting, streamingFor } from "../model/work/send-state.ts";
import { waitingApprovals } from "../turns/approval/approval-answer.ts";
import { composerSuggestion, withTabHint } from "./suggestions.ts";

export function syncComposerPlaceholder(pane: Pane): void {
  const chatId = pane.chatId ?? "";
  const text = isAnswering(chatId) ? whileAnswering(chatId) : whileIdle(chatId);
  const box = messageBox(pane);
  if (box.placeholder !== text) box.placeholder = text;
}

function whileAnswering(chatId: string): string {
  const chat = chatRecordOf(chatId);
  if (waitingApprovals(chatBodyOf(chatId)).length)
    return streamingFor(chatId)?.hasNewChoice
      ? "Answer above, or type your next message"
      : "Answer above, or type here to deny with your words";
  if (isJobWaiting(chatId)) return "A job is running. Send a message any time";
  if (hasLivePlan(chatId)) return "Add a note or correct the agent";
  if (chat && canJoinLive(chat)) return "Add to what the agent is doing";
  return switches.agentSendNow ? "Steer the agent" : "Ask a question, or queue a message";
}

function whileIdle(chatId: string): string {
  const jobs = workOf(chatId).processes?.jobs ?? [];
  if (jobs.some((job) => !job.ready)) return "A job is running. Tamsel will report when it ends";
  if (jobs.length) return "A server is up. Send a message, or press stop to end it";
  if (workOf(chatId).background.length > 0)
    return "The agent will continue on its own. Send a message any time";
  const suggestion = composerSuggestion(chatId);
  return suggestion ? withTabHint(suggestion) : "Ask to make changes, or type / for skills";
}

function hasLivePlan(chatId: string): boolean {
  const last = chatBodyOf(chatId)?.messages.findLast(
    (row) => row.kind === "plan" || row.kind === "meta" || opensTurn(row),
  );
  return last?.kind === "plan" && last.plan?.state === "live";
}
