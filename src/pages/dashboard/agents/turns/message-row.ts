import type { OpenedChat } from "../../../../common/contract/records/chat.ts";
import type { ChatMessage } from "../../../../common/contract/records/chat-message.ts";
import { isAgentText } from "../../../../common/rules/chats/turn-answer.ts";
import { guarded } from "../../../shared/guarded.ts";
import type { LiveTurn } from "../model/work/live-turn.ts";
import { rowOrNotice } from "./damaged-row.ts";
import { riseIn } from "./entrances.ts";
import { type KeptRows, rowKeyOf } from "./kept-rows.ts";
import { lookDependsOn, messageNode } from "./message-node.ts";
import { planCard } from "./plans/plan-card.ts";
import type { TurnPlan } from "./plans/plan-split.ts";

/** What one turn is drawn with. */
export interface TurnDrawing {
  chat: OpenedChat;
  rows: KeptRows;
  running?: boolean;
  /** Nothing has followed the turn. */
  newest?: boolean;
  /** The streamed words of the running turn. */
  live?: LiveTurn;
  /** The agent goes on when the work it left running reports back, so a last note doesn't mean that it stopped. */
  waiting?: boolean;
  /** The user can still answer what was asked on the way, so it is not folded with the work. */
  asks?: boolean;
  plan?: TurnPlan;
}

/** The row of a saved message: the one from the turn's last draw, unless the message changed. */
export function messageRow(message: ChatMessage, { chat, rows, running, plan }: TurnDrawing): HTMLElement {
  if (message === plan?.message)
    return rows.keep(message.id, [message, running, ...plan.tools], () =>
      rowOrNotice(() => planCard(plan, chat, running)),
    );
  const sources = [sourceOf(message), ...(guarded(() => lookDependsOn(message, chat)) ?? [])];
  const key = rowKeyOf(message);
  return rows.keep(key, sources, () => {
    const row = rowOrNotice(() => messageNode(message, chat));
    return running || message.role === "user" ? riseIn(row, key) : row;
  });
}

/** The parts of a text are new records each time it is split, so they are known by their words. */
export function sourceOf(message: ChatMessage): unknown {
  return isAgentText(message) ? message.text : message;
}
