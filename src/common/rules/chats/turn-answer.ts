import type { AnswerMessage, ChatMessage } from "../../contract/records/chat-message.ts";
import { mayHoldLeakedBlock, type ResponsePart, responseParts } from "./response-parts.ts";
import { turnInOrder, visibleTurnItems } from "./turn-order.ts";

/** What folds into Activity once a turn is finished, beside the notes written on the way. */
export const WORK_KINDS: ReadonlySet<ChatMessage["kind"]> = new Set(["tool", "thinking", "agent", "plan"]);

/** Each list is in the turn's order. */
export interface TurnAnswer {
  answer: AnswerMessage[];
  work: ChatMessage[];
  /** What stays in view: the answer, with the errors and cards where they came. */
  shown: ChatMessage[];
}

export function isAgentText(message: ChatMessage): message is AnswerMessage {
  return message.kind === "text" && message.role !== "user";
}

/** Tells what the user came for from the work that led to it. `parts` are in order already. */
export function turnAnswer(parts: readonly ChatMessage[]): TurnAnswer {
  const split: TurnAnswer = { answer: [], work: [], shown: [] };
  const labelled = parts.some((part) => isAgentText(part) && part.phase);
  const lastStep = parts.findLastIndex(({ kind }) => WORK_KINDS.has(kind));

  for (const [index, message] of parts.entries()) {
    if (!isAgentText(message)) {
      // What the user added on the way is drawn as theirs, and is never part of the agent's answer.
      if (message.role !== "user") split[WORK_KINDS.has(message.kind) ? "work" : "shown"].push(message);
    } else if (labelled ? message.phase === "commentary" : index < lastStep) {
      split.work.push(message);
    } else {
      const asWritten = labelled && !mayHoldLeakedBlock(message.text);
      const pieces: ResponsePart[] = asWritten ? [message] : responseParts(message);
      for (const piece of pieces) {
        if (piece.activity) split.work.push(piece);
        else for (const list of [split.answer, split.shown]) list.push(piece);
      }
    }
  }
  return split;
}

/** What Copy copies and Save keeps: the answer and any errors, as the finished turn shows them. */
export function answerTextOf(items: readonly ChatMessage[]): string {
  return turnAnswer(visibleTurnItems(turnInOrder(items)))
    .shown.filter(({ kind }) => kind === "text" || kind === "error")
    .map(({ text }) => text.trim())
    .filter(Boolean)
    .join("\n\n");
}
