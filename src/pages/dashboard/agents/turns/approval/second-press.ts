/**
 * The agent's next request often comes just where the last card stood. Whoever presses there a second time, with the
 * pointer still at rest, hasn't read it.
 */
import { ownState } from "../../model/own-state.ts";

const READING_MS = 1000;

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
      const rests = Math.hypot(x - lastPress.x, y - lastPress.y) < REST_PX;
      if (rests && lastPress.requestId !== requestId && timeStamp < changedAt + READING_MS) {
        event.preventDefault();
        event.stopPropagation();
      } else cards.lastPress = { requestId, x, y };
    },
    { capture: true },
  );
}
