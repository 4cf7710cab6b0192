import type { OpenedChat } from "../../../contract/records/chat.ts";
import type { UserMessage } from "../../../contract/records/chat-message.ts";

/** The buttons on the hover line under one of the person's own messages. */
export function userMessageButtons(_message: UserMessage, _chat: OpenedChat): HTMLElement[] {
  return [];
}
