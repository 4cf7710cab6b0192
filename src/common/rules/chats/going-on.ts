/**
 * How a turn that broke off in the middle of its work is taken up. To send its message anew would have the agent do the
 * finished steps a second time.
 */
import type { ChatMessage, ClosingMessage } from "../../contract/records/chat-message.ts";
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

/** Whether the end of the app cut the turn off, and no row says so yet. One that still runs has no closing row either. */
export function isCutOff({ user, items, meta, segments }: Turn): boolean {
  // A report that follows a quit goes on with the job alone.
  if (segments?.[0]?.meta?.byQuit && isCutOff(segments[0])) return true;
  const isTold = visibleTurnItems(items).at(-1)?.kind === "error";
  return !isTold && (meta ? meta.byQuit === true : user !== null);
}

/** The closing rows of what was stopped since the user last wrote: by them, or by the end of the app. */
export function stopsSinceAsked(messages: readonly ChatMessage[]): ClosingMessage[] {
  const asked = messages.findLastIndex((row) => opensTurn(row) && !isReport(row));
  return messages.slice(asked + 1).flatMap((row) => (row.kind === "meta" && row.stopped ? row : []));
}

function isStep(row: ChatMessage): boolean {
  const isAnswer = row.kind === "text" && row.role === "assistant" && row.text.trim() !== "";
  return isAnswer || row.kind === "agent" || (row.kind === "tool" && !row.refused);
}
