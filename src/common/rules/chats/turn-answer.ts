import type { AnswerMessage, ChatMessage } from "../../contract/records/chat-message.ts";
import { mayHoldLeakedBlock, type ResponsePart, responseParts } from "./response-parts.ts";
import { turnInOrder, visibleTurnItems } from "./turn-order.ts";

/** What folds into Activity once a turn is finished, beside the notes written on the way. */
const WORK_KINDS: ReadonlySet<ChatMessage["kind"]> = new Set(["tool", "thinking", "agent", "plan"]);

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

/** The agent did something. Keeping its plan is no work of its own, and may follow the answer. */
export function isStep(message: ChatMessage): boolean {
  return message.kind === "agent" || (message.kind === "tool" && !message.planCall);
}

/** A turn's messages as they are drawn: in order, a failure once, and of a plan only its newest state. */
export function turnParts(items: readonly ChatMessage[]): readonly ChatMessage[] {
  return visibleTurnItems(turnInOrder(withoutPlanUpkeep(items)));
}

/** What the agent did between two messages of the user's, of whom the second joined the running turn. */
export interface Stretch extends TurnAnswer {
  opener: ChatMessage | null;
  parts: ChatMessage[];
}

/** Each stretch has an answer of its own. `parts` are those of `turnParts`. */
export function stretchesOf(opener: ChatMessage | null, parts: readonly ChatMessage[]): Stretch[] {
  const labelled = parts.some((part) => isAgentText(part) && part.phase);
  const stretches: Pick<Stretch, "opener" | "parts">[] = [{ opener, parts: [] }];
  for (const part of parts) {
    if (part.role === "user") stretches.push({ opener: part, parts: [] });
    else stretches.at(-1)!.parts.push(part);
  }
  return stretches.map((stretch) => ({ ...stretch, ...turnAnswer(stretch.parts, labelled) }));
}

/**
 * Tells what the user came for from the work that led to it. `parts` are in order already. Chats that are older than the
 * labels are told apart by their words.
 */
export function turnAnswer(
  parts: readonly ChatMessage[],
  labelled = parts.some((part) => isAgentText(part) && part.phase),
): TurnAnswer {
  const split: TurnAnswer = { answer: [], work: [], shown: [] };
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
  return stretchesOf(null, turnParts(items))
    .flatMap(({ shown }) => shown)
    .filter(({ kind }) => kind === "text" || kind === "error")
    .map(({ text }) => text.trim())
    .filter(Boolean)
    .join("\n\n");
}

/** A damaged plan stays, as it is drawn as a notice. */
function withoutPlanUpkeep(items: readonly ChatMessage[]): readonly ChatMessage[] {
  const plan = items.findLast((item) => item.kind === "plan" && item.plan?.steps);
  return items.filter((item) =>
    item.kind === "plan" ? item === plan || !item.plan?.steps : !(item.kind === "tool" && item.planCall),
  );
}
