/**
 * The agent's next request often comes just where the last card stood. Whoever presses there a second time, with the
 * pointer still at rest, hasn't read it.
 */
import { ownState } from "../../model/own-state.ts";

const READING_MS = 1000;

/** Whoever writes looks up from the keys later than whoever points at a card. */
const LOOKING_UP_MS = 2000;

/** A hand that rests on a mouse isn't quite still. */
const REST_PX = 8;

const cards = ownState(() => ({
  seen: new Set<string>(),
  /** When a card last came or went, and the others may have moved. */
  changedAt: Number.NEGATIVE_INFINITY,
  lastPress: { requestId: "", x: 0, y: 0 },
}));

export function cardsChange(): void {
  cards.changedAt = performance.now();
  if (cards.lastPress.requestId) showWait();
}

/** Whether a card has come that somebody at the keys may not have seen yet. */
export function isUnexpected(): boolean {
  return performance.now() < cards.changedAt + LOOKING_UP_MS;
}

/** While a press by the resting pointer would do nothing, the buttons look like it. */
function showWait(): void {
  const rest = cards.changedAt + READING_MS - performance.now();
  endWait();
  if (rest <= 0) return;
  document.body.classList.add("has-new-approval");
  window.addEventListener("pointermove", endWaitOnMove);
  setTimeout(showWait, rest);
}

function endWaitOnMove({ clientX, clientY }: PointerEvent): void {
  if (!restsAt(clientX, clientY)) endWait();
}

function endWait(): void {
  document.body.classList.remove("has-new-approval");
  window.removeEventListener("pointermove", endWaitOnMove);
}

function restsAt(x: number, y: number): boolean {
  return Math.hypot(x - cards.lastPress.x, y - cards.lastPress.y) < REST_PX;
}

export function dropSecondPress(card: HTMLElement, requestId: string): void {
  if (!cards.seen.has(requestId)) cardsChange();
  cards.seen.add(requestId);
  card.addEventListener(
    "click",
    (event) => {
      const { detail, clientX: x, clientY: y, timeStamp } = event;
      // A key on the button was aimed at it.
      if (detail === 0) return;
      const { lastPress, changedAt } = cards;
      if (restsAt(x, y) && lastPress.requestId !== requestId && timeStamp < changedAt + READING_MS) {
        event.preventDefault();
        event.stopPropagation();
      } else cards.lastPress = { requestId, x, y };
    },
    { capture: true },
  );
}
