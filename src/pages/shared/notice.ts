/** The card of a small window in a corner: the product's mark, a title and a line, and a button. */
import { h } from "../design/elements.ts";
import { iconElement } from "../design/icons.ts";

export function productMark(): HTMLElement {
  return h(
    "span",
    { class: "t-notice__icon" },
    h("img", { src: "/icon.svg", alt: "" }),
    h("span", { class: "t-notice__badge" }),
  );
}

export function buildNotice(actionLabel: string) {
  const title = h("div", { class: "t-notice__title" });
  const body = h("div", { class: "t-notice__body" });
  const action = h("button", { type: "button", class: "t-btn t-btn--sm t-btn--secondary" }, actionLabel);
  const close = h(
    "button",
    { type: "button", class: "t-notice__close", "aria-label": "Close" },
    iconElement("x", 12),
  );
  const element = h(
    "main",
    { class: "t-notice" },
    productMark(),
    h("div", { class: "t-notice__text" }, title, body),
    action,
    close,
    h("span", { class: "t-notice__life" }, h("span", { class: "t-notice__fill" })),
  );
  return { element, title, body, action, close };
}
