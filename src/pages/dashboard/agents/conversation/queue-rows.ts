/** The waiting messages at the foot of the conversation. Rows are kept, so a streaming answer never disturbs a press. */
import { isSecondClick } from "../../../design/double-click.ts";
import { h, setText } from "../../../design/elements.ts";
import { iconElement } from "../../../design/icons.ts";
import { changedLate } from "../../../design/late-change.ts";
import { spinnerElement } from "../../../design/markup.ts";
import { productEvent } from "../../../shared/product-events.ts";
import { focusComposer } from "../model/chats/message-box.ts";
import { fillOnce } from "../model/controls.ts";
import type { Pane } from "../model/panes.ts";
import { takeBackThen } from "../model/sending/join-turn.ts";
import { editQueued, removeQueued } from "../model/sending/queue.ts";
import { steerTo } from "../model/sending/stop-answering.ts";
import type { PanePart } from "../model/view-part.ts";
import { isParked, isWriting, queueFor, steeredTo } from "../model/work/send-state.ts";
import type { ComposerMessage } from "../model/work/unsent.ts";
import { viewOf } from "./pane-view.ts";

const STATUSES = {
  steering: { words: "Stopping the agent to send this", spins: true },
  joining: { words: "Sent", spins: true },
  asking: { words: "Checking if this can be answered now", spins: true },
  held: { words: "Not sent yet", spins: false },
  waiting: { words: "Waits until the agent finishes", spins: false },
};

type Status = keyof typeof STATUSES;

export const queuedMessages: PanePart = { follows: ["composer"], draw: renderQueue };

/** The node that the conversation keeps as the last child of its message list. */
export function duringWorkBlock(list: HTMLElement): HTMLElement {
  return (
    blockIn(list) ??
    list.appendChild(h("div", { class: "agent-during-work", "aria-live": "polite", hidden: true }))
  );
}

export function renderQueue(pane: Pane): void {
  const block = blockIn(viewOf(pane).column);
  if (!block) return;
  const chatId = pane.chatId ?? "";
  const sameChat = block.dataset.chatId === chatId;
  if (!sameChat) {
    block.dataset.chatId = chatId;
    block.replaceChildren();
  }

  const queue = queueFor(chatId);
  const rows = new Map(standingRows(block).map((row) => [row.dataset.id, row]));
  for (const [id, row] of rows) if (!queue.some((message) => message.id === id)) leaveQueuedRow(block, row);
  for (const [place, message] of queue.entries()) {
    const row = rows.get(message.id) ?? queuedRow(chatId, message, sameChat);
    const there = standingRows(block)[place] ?? null;
    if (there !== row) block.insertBefore(row, there);
    paintQueuedStatus(row, statusOf(chatId, message), { stopsAgent: isWriting(chatId) });
  }
  block.hidden = block.childElementCount === 0;
}

/** Not searched for: a long chat has tens of thousands of elements before it. */
function blockIn({ lastElementChild: last }: HTMLElement): HTMLElement | null {
  return last instanceof HTMLElement && last.classList.contains("agent-during-work") ? last : null;
}

function standingRows(block: HTMLElement): HTMLElement[] {
  return [...block.querySelectorAll<HTMLElement>(":scope > :not(.is-leaving)")];
}

function statusOf(chatId: string, message: ComposerMessage): Status {
  if (steeredTo(chatId) === message) return "steering";
  if (message.joining) return "joining";
  if (message.asking) return "asking";
  return isParked(message) ? "held" : "waiting";
}

function queuedRow(chatId: string, message: ComposerMessage, entering: boolean): HTMLElement {
  const files = message.attachments.length;
  const remove = () => {
    if (!removeQueued(chatId, message)) return;
    productEvent("agent_queue_changed", { operation: "remove", queue_depth: queueFor(chatId).length });
  };
  const sendNow = () => {
    // The button is about to be disabled, and would lose the focus.
    focusComposer();
    void steerTo(chatId, message);
  };
  const action = (name: string, act: () => unknown, tip: string, content: Node | string) => {
    // By the second click, the next message may have moved up to the pointer.
    const click = (event: MouseEvent) => isSecondClick(event) || act();
    const props = { type: "button", class: `agent-queued__action ${name}`, "data-tip": tip, click } as const;
    return h("button", props, content);
  };

  const bin = action(
    "agent-queued__remove",
    () => takeBackThen(chatId, message, remove),
    "Remove this message",
    iconElement("trash", 14),
  );
  bin.ariaLabel = "Remove this message";
  return h(
    "div",
    { class: entering ? "agent-queued t-enter" : "agent-queued", "data-id": message.id },
    h(
      "div",
      { class: "agent-queued__bubble" },
      h("p", { class: "agent-queued__text" }, message.text || "(attachments only)"),
      files > 0 &&
        h("p", { class: "agent-queued__files" }, `${files} ${files === 1 ? "file" : "files"} attached`),
    ),
    h(
      "div",
      { class: "agent-queued__line" },
      h("span", { class: "agent-queued__status", role: "status" }),
      action("agent-queued__send", sendNow, "", "Send now"),
      action(
        "agent-queued__edit",
        () => takeBackThen(chatId, message, () => editQueued(chatId, message)),
        "Put this back in the composer to edit",
        "Edit",
      ),
      bin,
    ),
  );
}

function paintQueuedStatus(row: HTMLElement, status: Status, { stopsAgent }: { stopsAgent: boolean }): void {
  const { words, spins } = STATUSES[status];
  fillOnce(row.querySelector<HTMLElement>(".agent-queued__status")!, status, () => [
    spins ? spinnerElement("sm") : iconElement("steer", 12),
    words,
  ]);
  for (const name of Object.keys(STATUSES)) row.classList.toggle(`is-${name}`, name === status);

  const send = row.querySelector<HTMLButtonElement>(".agent-queued__send")!;
  send.disabled = status === "steering";
  send.ariaBusy = String(send.disabled);
  const tip = stopsAgent ? "Stop the agent's current work and send this now" : "Send this to the agent now";
  send.dataset.tip = send.disabled ? words : tip;
  setText(send, send.disabled ? "Sending" : "Send now");
}

function leaveQueuedRow(block: HTMLElement, row: HTMLElement): void {
  // The next message's buttons move up to where this one's were.
  changedLate(block);
  if (row.contains(document.activeElement)) focusComposer();
  row.inert = true;
  row.classList.remove("t-enter");
  row.classList.add("is-leaving");

  // Without motion there is nothing to wait for.
  void Promise.allSettled(row.getAnimations().map(({ finished }) => finished)).then(() => {
    row.remove();
    block.hidden = block.childElementCount === 0;
  });
}
