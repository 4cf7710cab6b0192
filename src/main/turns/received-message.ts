import type { ChatWords } from "../../common/contract/records/chat.ts";
import type { Attachment } from "../../common/contract/records/chat-message.ts";
import { textOf } from "../../common/rules/loose-json.ts";
import { attachmentsOf } from "../chats/index.ts";

export interface ReceivedMessage {
  /** What the agent reads, as it was typed. */
  text: string;
  /** What the chat shows. It may be empty when the message is only files. */
  shown: string;
  attachments: Attachment[];
}

export function receivedMessage({ text, display, attachments }: ChatWords): ReceivedMessage {
  return {
    text: textOf(text).trim(),
    shown: textOf(display ?? text).trim(),
    attachments: attachmentsOf(attachments),
  };
}
