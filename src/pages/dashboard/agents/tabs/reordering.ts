/** Dragging a tab along the strip. The same drag may end on the panes instead, and open the chat there. */

import { beginChatDrag } from "../model/chats/chat-drag.ts";
import { stripChatIds } from "../model/chats/close-tabs.ts";
import { saveTabOrder } from "../model/chats/tab-memory.ts";
import { redraw } from "../model/redraw.ts";

export function bindReordering(row: HTMLElement): void {
  let dragged: HTMLElement | null = null;

  function markDrop(target?: ReturnType<typeof dropTarget>): void {
    for (const tab of row.children) {
      tab.classList.toggle("drop-before", tab === target?.tab && target.before);
      tab.classList.toggle("drop-after", tab === target?.tab && !target.before);
    }
  }

  row.addEventListener("dragstart", (event) => {
    if (!(event.target instanceof HTMLButtonElement)) return;
    dragged = event.target.parentElement!;
    dragged.classList.add("is-dragging");
    beginChatDrag(event, dragged.dataset.tabChat!);
  });
  for (const type of ["dragenter", "dragover"] as const)
    row.addEventListener(type, (event) => {
      if (!dragged) return;
      event.preventDefault();
      markDrop(dropTarget(event));
    });
  row.addEventListener("dragleave", () => markDrop());
  row.addEventListener("drop", (event) => {
    const target = dropTarget(event);
    if (!dragged || !target) return;
    event.preventDefault();
    reorderTab(dragged.dataset.tabChat!, target.tab.dataset.tabChat!, target.before);
  });
  row.addEventListener("dragend", () => {
    dragged?.classList.remove("is-dragging");
    dragged = null;
    markDrop();
  });
}

function dropTarget({ target, clientX }: DragEvent): { tab: HTMLElement; before: boolean } | undefined {
  const tab = (target as Element).closest<HTMLElement>(".agent-tab");
  if (!tab) return undefined;
  const { left, width } = tab.getBoundingClientRect();
  return { tab, before: clientX < left + width / 2 };
}

function reorderTab(chatId: string, targetId: string, before: boolean): void {
  const strip = stripChatIds();
  const others = strip.filter((id) => id !== chatId);
  if (!strip.includes(chatId) || !others.includes(targetId)) return;
  saveTabOrder(others.toSpliced(others.indexOf(targetId) + (before ? 0 : 1), 0, chatId));
  redraw.lists();
}
