/** What the user has written and the agent does not have yet. */
import type { ComposerSettings } from "../../../../../common/contract/records/chat.ts";
import type { Attachment } from "../../../../../common/contract/records/chat-message.ts";

/** A long paste that stands in the message box as a token. */
export interface HeldPaste {
  token: string;
  text: string;
  name: string;
  /** Where it was saved; empty while it isn't. */
  path: string;
  saving?: boolean;
}

/** What is in a message box and not sent yet. */
export interface Draft {
  text: string;
  attachments: Attachment[];
  pastes: HeldPaste[];
}

/** The composer as one message. */
export interface ComposerMessage {
  id: string;
  /** The typed words. */
  text: string;
  /** What the user's bubble shows. */
  shown: string;
  /** What the agent reads. */
  body: string;
  /** Words for the agent only. */
  note: string;
  attachments: Attachment[];
  pastes: HeldPaste[];
  settings: Partial<ComposerSettings>;
  connectorConnectionIds: string[];
  suggested: boolean;
  /** Added to the running turn, and not read yet. */
  joining?: boolean;
  takingBack?: boolean;
  /** A side run is finding out whether the conversation answers it. */
  asking?: boolean;
  /**
   * It stands in its chat as not sent yet. What is held, as by Stop, goes only when the user sends it. What is paused, as
   * by a failed turn or a question of the agent's, also goes on behind their next message. What was left waiting when the
   * page ended goes on if the next one sees the turn before it run or end well. Otherwise it is held.
   */
  parked?: "held" | "paused" | "left";
}

export interface Unsent {
  chatId: string;
  message: ComposerMessage;
}
