import type { ChatAddress, ChatRecord } from "../../contract/records/chat.ts";
import type { TurnResult } from "../engine/index.ts";

/** Where the rest of the app takes part in a turn: memory, plans, connectors, reviews, notices and the like. */
export interface TurnAids {
  /** Text for the agent to read before the message. A failure costs the turn only that text. */
  contextFor(turn: {
    address: ChatAddress;
    chat: ChatRecord;
    text: string;
    stop: AbortSignal;
  }): Promise<string>;
  /** The turn's rows are on disk and the window has been told. */
  turnEnded(address: ChatAddress, result: TurnResult): void;
  /** Work that follows a turn which went through. A closed tab waits for it. */
  afterTurn(address: ChatAddress): Promise<void>;
  /** The chat was cut short or deleted, so what was made from its messages may no longer hold. */
  conversationCut(address: ChatAddress): void;
}

export const noAids: TurnAids = {
  contextFor: async () => "",
  turnEnded() {},
  async afterTurn() {},
  conversationCut() {},
};
