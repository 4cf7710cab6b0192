/** How the agent's actions are approved. */

import type { ChatAddress } from "../../../../../common/contract/records/chat.ts";
import type { ApprovalLevel } from "../../../../../common/contract/records/clis.ts";
import {
  LABELS,
  LAST_APPROVAL_KEY,
  levelObjection,
  nameOf,
} from "../../../../../common/rules/approvals/agent-approvals.ts";
import { cliOf } from "../../../../../common/rules/clis/agent-clis.ts";
import { writeStored } from "../../../../shared/page-store.ts";
import { writeChatSettings } from "../chats/chat-settings.ts";
import { activeChatRecord, activeSpace, type ShownChat } from "../chats/selection.ts";
import { answerWithin } from "../late-answers.ts";
import { flashNote } from "../notes.ts";
import { redraw } from "../redraw.ts";
import { workOf } from "../work/chat-work.ts";
import { streamingFor } from "../work/send-state.ts";
import { currentApprovalLevel, pickedModel } from "./composer-settings.ts";
import { redrawLimitOffers } from "./logins.ts";
import { currentMode } from "./output-mode.ts";

const ANSWER_TIMEOUT_MS = 5000;

export function composerCli(chat: ShownChat): string {
  return cliOf(pickedModel(chat, "agent"));
}

/** Why an agent would not take the chat's next message; empty when it would, and while no agent is known. */
export function objectionToAgent(chat: ShownChat, cli: string): string {
  return !cli || currentMode(chat) === "planner" ? "" : levelObjection(cli, currentApprovalLevel(chat));
}

/**
 * Sets the level of the chat on screen. If it can't be saved, the button must show the old one again, since a
 * message can only make its chat's level stricter.
 */
export async function setApprovalLevel(approvalLevel: ApprovalLevel): Promise<void> {
  writeStored(LAST_APPROVAL_KEY, approvalLevel);
  redraw.composer();
  const chat = activeChatRecord();
  const space = activeSpace();
  if (!chat || !space) return;

  const address = { repoPath: space.path, chatId: chat.id };
  const before = currentApprovalLevel(chat);
  writeChatSettings(chat.id, { approvalLevel });
  redrawLimitOffers();
  const answer = await answerWithin(
    ANSWER_TIMEOUT_MS,
    window.zpAgent.chatSetModels({ ...address, approvalLevel }),
  );
  if (answer?.ok) {
    sayFromWhenOn(chat, `runs on ${LABELS[approvalLevel]}`);
    return;
  }
  flashNote(`Could not change the approval level. ${answer?.error ?? "Try again."}`, "error");
  writeChatSettings(chat.id, { approvalLevel: (await savedLevel(address)) ?? before });
}

/** What the chat's agent works on keeps the level and mode that it began with, so a new choice doesn't show yet. */
export function sayFromWhenOn(chat: NonNullable<ShownChat>, choice: string): void {
  const goesOn = workOf(chat.id).background.length > 0;
  const live = streamingFor(chat.id);
  if (live) live.hasNewChoice = true;
  else if (!goesOn) return;
  const agent = nameOf(composerCli(chat));
  flashNote(
    `From your next message, ${agent} ${choice}.${goesOn ? " Its background work goes on as it began." : ""}`,
  );
}

async function savedLevel(address: ChatAddress): Promise<ApprovalLevel | undefined> {
  const answer = await answerWithin(
    ANSWER_TIMEOUT_MS,
    window.zpAgent.chatOpen({ ...address, exchangeLimit: 1 }),
  );
  return answer?.ok ? answer.chat.approvalLevel : undefined;
}
