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

/** What the chat shows when the user has pressed the button that lets the agent go on. */
export const GO_ON = "Go on where this stopped";

/** What the agent reads in its place. It may be another agent, which only knows the work from being told. */
export const GO_ON_WORDS = `${GO_ON}. The steps that were finished are done: repeat none of them. Where you can't tell whether a step was finished, look before you do it again, or ask me.`;

/** Whether an agent has done anything about the newest request. `messages` may be only the end of a chat. */
export function isWorkBegun(messages: readonly ChatMessage[]): boolean {
  const asked = messages.findLastIndex((row) => opensTurn(row) && !isReport(row) && row.text !== GO_ON);
  // When a message fails at once, its error may also be saved as an answer. `visibleTurnItems` leaves that
  // out.
  return visibleTurnItems(messages.slice(asked + 1)).some(isStep);
}

/**
 * The part of a turn that the end of the app cut off, unless an error at its end says so already. A quit
 * marks the closing row, and a crash leaves none. Without one, only the turn's last part was cut off: an
 * earlier part may have been waiting for its job. A part that still runs has no closing row either. No report
 * goes on with the work: see `isStopped`.
 */
export function cutOffPart(turn: Turn): Turn | undefined {
  const parts = turn.segments ?? [turn];
  return parts.findLast((part) => {
    const isTold = visibleTurnItems(part.items).at(-1)?.kind === "error";
    return !isTold && (part.meta ? part.meta.byQuit : part === parts.at(-1) && part.user);
  });
}

/**
 * Whether the user or a quit has stopped the agent, and the user has not written since. Until they do, the
 * agent starts nothing by itself.
 */
export function isStopped(messages: readonly ChatMessage[]): boolean {
  const written = messages.findLastIndex((row) => row.role === "user" && !isReport(row));
  return messages.slice(written + 1).some((row) => row.kind === "meta" && row.stopped);
}

function isStep(row: ChatMessage): boolean {
  // A note may be the app's own, such as on a job that runs on.
  const isAnswer = isAgentText(row) && row.phase !== "commentary" && row.text.trim() !== "";
  return isAnswer || row.kind === "agent" || (row.kind === "tool" && !row.refused);
}
