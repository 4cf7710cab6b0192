/*
 * Builds the page's single notice card and links it to window.zpAgentNotice in both directions.
 * Mouse actions go out as press, click, dismiss and hover; state and countdown pushes come in and
 * repaint the same nodes, which the closures keep, so the tree is never rebuilt. A state ends the
 * running countdown, and a countdown push starts the next one.
 */
import { h, setText } from "../../design/elements.ts";
import { iconElement } from "../../design/icons.ts";
import { restart } from "../../design/motion.ts";

/** The page is used for one card after the other, so each state sets everything. */
export function buildNoticeCard(): HTMLElement {
  const bridge = window.zpAgentNotice;
  const title = h("div", { class: "t-notice__title" }, "Tamsel");
  const body = h("div", { class: "t-notice__body" });
  const action = h("button", { type: "button", class: "t-btn t-btn--sm t-btn--secondary" }, "Open");
  const close = h(
    "button",
    { type: "button", class: "t-notice__close", "aria-label": "Close" },
    iconElement("x", 12),
  );
  // contains() is true for the button itself and for the icon inside it, so a click that lands on
  // the drawing still counts as closing.
  const isOnClose = ({ target }: MouseEvent) => close.contains(target as Node);

  const card = h(
    "main",
    {
      class: "t-notice t-notice--click",
      mousedown: (event: MouseEvent) => event.button === 0 && !isOnClose(event) && bridge.press(),
      // The action button has no handler of its own: its click bubbles up to here and counts as a
      // click on the card.
      click: (event: MouseEvent) => (isOnClose(event) ? bridge.dismiss() : bridge.click()),
      mouseenter: () => bridge.hover(true),
      mouseleave: () => bridge.hover(false),
    },
    h(
      "span",
      { class: "t-notice__icon" },
      h("img", { src: "/icon.svg", alt: "" }),
      h("span", { class: "t-notice__badge" }),
    ),
    h("div", { class: "t-notice__text" }, title, body),
    action,
    close,
    h("span", { class: "t-notice__life" }, h("span", { class: "t-notice__fill" })),
  );

  bridge.onState((state) => {
    setText(title, state.title || "Tamsel");
    setText(body, state.body);
    setText(action, state.action);
    body.hidden = !state.body;
    card.dataset.tone = state.tone;
    // A countdown has to come after its state, because a later state takes the class off again.
    card.classList.remove("is-counting");
    card.classList.toggle("t-notice--stays", state.stays);
    // A button that was clicked on the last card would keep the close button showing.
    (document.activeElement as HTMLElement | null)?.blur();
  });
  bridge.onCountdown((ms) => {
    // Set before the restart, so the new run has the new length: 5000 becomes "5000ms".
    card.style.setProperty("--life", `${ms}ms`);
    restart(card, "is-counting");
  });

  const stillness = matchMedia("(prefers-reduced-motion: reduce)");
  stillness.onchange = () => bridge.setReducedMotion(stillness.matches);
  // onchange tells only of later changes, so the present value is sent once by hand.
  bridge.setReducedMotion(stillness.matches);
  return card;
}
