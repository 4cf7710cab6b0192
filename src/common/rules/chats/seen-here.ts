/**
 * A chat's file may have come with a cloned repository, and a row in it can claim any request, failure or question. So
 * only what this app saw happen has buttons that send. Whatever sends for a row asks for this type, and a new button can't
 * forget it.
 */
import type { ChatMessage } from "../../contract/records/chat-message.ts";

export type SeenHere<Message extends ChatMessage = ChatMessage> = Message & { isForeign?: never };

export function isSeenHere<Message extends ChatMessage>(message: Message): message is SeenHere<Message> {
  return !message.isForeign;
}
