/** Puts the parts together, and calls each when it is due. One that fails is reported, and the others go on. */

import { h } from "../../../design/elements.ts";
import { guarded } from "../../../shared/guarded.ts";
import { restoreDraft } from "../model/chats/message-box.ts";
import { reportVisibleChats } from "../model/chats/visible-chats.ts";
import { element } from "../model/frame.ts";
import { demoteIds } from "../model/pane-ids.ts";
import { addPane, type Pane, paneSlots } from "../model/panes.ts";
import { followActiveWorkspace } from "../model/projects/shown-projects.ts";
import { type Asked, redraw } from "../model/redraw.ts";
import type { ViewEvent } from "../model/view-events.ts";
import type { PaneSlot, ViewSlot } from "../model/view-part.ts";
import { PANE_PARTS, VIEW_PARTS } from "./parts.ts";

export function buildAgentsView(): HTMLElement {
  const partsIn = (slot: ViewSlot) =>
    VIEW_PARTS.flatMap((part) => (part.slot === slot && guarded(() => part.build?.())) || []);
  return h(
    "div",
    { class: "agents-view" },
    h("header", { class: "agent-crumb" }, ...partsIn("bar")),
    h(
      "div",
      { id: "agentWorkspace", class: "agent-workspace" },
      ...partsIn("left"),
      h("div", { class: "agent-middle" }, ...partsIn("above-panes"), h("div", { id: "agentSplit" })),
      ...partsIn("right"),
    ),
  );
}

/** Adds a pane after the others. A chat that is not loaded yet is the caller's to read. */
export function openPane(chatId: string | null): Pane {
  const partsIn = (slot: PaneSlot): HTMLElement[] =>
    PANE_PARTS.flatMap((part) => (part.slot === slot && guarded(() => part.build?.(partsIn))) || []);
  const root = h(
    "section",
    { class: "agent-pane" },
    ...partsIn("head"),
    ...partsIn("body"),
    ...partsIn("foot"),
  );
  element("agentSplit")!.append(root);
  const pane = addPane(root, chatId);
  forEachPart(PANE_PARTS, (part) => part.bind?.(pane));
  restoreDraft(pane);
  redraw.chat(chatId);
  return pane;
}

export function callParts(step: "start" | "load" | "shown"): void {
  forEachPart([...VIEW_PARTS, ...PANE_PARTS], (part) => part[step]?.());
}

/** This runs for every streamed word, so a part that doesn't hear the event costs one lookup. */
export function tellParts(event: ViewEvent): void {
  for (const parts of [VIEW_PARTS, PANE_PARTS])
    for (const { hears } of parts) {
      const listener = hears?.[event.kind];
      // A listener is filed under its event's kind, which the compiler can't follow through a union.
      if (listener) guarded(() => listener(event as never));
    }
}

/** Draws the parts that follow what was asked of `redraw`. */
export function drawParts(asked: Asked): void {
  const { all, topics } = asked;
  if (all) followActiveWorkspace();
  const due = VIEW_PARTS.filter(({ follows }) => all || follows?.some((topic) => topics.has(topic)));
  forEachPart(due, (part) => part.draw?.());
  for (const pane of paneSlots.panes) drawPane(pane, asked);
  if (all) reportVisibleChats();
}

function drawPane(pane: Pane, { all, topics, chats }: Asked): void {
  const changed = new Set(chats.get(pane.chatId ?? ""));
  // A chat that stays on screen keeps its rows, and with them the reader's selection, unless it was asked for anew.
  if (all) changed.add("changed");
  const wanted = new Set([...topics, ...changed]);
  const due = PANE_PARTS.filter(({ follows }) => all || follows?.some((topic) => wanted.has(topic)));
  forEachPart(due, (part) => part.draw?.(pane, changed));
  if (due.length > 0 && !pane.isFocused) demoteIds(pane.root);
}

function forEachPart<Part>(parts: Part[], call: (part: Part) => void): void {
  for (const part of parts) guarded(() => call(part));
}
