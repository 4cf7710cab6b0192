/**
 * How a turn that broke off in the middle of its work is taken up. To send its message anew would have the agent do the
 * finished steps a second time.
 */
import type { ChatMessage } from "../../contract/records/chat-message.ts";
import { isAgentText } from "./turn-answer.ts";
import { visibleTurnItems } from "./turn-order.ts";
import { isReport, opensTurn, type Turn } from "./turns.ts";

/** What stands below a turn that the end of the app cut off. */
export const CUT_OFF = "Tamsel closed before the agent had finished.";

/** The same in a chat that came with its project's folder: the agent may have gone on elsewhere. */
export const UNFINISHED = "The agent had not finished when this was saved.";

/** What the chat shows of the press that has the agent go on. */
export const GO_ON = "Go on where this stopped";

/** What the agent reads of it. It may be another one, which was only told of the work. */
export const GO_ON_WORDS = `${GO_ON}. The steps that were finished are done: repeat none of them. Where you can't tell whether a step was finished, look before you do it again, or ask me.`;

/** Whether an agent has done anything about the newest request. `messages` may be only the end of a chat. */
export function isWorkBegun(messages: readonly ChatMessage[]): boolean {
  const asked = messages.findLastIndex((row) => opensTurn(row) && !isReport(row) && row.text !== GO_ON);
  // A message that failed at once may have its error for an answer too.
  return visibleTurnItems(messages.slice(asked + 1)).some(isStep);
}

/**
 * The part of a turn that the end of the app cut off, unless a row says so already. No report takes it up: see `isStopped`.
 * A crash leaves no closing row, nor has a part that still runs. An earlier one may have been waiting for its job then.
 */
export function cutOffPart(turn: Turn): Turn | undefined {
  const parts = turn.segments ?? [turn];
  return parts.findLast((part) => {
    const isTold = visibleTurnItems(part.items).at(-1)?.kind === "error";
    return !isTold && (part.meta ? part.meta.byQuit : part === parts.at(-1) && part.user);
  });
}

/** Whether the user or a quit has stopped the agent, and the user has not written since. Until then it starts nothing. */
export function isStopped(messages: readonly ChatMessage[]): boolean {
  const written = messages.findLastIndex((row) => row.role === "user" && !isReport(row));
  return messages.slice(written + 1).some((row) => row.kind === "meta" && row.stopped);
}

function isStep(row: ChatMessage): boolean {
  // A note may be the app's own, such as on a job that runs on.
  const isAnswer = isAgentText(row) && row.phase !== "commentary" && row.text.trim() !== "";
  return isAnswer || row.kind === "agent" || (row.kind === "tool" && !row.refused);
}
