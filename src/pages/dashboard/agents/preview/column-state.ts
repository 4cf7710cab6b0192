/** What shows in the column, and whether it or the chat has the room. Changing it asks for a drawing. */
import { focusComposer } from "../model/chats/message-box.ts";
import { element } from "../model/frame.ts";
import { ownState } from "../model/own-state.ts";
import { redrawPreview } from "../model/preview/column.ts";
import type { TabKindRow } from "../model/preview/tabs.ts";
import { redraw } from "../model/redraw.ts";

/** A narrower view shows the chat or the column, never both. */
const COMPACT_AT = 1050;

export const SHELLS_KEY = "tamsel_agent_shells";

/** The shell fills this in, since it alone may know every feature that has a kind of tab. */
export const tabKinds: Record<string, TabKindRow> = {};

export type Half = "preview" | "terminal";

export const column = ownState(() => ({
  open: { preview: false, terminal: false },
  /** The preview has the chat's room in a wide view. */
  expanded: false,
  /** In a narrow view the column waits behind the chat. */
  chatInFront: false,
  /** The user has opened something here, and has not gone on in the chat since. */
  wasUsedLast: false,
  /** The covered chat has finished a turn. */
  unseenReply: false,
  /** When a chat beside the preview last finished a turn, by the page's clock. */
  turnEndedAt: Number.NEGATIVE_INFINITY,
  /** The share of the view that the column takes until the user sizes it; 0 for the stored width. */
  openShare: 0,
  /** The tabs of the place on screen that an agent opened and the user has not looked at, oldest first. */
  unseenAgentTabs: [] as string[],
}));

export function isWanted(): boolean {
  return column.open.preview || column.open.terminal;
}

export function isCompact(): boolean {
  return isWanted() && element("agentWorkspace")!.offsetWidth < COMPACT_AT;
}

export function isChatInFront(): boolean {
  return column.chatInFront && isCompact();
}

export function isCoveringChat(): boolean {
  return isCompact() ? !column.chatInFront : column.expanded;
}

export function isOnScreen(half: Half): boolean {
  return column.open[half] && !isChatInFront();
}

export function setOpen(half: Half, isOpen: boolean): void {
  column.open[half] = isOpen;
  if (!column.open.preview) column.expanded = false;
  if (!isWanted()) Object.assign(column, { openShare: 0, chatInFront: false });
  redrawPreview();
}

export function showColumn(): void {
  Object.assign(column, { chatInFront: false, wasUsedLast: true });
  redrawPreview();
}

/** The tabs and shells stay. A view that grows wide again must not put an earlier expand back over the chat. */
export function showChat(): void {
  Object.assign(column, { chatInFront: isCompact(), expanded: false, wasUsedLast: false });
  redrawPreview();
}

export function writeInChat(): void {
  showChat();
  // The message box of a covered chat can't take the caret.
  redraw.now();
  focusComposer();
}

export function toggleExpanded(): void {
  if (isCoveringChat()) {
    showChat();
    return;
  }
  if (!isCompact()) column.expanded = column.open.preview;
  showColumn();
}
