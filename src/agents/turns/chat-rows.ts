/*
 * Binds the message store and the window's events to one chat address. Each write goes to the
 * store first and is announced only if the store gives a message back, so the window hears of no
 * row that wasn't saved.
 */
import type { ChatAddress } from "../../contract/records/chat.ts";
import type { ChatNews } from "../../contract/records/chat-event.ts";
import type { ChatMessage } from "../../contract/records/chat-message.ts";
import type { MessageDraft } from "../chats/index.ts";
import type { TurnServices } from "./turn-services.ts";

export type ChatRows = ReturnType<typeof chatRows>;

/** Writes to one chat and tells the window in the same breath. Once the chat is gone, rows go nowhere. */
export function chatRows({ chats, sendChatEvent }: TurnServices, address: ChatAddress) {
  // Also handed out by itself, for news that saves no row.
  const tell = (news: ChatNews) => sendChatEvent(address.chatId, news);

  function add(draft: MessageDraft, joinId?: string): ChatMessage | null {
    const message = chats.appendMessage(address, draft);
    // `joinId` travels with the event and is not put into the draft; without one the key is left
    // out.
    if (message) tell({ kind: "message", message, ...(joinId && { joinId }) });
    return message;
  }

  function patch(messageId: string, fields: Partial<ChatMessage>): void {
    const message = chats.updateMessage(address, messageId, fields);
    if (message) tell({ kind: "message-update", message });
  }

  return { tell, add, patch, addError: (text: string) => add({ role: "assistant", kind: "error", text }) };
}
