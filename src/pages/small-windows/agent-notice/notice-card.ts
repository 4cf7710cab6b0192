import { setText } from "../../design/elements.ts";
import { restart } from "../../design/motion.ts";
import { buildNotice } from "../../shared/notice.ts";

/** One page shows all cards, one after the other, so each state sets everything. */
export function buildNoticeCard(): HTMLElement {
  const bridge = window.zpAgentNotice;
  const { element: card, title, body, action, close } = buildNotice("Open");
  const isOnClose = ({ target }: MouseEvent) => close.contains(target as Node);

  setText(title, "Tamsel");
  // The page is loaded before its first card, and the window then shows for a moment what it had drawn. So
  // the card is invisible at first. It is laid out all the same, so that its typeface is there in time.
  card.style.visibility = "hidden";
  card.classList.add("t-notice--click");
  card.addEventListener("mousedown", (event) => event.button === 0 && !isOnClose(event) && bridge.press());
  card.addEventListener("click", (event) => (isOnClose(event) ? bridge.dismiss() : bridge.click()));
  card.addEventListener("mouseenter", () => bridge.hover(true));
  card.addEventListener("mouseleave", () => bridge.hover(false));

  bridge.onState((state) => {
    card.style.visibility = "";
    setText(title, state.title || "Tamsel");
    setText(body, state.body);
    setText(action, state.action);
    body.hidden = !state.body;
    card.dataset.tone = state.tone;
    card.classList.remove("is-counting");
    card.classList.toggle("t-notice--stays", state.stays);
    // The close button shows while the card has the focus, as after a click on the last card's button.
    (document.activeElement as HTMLElement | null)?.blur();
  });
  bridge.onCountdown((ms) => {
    card.style.setProperty("--life", `${ms}ms`);
    restart(card, "is-counting");
  });

  const stillness = matchMedia("(prefers-reduced-motion: reduce)");
  stillness.onchange = () => bridge.setReducedMotion(stillness.matches);
  bridge.setReducedMotion(stillness.matches);
  return card;
}
