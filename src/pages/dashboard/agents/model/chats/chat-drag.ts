/**
 * A chat that is being dragged, from a row or a tab. Its id is kept here, since the browser tells only the
 * type of a drag until the drop.
 */
import { menu } from "../../../../design/menu.ts";
import { ownState } from "../own-state.ts";
import type { ChatRow } from "../state.ts";
import { findChat } from "./listed-chats.ts";

const CHAT_DRAG_TYPE = "application/x-tamsel-chat";

/** Why a chat can't be moved to another folder now: its running turn works in the old one. */
export const MOVE_BUSY = "Wait for this reply to finish";

const carried = ownState(() => ({ chatId: "" }));

export function beginChatDrag({ dataTransfer }: DragEvent, chatId: string): void {
  if (!dataTransfer) return;
  carried.chatId = chatId;
  dataTransfer.effectAllowed = "move";
  dataTransfer.setData(CHAT_DRAG_TYPE, chatId);
  menu.close();
}

/** Null for a drag of anything else. */
export function draggedChat({ dataTransfer }: DragEvent): ChatRow | null {
  return dataTransfer?.types.includes(CHAT_DRAG_TYPE) ? findChat(carried.chatId) : null;
}
