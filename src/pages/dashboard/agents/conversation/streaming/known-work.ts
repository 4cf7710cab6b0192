import type { ToolMessage } from "../../../../../common/contract/records/chat-message.ts";
import { shortened } from "../../../../../common/rules/chats/answer-lines.ts";
import { chatBodyOf } from "../../model/chats/selection.ts";
import type { LiveTurn } from "../../model/work/live-turn.ts";
import { waitingApprovals } from "../../turns/approval/approval-answer.ts";
import { agentToolPhrase } from "../../turns/rows/tool-phrases.ts";
import { toolPresentation } from "../../turns/rows/tool-presentation.ts";
import type { KnownWork } from "./working-words.ts";

/** Most steps take no time, and a line that named each would only flicker. */
const STEP_SHOWS_AFTER_MS = 1000;
const STEP_CHARS = 60;

export function knownWork({ chatId, runningTools, text }: LiveTurn, now: number): KnownWork {
  const chat = chatBodyOf(chatId);
  if (waitingApprovals(chat).length > 0) return { waitsForUser: true };
  const newest = [...runningTools].findLast(([, since]) => now - since >= STEP_SHOWS_AFTER_MS);
  const row = newest && chat?.messages.findLast(({ id }) => id === newest[0]);
  if (row?.kind === "tool") return { step: stepWords(row) };
  return text ? { step: "Writing" } : {};
}

function stepWords(row: ToolMessage): string {
  const { kind, preview } = toolPresentation(row);
  return kind === "shell" ? `Running ${shortened(preview, STEP_CHARS)}` : agentToolPhrase(row.name ?? "");
}
