/** "Meeting detected": offers to take notes, and leaves by itself when its line is full. */
import type { MeetingPrompt } from "../../../common/contract/meeting-pill.ts";
import { busy } from "../../design/busy.ts";
import { h, setText } from "../../design/elements.ts";
import { iconElement } from "../../design/icons.ts";
import { restart } from "../../design/motion.ts";

const USUAL_LIFE_MS = 10_000;

export function buildCallCard(): HTMLElement {
  const bridge = window.zpMeetingPill;
  let state: MeetingPrompt | undefined;

  const title = h("div", { class: "t-notice__title" }, "Meeting detected");
  const body = h("div", { class: "t-notice__body", role: "status" }, "Call in progress");
  const take = h(
    "button",
    { type: "button", class: "t-btn t-btn--sm t-btn--primary", click: takeNotes },
    "Take notes",
  );
  const close = h(
    "button",
    { type: "button", class: "t-notice__close", "aria-label": "Close", click: dismiss },
    iconElement("x", 12),
  );
  const fill = h("span", { class: "t-notice__fill", animationend: expire });
  const card = h(
    "main",
    { class: "t-notice" },
    h("span", { class: "t-notice__icon" }, h("img", { src: "/icon.svg", alt: "" })),
    h("div", { class: "t-notice__text" }, title, body),
    take,
    close,
    h("span", { class: "t-notice__life" }, fill),
  );

  function count(): void {
    const { durationMs = 0 } = state ?? {};
    card.style.setProperty("--life", `${durationMs > 0 ? durationMs : USUAL_LIFE_MS}ms`);
    restart(card, "is-counting");
  }

  function expire(): void {
    card.classList.remove("is-counting");
    void bridge.expire();
  }

  /** On success the main process takes the card away. */
  async function takeNotes(): Promise<void> {
    card.classList.remove("is-counting", "is-error");
    const answer = await busy(take, () => bridge.start().catch(() => null));
    // `busy` answers undefined to a second press while the first one still runs.
    if (answer === undefined || answer?.ok) return;
    setText(body, answer?.error || "Couldn't start the notes. Try again.");
    card.classList.add("is-error");
    count();
  }

  function dismiss(): void {
    card.classList.remove("is-counting");
    void bridge.dismiss();
  }

  bridge.onState((next) => {
    state = next;
    setText(title, next.title || "Meeting detected");
    setText(body, next.subtitle || "Call in progress");
    card.classList.remove("is-error");
    count();
  });
  return card;
}
