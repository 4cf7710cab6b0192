/** The send arrow and the stop square. Drawn on every key, so it reads nothing but the page's own state. */

import type { StopScope } from "../../../../common/contract/turns.ts";
import { cliOf } from "../../../../common/rules/clis/agent-clis.ts";
import { isSecondClick } from "../../../design/double-click.ts";
import { describe, h } from "../../../design/elements.ts";
import { iconElement } from "../../../design/icons.ts";
import { changedJustBefore, changedLate } from "../../../design/late-change.ts";
import { spinnerElement } from "../../../design/markup.ts";
import { messageBox, readComposer } from "../model/chats/message-box.ts";
import { chatRecordOf } from "../model/chats/selection.ts";
import type { Pane } from "../model/panes.ts";
import { stopAnswering } from "../model/sending/stop-answering.ts";
import type { PanePart } from "../model/view-part.ts";
import { workOf } from "../model/work/chat-work.ts";
import { isAnswering, isStopping, isWriting, processesToStop } from "../model/work/send-state.ts";
import { syncComposerPlaceholder } from "./placeholder.ts";
import { composerIsEmpty } from "./take-composer.ts";

/** For this long after the end of an answer, a press may still be meant for Stop. */
const STOP_AGAIN_MS = 1000;

/** The button that the user has pressed last in a pane, unless they have written since. */
const pressedLast = new WeakMap<Pane, Element>();

export const sendButton: PanePart = {
  slot: "composer-end",
  build: () => [
    h(
      "span",
      { id: "agentSendSlot", class: "agent-send-slot" },
      h(
        "button",
        { id: "agentSendBtn", type: "submit", class: "t-send agent-send" },
        iconElement("arrow-up"),
      ),
      h(
        "button",
        { id: "agentStopBtn", type: "button", class: "t-send agent-stop", hidden: true },
        spinnerElement("sm"),
      ),
    ),
  ],
  bind(pane) {
    const [arrow, square] = [pane.part("agentSendBtn"), pane.part("agentStopBtn")];
    messageBox(pane).addEventListener("input", () => {
      pressedLast.delete(pane);
      syncSendButton(pane);
    });
    arrow.addEventListener("click", () => pressedLast.set(pane, arrow));
    square.addEventListener("click", (event) => {
      // The first click has sent the message, and has put the square where the arrow was.
      if (isSecondClick(event)) return;
      pressedLast.set(pane, square);
      void stopAnswering(pane.chatId ?? "", square.dataset.ends as StopScope);
    });
    // Further quick presses are still meant for the Stop that they began with.
    for (const button of [arrow, square])
      button.addEventListener("pointerdown", ({ timeStamp }) => {
        if (pressedLast.get(pane) === square && changedJustBefore(timeStamp, button))
          changedLate(button, STOP_AGAIN_MS);
      });
  },
  follows: ["composer", "whole", "changed"],
  draw: syncSendButton,
};

function syncSendButton(pane: Pane): void {
  const chatId = pane.chatId ?? "";
  const empty = composerIsEmpty(pane);
  const canStop = isAnswering(chatId) || processesToStop(chatId);
  const stopping = canStop && isStopping(chatId);
  const queueing = isWriting(chatId) && !empty;

  const arrow = pane.part("agentSendBtn");
  present(pane, arrow, {
    shown: !(canStop && empty),
    live: !empty && !readComposer(pane).pastes.some(({ saving }) => saving),
  });
  arrow.classList.toggle("is-queueing", queueing);
  describe(arrow, queueing ? "Send. A question is answered now, a task waits its turn" : "Send");

  const square = pane.part("agentStopBtn");
  // The arrow comes to where the square was, and a press meant for that would send half a message.
  if (!square.hidden && !canStop) changedLate(arrow, STOP_AGAIN_MS);
  const jobs = stopping || isWriting(chatId) ? 0 : (workOf(chatId).processes?.jobs.length ?? 0);
  const ends: StopScope = jobs > 0 ? "all" : "answer";
  // A press that was meant for the answer would end a job of hours.
  if (square.dataset.ends !== ends) changedLate(square, ends === "all" ? STOP_AGAIN_MS : 0);
  square.dataset.ends = ends;
  // The square comes to where the arrow was. Whoever has written a message, or has just pressed Send, still means the arrow.
  const meant = pressedLast.get(pane) ?? (empty ? square : arrow);
  if (square.hidden && canStop && ends === "answer" && meant === arrow) changedLate(square);
  present(pane, square, { shown: canStop, live: !stopping });
  square.classList.toggle("is-working", !stopping);
  square.ariaBusy = String(stopping);
  describe(square, stopping ? "Stopping..." : stopTitle(chatId, jobs));

  syncComposerPlaceholder(pane);
}

/** When the focused button is hidden or disabled, the focus moves to the message box. */
function present(
  pane: Pane,
  button: HTMLButtonElement,
  { shown, live }: { shown: boolean; live: boolean },
): void {
  if (!(shown && live) && document.activeElement === button) messageBox(pane).focus();
  button.hidden = !shown;
  button.disabled = !live;
}

function stopTitle(chatId: string, jobs: number): string {
  const title = ["Stop answering", "Stop process"][jobs] ?? "Stop processes in this chat";
  const taken = helpersStoppedToo(chatId);
  if (taken === 0) return title;
  return `${title}. This also stops its ${taken === 1 ? "background agent" : `${taken} background agents`}`;
}

/**
 * How many helpers Stop ends too. Those of Claude and Grok end with the turn whose process they work in.
 */
function helpersStoppedToo(chatId: string): number {
  const cli = cliOf(chatRecordOf(chatId)?.coderChoiceId ?? "");
  if (cli !== "claude" && cli !== "grok") return 0;
  return workOf(chatId).background.filter(({ shell, inTurn }) => !shell && inTurn).length;
}
