/** The area of the panes: their grid, and the chats that are dropped on it. */
import "./split.css";
import { h } from "../../../design/elements.ts";
import { afterResize } from "../../../design/motion.ts";
import { draggedChat } from "../model/chats/chat-drag.ts";
import { openInSplit, SPLIT_MAX, storePanes } from "../model/chats/split.ts";
import { element } from "../model/frame.ts";
import { ownState } from "../model/own-state.ts";
import { focusedPane, isSplit, type Pane, paneForChat, paneSlots } from "../model/panes.ts";
import { state } from "../model/state.ts";
import type { ViewPart } from "../model/view-part.ts";
import { type Box, GAP, lastSlot, splitGrid } from "./grid.ts";

interface DropPlan {
  label: string;
  box: Box;
  replacing?: Pane;
}

const laidOut = ownState(() => ({ count: 0, cols: 0, focused: null as Pane | null }));

export const splitView: ViewPart = {
  start() {
    afterResize(area(), layoutSplit);
    bindSplitDrop();
  },
  follows: ["lists"],
  draw() {
    const now = { count: paneSlots.panes.length, focused: focusedPane() };
    if (now.count !== laidOut.count) layoutSplit();
    if (now.focused !== laidOut.focused) revealPane(now.focused);
    Object.assign(laidOut, now);
    storePanes();
  },
};

function area(): HTMLElement {
  return element("agentSplit")!;
}

function layoutSplit(): void {
  const { panes } = paneSlots;
  const { classList, style, clientWidth } = area();
  // While another screen shows, the panes stay as they will be seen again.
  if (clientWidth === 0) return;
  const { cols, lastSpan } = splitGrid(panes.length, clientWidth);
  classList.toggle("is-split", isSplit());
  style.setProperty("--split-cols", String(cols));
  for (const pane of panes) pane.root.style.gridColumn = pane === panes.at(-1) ? `span ${lastSpan}` : "";
  // Where the preview takes half of the width, the pane that is worked in would end up below the edge.
  if (cols !== laidOut.cols) revealPane(focusedPane());
  laidOut.cols = cols;
}

/** Only the area scrolls, never the window around it. */
function revealPane(pane: Pane): void {
  if (!isSplit()) return;
  const { top, height } = boxOf(pane);
  const { scrollTop, clientHeight } = area();
  area().scrollTop = Math.min(top - GAP, Math.max(scrollTop, top + height + GAP - clientHeight));
}

function bindSplitDrop(): void {
  const label = h("span");
  const hint = h("div", { id: "agentSplitDrop" }, label);

  function showPlan(event: DragEvent): void {
    const plan = dropPlan(event);
    if (!plan) {
      hint.remove();
      return;
    }
    event.preventDefault();
    if (hint.isConnected && hint.dataset.plan === JSON.stringify(plan.box)) return;
    hint.dataset.plan = JSON.stringify(plan.box);
    label.textContent = plan.label;
    for (const [side, px] of Object.entries(plan.box)) hint.style.setProperty(side, `${Math.round(px)}px`);
    if (!hint.isConnected) area().append(hint);
  }

  area().addEventListener("dragenter", showPlan);
  area().addEventListener("dragover", showPlan);
  area().addEventListener("dragleave", ({ relatedTarget }) => {
    if (!area().contains(relatedTarget as Node | null)) hint.remove();
  });
  area().addEventListener("drop", (event) => {
    const plan = dropPlan(event);
    const chatId = draggedChat(event)?.id;
    hint.remove();
    if (!plan || !chatId) return;
    event.preventDefault();
    void openInSplit(chatId, plan.replacing);
  });
  document.addEventListener("dragend", () => hint.remove());
}

function dropPlan(event: DragEvent): DropPlan | undefined {
  const { panes } = paneSlots;
  const chat = draggedChat(event);
  if (!chat || paneForChat(chat.id)) return undefined;
  if (!isSplit() && !state.activeChatId) return { label: "Open chat", box: boxOf(focusedPane()) };
  if (panes.length < SPLIT_MAX)
    return { label: "Open in split view", box: lastSlot(panes.length + 1, area()) };
  const replacing = panes.find(({ root }) => root.contains(event.target as Node));
  return replacing && { label: "Replace this chat", box: boxOf(replacing), replacing };
}

function boxOf({ root }: Pane): Box {
  return { left: root.offsetLeft, top: root.offsetTop, width: root.offsetWidth, height: root.offsetHeight };
}
