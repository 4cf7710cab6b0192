import { h } from "../../design/elements.ts";
import { here } from "../../shared/platform-words.ts";

/** Shown before the first meeting: what will happen when a call starts. */
export function firstPage(recordNow: HTMLElement): HTMLElement {
  return h(
    "div",
    { class: "meetings-first", hidden: true },
    h(
      "figure",
      {},
      h(
        "div",
        { class: "t-notice", "aria-hidden": "true" },
        h("span", { class: "t-notice__icon" }, h("img", { src: "/icon.svg", alt: "" })),
        h(
          "div",
          { class: "t-notice__text" },
          h("div", { class: "t-notice__title" }, "Meeting detected"),
          h("div", { class: "t-notice__body" }, "Zoom · Weekly sync"),
        ),
        h("span", { class: "t-btn t-btn--sm t-btn--secondary" }, "Take notes"),
      ),
      h("figcaption", {}, "This appears in the corner of your screen when a call starts."),
    ),
    h("h2", {}, "No meetings yet"),
    h(
      "p",
      {},
      here(
        "Join a call in Zoom, Google Meet, Teams or Slack and Tamsel offers to take notes. You get a transcript, made on this Mac. When you ask for them, your agent writes a summary and the action items.",
      ),
    ),
    recordNow,
  );
}
