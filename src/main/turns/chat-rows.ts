import type { ChatAddress } from "../../common/contract/records/chat.ts";
import type { ChatNews } from "../../common/contract/records/chat-event.ts";
import type { ChatMessage } from "../../common/contract/records/chat-message.ts";
import type { ReportError } from "../base/reporting.ts";
import type { ChatStore, MessageDraft } from "../chats/index.ts";

interface RowServices {
  chats: ChatStore;
  sendChatEvent(chatId: string, news: ChatNews): void;
  reportError: ReportError;
}

export type ChatRows = ReturnType<typeof chatRows>;

/**
 * Writes to one chat and tells the window, always in that order. What the user or the agent said is told only once it
 * is on disk, and later news waits behind it. The many steps in between are told at once and saved together.
 */
export function chatRows(
  { chats, sendChatEvent, reportError }: RowServices,
  address: ChatAddress,
  fieldsFor: (draft: MessageDraft) => Partial<ChatMessage>[],
) {
  /** Resolves when all news that had to wait has been told. */
  let held: Promise<void> | undefined;

  function tell(news: ChatNews): void {
    if (held) tellAfter(held, news);
    else sendChatEvent(address.chatId, news);
  }

  function tellAfter(wait: Promise<void>, news: ChatNews): void {
    const told = Promise.all([held, wait])
      .then(() => {
        if (held === told) held = undefined;
        sendChatEvent(address.chatId, news);
      })
      .catch((error) => reportError("chat-event", error));
    held = told;
  }

  /** Null once the chat is gone. */
  function add(draft: MessageDraft, joinId?: string): ChatMessage | null {
    const message = chats.appendMessage(address, completed(draft));
    if (!message) return null;
    const news: ChatNews = { kind: "message", message, ...(joinId && { joinId }) };
    // If the disk refuses the words, that is reported elsewhere, and the turn's end tries again.
    if (message.kind === "text") tellAfter(chats.flushWords(address), news);
    else tell(news);
    return message;
  }

  /** When the disk doesn't take the message, the chat stays as it was and the window hears nothing. */
  async function addFlushed(draft: MessageDraft) {
    const saved = await chats.appendFlushed(address, completed(draft));
    if (saved.ok) tell({ kind: "message", message: saved.message });
    return saved;
  }

  function completed(draft: MessageDraft): MessageDraft {
    return Object.assign({}, draft, ...fieldsFor(draft));
  }

  function patch(messageId: string, fields: Partial<ChatMessage>): void {
    const message = chats.updateMessage(address, messageId, fields);
    if (message) tell({ kind: "message-update", message });
  }

  return {
    tell,
    add,
    addFlushed,
    patch,
    addError: (text: string) => add({ role: "assistant", kind: "error", text }),
    /** Resolves when the window has heard all that was told so far. */
    heard: async () => held,
  };
}
