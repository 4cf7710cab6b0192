/** What the user does to a chat as a whole. The screen changes once the main process has. */
import type { Done } from "../../../../../common/contract/answers.ts";
import type { ChatAddress } from "../../../../../common/contract/records/chat.ts";
import { shownName } from "../../../../../common/rules/chats/agent-chat-name.ts";
import { answerOf } from "../../../../shared/main-answers.ts";
import { flashNote } from "../notes.ts";
import { redraw } from "../redraw.ts";
import { type ChatRow, state } from "../state.ts";
import { announce } from "../view-events.ts";
import { forgetQueue } from "../work/chat-work.ts";
import { leaveLostChats, refreshChats } from "./chat-list-loading.ts";
import { forgetEdits } from "./draft-edits.ts";
import { addressOf, findChat, patchChat } from "./listed-chats.ts";
import { loaded } from "./loaded-chats.ts";
import { forgetDraft } from "./message-box.ts";
import { forgetPromptHistory } from "./prompt-history.ts";
import { forgetClosedTab } from "./tab-memory.ts";
import { forgetCorrections } from "./unsent-corrections.ts";

export async function toggleBookmark(chat: ChatRow): Promise<void> {
  const fields = { bookmarked: !chat.bookmarked };
  await change(chat.id, fields, window.zpAgent.chatBookmark, "That chat could not be bookmarked.");
}

export async function togglePin(chat: ChatRow): Promise<void> {
  const pinned = !chat.pinned;
  const changed = await change(chat.id, { pinned }, window.zpAgent.chatPin, "That chat could not be pinned.");
  if (changed) flashNote(`${shownName(chat)} ${pinned ? "pinned" : "unpinned"}.`);
}

export async function renameChat(chatId: string, agentName: string): Promise<void> {
  await change(chatId, { agentName }, window.zpAgent.chatRename, "Could not rename that agent.");
}

/** Deletes a chat without asking. If that fails, the chat keeps its draft and its queue. */
export async function removeChat(chatId: string): Promise<void> {
  const address = addressOf(chatId);
  if (!address) return;
  const answer = await answerOf(window.zpAgent.chatDelete(address));
  // The row is removed here, since a list that can't be read again keeps its rows.
  if (answer.ok) {
    state.chats = state.chats.filter((chat) => chat.id !== chatId);
    // With a draft, the chat would stay on screen like any in which the user is writing.
    forgetDraft(chatId);
    // At once: reading the lists takes a while, and what is typed meanwhile would go with the deleted chat.
    leaveLostChats();
    redraw.lists();
  }
  await refreshChats();

  if (!answer.ok && findChat(chatId)) flashNote(answer.error || "That chat could not be deleted.", "error");
  else {
    forgetChat(chatId);
    announce({ kind: "chats-deleted", chatIds: [chatId] });
    // The chat on screen may have a link to the deleted one.
    redraw.chatLive(state.activeChatId);
  }
}

async function change<Fields extends Partial<ChatRow>>(
  chatId: string,
  fields: Fields,
  ask: (request: ChatAddress & Fields) => Promise<Done>,
  failure: string,
): Promise<boolean> {
  const address = addressOf(chatId);
  if (!address) return false;
  const answer = await answerOf(ask({ ...address, ...fields }));
  if (answer.ok) {
    patchChat(chatId, fields);
    redraw.lists();
    return true;
  }
  flashNote(answer.error || failure, "error");
  // Most likely the chat no longer exists, and only its row was left.
  await refreshChats();
  return false;
}

export function forgetChat(chatId: string): void {
  loaded.chatById.delete(chatId);
  forgetDraft(chatId);
  forgetEdits(chatId);
  forgetCorrections(chatId);
  forgetPromptHistory(chatId);
  forgetQueue(chatId);
  forgetClosedTab(chatId);
}
