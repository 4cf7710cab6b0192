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
  /** Set while it is being saved. */
  saving?: Promise<void>;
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
   * Why the message waits for the user, and stands in its chat as not sent yet:
   * - `held`, such as by Stop: it goes only when the user sends it.
   * - `paused`, such as by a failed turn or a question of the agent's: it also goes after the user's next
   *   message.
   * - `left`, since the page ended: it goes if the next page sees that the turn before it runs or ended well.
   *   If not, it becomes `held`.
   */
  parked?: "held" | "paused" | "left";
}

export interface Unsent {
  chatId: string;
  message: ComposerMessage;
}
