/** Keeps a loaded chat the same as its file while messages are saved and changed. */
import type { ChatMessage } from "../../../../../common/contract/records/chat-message.ts";
import { loadChat } from "../chats/chat-loading.ts";
import { findChat } from "../chats/listed-chats.ts";
import { loaded } from "../chats/loaded-chats.ts";
import { redraw } from "../redraw.ts";
import { sendIdOf } from "../sending/hand-over.ts";
import { announce } from "../view-events.ts";
import { arrived } from "../work/chat-work.ts";
import type { ShownMessage } from "../work/live-turn.ts";
import { takeIntoStream } from "./live-turn-text.ts";
import { noteAgentAlive, noteTurnAlive } from "./turn-events.ts";

/** `joinId` names the queued message that the agent has just read. */
export function addMessage(chatId: string, message: ShownMessage, joinId?: string): void {
  if (joinId) arrived(chatId, joinId);
  // Also for a chat that isn't loaded: opened in the middle of its turn, it would show the saved words twice.
  const live = message.role === "user" ? noteTurnAlive(chatId) : noteAgentAlive(chatId);
  if (live) takeIntoStream(live, message);
  const stoodAlready = live?.asked !== undefined && live.asked.sendId === sendIdOf(message);
  if (stoodAlready) live.asked = undefined;

  const body = loaded.chatById.get(chatId);
  // If the chat was read while this event was on its way, it has the message already.
  if (!body || body.messages.findLast(({ id }) => id === message.id)) return;
  body.messages.push(message);
  // The user's first message makes a foreign chat theirs. It now has the settings that came with the message.
  if (body.isForeign && message.role === "user") void loadChat(chatId, { live: true });
  announce({ kind: "message-added", chatId, message, stoodAlready });
  if (message.kind === "plan") redraw.composer();
  if (stoodAlready) redraw.soon.chatLive(chatId);
  else redraw.chatLive(chatId);
}

export function updateMessage(chatId: string, message: ChatMessage): void {
  const messages = loaded.chatById.get(chatId)?.messages ?? [];
  const index = messages.findLastIndex(({ id }) => id === message.id);
  if (index < 0) return;
  countChanges(chatId, messages[index]!, message);
  messages[index] = message;
  redraw.chatLive(chatId);
}

/** Adds the difference to the row's numbers. The sum of the loaded messages would not be that of the chat. */
function countChanges(chatId: string, before: ChatMessage, after: ChatMessage): void {
  const row = findChat(chatId);
  if (!row || before.kind !== "meta" || after.kind !== "meta" || !after.changes) return;
  row.changes = {
    added: row.changes.added + after.changes.added - (before.changes?.added ?? 0),
    removed: row.changes.removed + after.changes.removed - (before.changes?.removed ?? 0),
  };
  redraw.lists();
}
