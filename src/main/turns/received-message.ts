import type { ChatWords } from "../../common/contract/records/chat.ts";
import type { Attachment } from "../../common/contract/records/chat-message.ts";
import { textOf } from "../../common/rules/loose-json.ts";
import { attachmentsOf, withoutLostFiles } from "../chats/index.ts";

/**
 * Unicode's tags and further variation selectors: a model reads them, and no screen shows them to the user. They are drawn
 * only in the flags of countries such as Scotland, which the group keeps, and after a Chinese character.
 */
const UNDRAWN_LETTERS =
  /(\p{RGI_Emoji_Tag_Sequence})|[\u{E0000}-\u{E00FF}]|(?<!\p{Script=Han})[\u{E0100}-\u{E01EF}]/gv;

export interface ReceivedMessage {
  /** What the agent reads. */
  text: string;
  /** What the chat shows. It may be empty when the message is only files. */
  shown: string;
  attachments: Attachment[];
}

/**
 * The message as it was sent, without characters that no screen shows. The words may come from a chat's file,
 * which the user sends again.
 */
export function receivedMessage({ text, display, attachments }: ChatWords): ReceivedMessage {
  const files = attachmentsOf(attachments);
  return {
    text: onlyDrawn(withoutLostFiles(textOf(text), files)).trim(),
    shown: onlyDrawn(textOf(display ?? text)).trim(),
    attachments: files,
  };
}

export function onlyDrawn(text: string): string {
  return text.replaceAll(UNDRAWN_LETTERS, "$1");
}
