/** Tells a click on the orb from a drag. The pointer may leave the orb before that is clear. */
import { isSecondClick } from "../../../design/double-click.ts";
import { type OrbArea, type OrbPosition, positionAt } from "./orb-place.ts";

const DRAG_PX = 4;
/** How long after a drag a click is ignored, since the browser sends one at its end. */
const CLICK_AFTER_DRAG_MS = 300;

export interface OrbHands {
  area(): OrbArea;
  moved(position: OrbPosition): void;
  clicked(): void;
  menuAsked(byKeyboard: boolean): void;
}

export function followPointer(orb: HTMLElement, ball: HTMLElement, hands: OrbHands): void {
  let press: { pointer: number; x: number; y: number; ballX: number; ballY: number } | null = null;
  let dragEndedAt = Number.NEGATIVE_INFINITY;
  const isDragging = () => orb.hasAttribute("data-dragging");

  /** The key form and the pill's buttons handle their own clicks. */
  const isControl = ({ target }: Event) =>
    target instanceof Element && target.closest("#agentVoiceKeyForm, #agentVoiceActions") !== null;

  /** The orb captures the pointer at the press, so the event's target is the orb and not the ball. */
  function isOnBall({ target, clientX, clientY }: MouseEvent): boolean {
    if (target instanceof Node && ball.contains(target)) return true;
    const { left, right, top, bottom } = ball.getBoundingClientRect();
    return clientX >= left && clientX <= right && clientY >= top && clientY <= bottom;
  }

  function end(): void {
    press = null;
    if (!isDragging()) return;
    orb.removeAttribute("data-dragging");
    dragEndedAt = performance.now();
  }

  orb.addEventListener("pointerdown", (event) => {
    if (event.button !== 0 || isControl(event)) return;
    const box = ball.getBoundingClientRect();
    const pane = orb.parentElement!.getBoundingClientRect();
    const { pointerId: pointer, clientX: x, clientY: y } = event;
    press = { pointer, x, y, ballX: box.x - pane.x, ballY: box.y - pane.y };
    orb.setPointerCapture(pointer);
  });
  orb.addEventListener("pointermove", ({ pointerId, buttons, clientX, clientY }) => {
    if (press?.pointer !== pointerId) return;
    if (buttons === 0) return end();
    const [byX, byY] = [clientX - press.x, clientY - press.y];
    if (!isDragging() && Math.hypot(byX, byY) < DRAG_PX) return;
    orb.toggleAttribute("data-dragging", true);
    hands.moved(positionAt({ x: press.ballX + byX, y: press.ballY + byY }, hands.area()));
  });
  orb.addEventListener("pointerup", end);
  orb.addEventListener("pointercancel", end);
  orb.addEventListener("click", (event) => {
    if (performance.now() - dragEndedAt < CLICK_AFTER_DRAG_MS || isControl(event)) return;
    if (isOnBall(event) && !isSecondClick(event)) hands.clicked();
  });
  orb.addEventListener("contextmenu", (event) => {
    if (isControl(event)) return;
    event.preventDefault();
    hands.menuAsked(event.detail === 0);
  });
}
