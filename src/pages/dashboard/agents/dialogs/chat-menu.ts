/** The menu of a chat, and the question before one is deleted. */

import { shownName } from "../../../../common/rules/chats/agent-chat-name.ts";
import { dialog } from "../../../design/dialog.ts";
import { type MenuItem, menu } from "../../../design/menu.ts";
import { here } from "../../../shared/platform-words.ts";
import { copyWholeChat, forkChat } from "../model/actions/fork-and-copy.ts";
import { removeChat, toggleBookmark, togglePin } from "../model/chats/chat-changes.ts";
import { type CloseDirection, closeTab, closeTabs, tabsToClose } from "../model/chats/close-tabs.ts";
import { openInSplit, SPLIT_MAX } from "../model/chats/split.ts";
import { paneForChat, paneSlots } from "../model/panes.ts";
import type { ChatRow } from "../model/state.ts";
import { workOf } from "../model/work/chat-work.ts";
import { isJobWaiting } from "../model/work/send-state.ts";
import type { MenuSpot } from "./line-menu.ts";
import { moveMenuItem } from "./move-chat.ts";

const CLOSE_LABELS: [CloseDirection, string][] = [
  ["left", "Close left tabs"],
  ["right", "Close right tabs"],
  ["others", "Close other tabs"],
  ["all", "Close all tabs"],
];

/** Only a tab has something to close. */
export function chatMenu(
  chat: ChatRow,
  at: MenuSpot,
  { onRename, canClose = false }: { onRename(): void; canClose?: boolean },
): void {
  menu.open({
    ...at,
    items: [
      ...splitItems(chat),
      { label: "Rename", act: onRename },
      { label: "Fork", kbd: here("⌘F"), act: () => forkChat(chat.id) },
      { label: chat.bookmarked ? "Remove bookmark" : "Bookmark", act: () => toggleBookmark(chat) },
      { label: chat.pinned ? "Unpin" : "Pin", act: () => togglePin(chat) },
      moveMenuItem(chat),
      { label: "Copy chat", act: () => copyWholeChat(chat.id) },
      // Whoever the chat's agent is, Claude gets to read it.
      { label: "Copy summary by Claude", act: () => copyWholeChat(chat.id, { mode: "summary" }) },
      ...(canClose ? closeItems(chat) : []),
      "-",
      { label: "Delete chat", danger: true, act: () => deleteChat(chat) },
    ],
  });
}

/** Both Return and Escape keep the chat. */
export function deleteChat(chat: ChatRow): void {
  const hasJob = workOf(chat.id).jobRunning || isJobWaiting(chat.id);
  dialog.open({
    kind: "alert",
    icon: "trash",
    title: `Delete "${shownName(chat)}"?`,
    text: `Its messages are removed from Tamsel${hasJob ? ", and its job is stopped" : ""}. Files the agent changed stay in your project.`,
    buttons: [
      { spacer: true },
      { label: "Delete", danger: true, act: () => void removeChat(chat.id) },
      { label: "Cancel", primary: true, default: true, cancel: true },
    ],
  });
}

function splitItems({ id }: ChatRow): MenuItem[] {
  if (paneForChat(id)) return [];
  const disabled = paneSlots.panes.length >= SPLIT_MAX;
  const label = disabled ? `Split view holds ${SPLIT_MAX} chats` : "Open in split view";
  return [{ label, disabled, act: () => openInSplit(id) }, "-"];
}

function closeItems({ id }: ChatRow): MenuItem[] {
  return [
    "-",
    ...CLOSE_LABELS.map(([direction, label]) => ({
      label,
      disabled: tabsToClose(id, direction).length === 0,
      act: () => closeTabs(id, direction),
    })),
    { label: "Close tab", kbd: here("⌘W"), act: () => closeTab(id) },
  ];
}
