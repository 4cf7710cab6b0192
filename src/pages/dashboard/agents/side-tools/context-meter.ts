/** A small pie in the composer: how full the agent's context window is. It never warns, since the app compacts by itself. */

import { roundTokens } from "../../../../common/rules/chats/format-tokens.ts";
import { describe, h } from "../../../design/elements.ts";
import { spinnerElement } from "../../../design/markup.ts";
import { chatRecordOf } from "../model/chats/selection.ts";
import { fillOnce } from "../model/controls.ts";
import { ownState } from "../model/own-state.ts";
import type { Pane } from "../model/panes.ts";
import { redraw } from "../model/redraw.ts";
import type { PanePart } from "../model/view-part.ts";
import { toggleSidePanel } from "./side-panel.ts";
import { keepTypedNotes } from "./typed-notes.ts";

/**
 * A symbol can't clash with the name of another topic, so only this module can ask for this
 * redraw.
 */
const METER = Symbol("context meter");

/** The chats whose summary is being written. */
const summaries = ownState(() => ({ writing: new Set<string>() }));

/**
 * The button starts hidden and is shown by the first draw that finds a chat. The chat's record
 * gives the figures and the events give the state of writing. Both lead to a redraw, so nothing is
 * measured here.
 */
export const contextMeter: PanePart = {
  slot: "composer-end",
  build: () => [
    h("button", {
      id: "agentContextMeter",
      type: "button",
      class: "t-icon-btn t-icon-btn--sm",
      "aria-haspopup": "dialog",
      "aria-expanded": "false",
      "data-tip-side": "top",
      hidden: true,
    }),
  ],
  bind(pane) {
    const meter = pane.part("agentContextMeter");
    // The id can be taken as given, since the button is hidden while the pane has no chat.
    const prepare = async () =>
      (await import("./context-popover.ts")).prepareContextPopover(meter, pane.chatId!);
    meter.addEventListener("click", () => toggleSidePanel(meter, prepare));
  },
  hears: {
    "chats-deleted"({ chatIds }) {
      // Null drops the unsaved notes, which would otherwise outlive their chat.
      for (const chatId of chatIds) keepTypedNotes(chatId, null);
    },
    context: () => redraw.topic(METER),
    "context-note"({ chatId, writing }) {
      // A set, so the same news twice changes nothing, and chats in other panes keep their own
      // state.
      summaries.writing[writing ? "add" : "delete"](chatId);
      redraw.topic(METER);
    },
  },
  follows: ["composer", METER],
  draw: syncContextMeter,
};

function syncContextMeter(pane: Pane): void {
  const meter = pane.part("agentContextMeter");
  const chat = chatRecordOf(pane.chatId);
  meter.hidden = !chat;
  if (!chat) return;
  const { contextTokens: used, contextWindow: size } = chat;
  const writing = summaries.writing.has(chat.id);
  // Both have to be above zero. This also keeps the division below from dividing by zero.
  const isMeasured = used > 0 && size > 0;
  const figures = isMeasured
    ? `${roundTokens(used)} of ${roundTokens(size)} used`
    : "measured after the next answer";
  describe(meter, `Context: ${writing ? "writing the summary" : figures}`);
  // Only the change between pie and spinner needs new content. The fill is a style on the button,
  // so new figures leave the spinner's turning undisturbed.
  fillOnce(meter, String(writing), () => [
    writing ? spinnerElement("sm") : h("span", { class: "agent-context-pie" }),
  ]);
  // A share from 0 to 1: 50,000 of 200,000 tokens gives 0.250, and 210,000 of 200,000 is held at
  // 1.000.
  meter.style.setProperty("--fill", isMeasured ? Math.min(1, used / size).toFixed(3) : "0");
}
