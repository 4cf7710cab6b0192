/** Two light ways to report an outcome. */
import { h } from "./elements.ts";
import { type IconName, iconElement, inlineIconElement } from "./icons.ts";
import { after, settle } from "./motion.ts";

const SHOWN_MS = 1700;
const FADING_MS = 400;

/** A quiet toast, for an action that has no other visible result. */
export function hud(
  text: string,
  { icon = "check", container = document.body }: { icon?: IconName; container?: HTMLElement } = {},
): HTMLElement {
  const toast = h("div", { class: "t-hud", role: "status" }, iconElement(icon), h("span", {}, text));
  container.append(toast);
  settle(toast);
  requestAnimationFrame(() => toast.classList.add("is-on"));
  after(SHOWN_MS, () => {
    toast.classList.remove("is-on");
    after(FADING_MS, () => toast.remove());
  });
  return toast;
}

/** Writes the result next to the control that caused it. It stays until the page clears the slot. */
export function inlineResult(slot: Element, text: string, { error = false } = {}): HTMLElement {
  const result = h(
    "span",
    { class: error ? "t-inline-err" : "t-inline-ok", role: "status" },
    error ? iconElement("warning", 14) : inlineIconElement("check", 14),
    h("span", {}, text),
  );
  slot.replaceChildren(result);
  return result;
}
