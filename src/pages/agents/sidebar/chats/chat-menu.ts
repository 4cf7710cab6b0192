/** The menu of a chat, and the question before one is deleted. */

import { dialog } from "../../../../design/dialog.ts";
import { menu } from "../../../../design/menu.ts";
import { shownName } from "../../../../rules/chats/agent-chat-name.ts";
import { moveMenuItem } from "../../dialogs/move-chat.ts";
import { removeChat, toggleBookmark, togglePin } from "../../model/chats/chat-changes.ts";
import type { ChatRow } from "../../model/state.ts";
import type { MenuSpot } from "../list/line-menu.ts";

/**
 * Opens the menu at the spot the caller gives; `items` comes after the spread, so nothing in the
 * spot can replace the rows. The labels follow the chat as it is at opening: a pinned one offers
 * "Unpin", though either wording runs the same toggle. Delete is the one row that asks first,
 * through `deleteChat`.
 */
export function chatMenu(chat: ChatRow, at: MenuSpot, onRename: () => void): void {
  menu.open({
    ...at,
    items: [
      { label: "Rename", act: onRename },
      { label: chat.bookmarked ? "Remove bookmark" : "Bookmark", act: () => toggleBookmark(chat) },
      { label: chat.pinned ? "Unpin" : "Pin", act: () => togglePin(chat) },
      moveMenuItem(chat),
      "-",
      { label: "Delete chat", danger: true, act: () => deleteChat(chat) },
    ],
  });
}

/** Both Return and Escape keep the chat. */
export function deleteChat(chat: ChatRow): void {
  // Cancel has no `act`, so `removeChat` is reached only by pressing Delete.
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
