/** The menu of a chat, and the question before one is deleted. */
import { dialog } from "../../../design/dialog.ts";
import { menu } from "../../../design/menu.ts";
import { shownName } from "../../../rules/agent-chat-name.ts";
import type { ChatRow } from "../shell/state.ts";
import { removeChat, toggleBookmark, togglePin } from "./chat-changes.ts";

export function chatMenu(chat: ChatRow, event: MouseEvent, onRename: () => void): void {
  event.preventDefault();
  menu.open({
    point: { x: event.clientX, y: event.clientY },
    // The keyboard's menu key sends this event without a button.
    keyboard: event.button !== 2,
    items: [
      { label: "Rename", act: onRename },
      { label: chat.bookmarked ? "Remove bookmark" : "Bookmark", act: () => toggleBookmark(chat) },
      { label: chat.pinned ? "Unpin" : "Pin", act: () => togglePin(chat) },
      "-",
      { label: "Delete chat", danger: true, act: () => deleteChat(chat) },
    ],
  });
}

/** Both Return and Escape keep the chat. */
export function deleteChat(chat: ChatRow): void {
  dialog.open({
    kind: "alert",
    icon: "trash",
    title: `Delete "${shownName(chat)}"?`,
    text: "Its messages are removed from Tamsel. Files the agent changed stay in your project.",
    buttons: [
      { spacer: true },
      { label: "Delete", danger: true, act: () => void removeChat(chat.id) },
      { label: "Cancel", primary: true, default: true, cancel: true },
    ],
  });
}
