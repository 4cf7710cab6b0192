/** What the view's keys do in the column. */
import { element } from "../model/frame.ts";
import { flashNote } from "../model/notes.ts";
import { focusedPane } from "../model/panes.ts";
import { say } from "../model/spoken-line.ts";
import { column, type Half, isCoveringChat, isOnScreen, setOpen, showChat } from "./column-state.ts";
import { previewHalf, terminalHalf } from "./halves.ts";

/** For this long after a turn, Escape may still be meant to stop the agent. */
const STILL_STOPPING_MS = 1000;

const WRITES = "input, textarea, select, iframe, [contenteditable], .agent-editor";

const PANES = { preview: "agentPreviewPane", terminal: "agentShellPane" };

export function focusIsIn(half: Half): boolean {
  return column.open[half] && element(PANES[half])?.contains(document.activeElement) === true;
}

export function focusIsInColumn(): boolean {
  return focusIsIn("preview") || focusIsIn("terminal");
}

/**
 * Whether the column gets what the user types. If they have clicked in a tab that can only be read, the
 * message box does. A focused button keeps the keys, since it may be about to open a page or a field, except
 * in a diff. So does the half itself, which has the focus until a tab that was asked for takes it.
 */
export function columnHearsTyping(): boolean {
  const content = element("agentPreviewDom");
  const focused = document.activeElement!;
  const isOnlyRead =
    focusIsIn("preview") &&
    content?.contains(focused) &&
    !content.querySelector(WRITES) &&
    (focused.closest(".agent-diff-list") || !focused.closest("button, summary, a"));
  return focusIsInColumn() && !isOnlyRead;
}

/** The word that is looked for is typed next, and Enter after it. In the message box, it would go to an agent. */
export function refuseSearch(): void {
  element(PANES.preview)!.focus({ preventScroll: true });
  flashNote("You can't search for a word here yet.");
}

/** Selects what the open tab shows. The browser would select the whole page, and so the chat too. */
export function selectColumnTab(): void {
  getSelection()!.selectAllChildren(element("agentPreviewDom")!);
}

/** A key that is held down acts once, here and below. */
export function newColumnTab({ repeat }: KeyboardEvent): void {
  if (repeat) return;
  if (focusIsIn("terminal")) void terminalHalf.code?.addSession();
  else previewHalf.code?.newBrowser();
}

export function closeColumnTab({ repeat }: KeyboardEvent): void {
  if (!repeat) void (focusIsIn("terminal") ? terminalHalf : previewHalf).code?.closeActive();
}

export function reopenColumnTab({ repeat }: KeyboardEvent): void {
  if (!repeat && focusIsIn("preview")) previewHalf.code?.reopenClosedTab();
}

export function reloadColumnTab({ repeat }: KeyboardEvent): void {
  if (!repeat) previewHalf.code?.reloadActive();
}

export function hasAddressField(): boolean {
  return focusIsIn("preview") && element("agentPreviewAddress") !== null;
}

export function goToAddressField(): void {
  element<HTMLInputElement>("agentPreviewAddress")!.focus();
  element<HTMLInputElement>("agentPreviewAddress")!.select();
}

/** In the composer of a chat that has work to stop, Escape stops it. */
export function canStepBack(hasWorkToStop: boolean): boolean {
  const isStopping = hasWorkToStop || performance.now() - column.turnEndedAt < STILL_STOPPING_MS;
  const isHeld = isStopping && focusedPane().part("agentComposer").contains(document.activeElement);
  return isOnScreen("preview") && !isHeld;
}

export function stepBack(): void {
  if (isCoveringChat()) showChat();
  else {
    setOpen("preview", false);
    say("Preview closed");
  }
}
