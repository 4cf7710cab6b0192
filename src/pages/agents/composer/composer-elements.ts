/** The composer's elements, empty. The drawing functions fill them from the state. */
import { h } from "../../../design/elements.ts";
import { iconElement, inlineIconElement } from "../../../design/icons.ts";
import { spinnerElement } from "../../../design/markup.ts";
import { element } from "../model/frame.ts";

/**
 * Only the send button has the type "submit", so it alone goes through the form's submit event;
 * the others are plain buttons that need click handlers. The form, the microphone, the stop button
 * and the bolts start hidden until something shows them.
 */
export function buildComposer(): HTMLFormElement {
  return h(
    "form",
    { id: "agentComposer", class: "t-composer agent-composer", hidden: true },
    h("textarea", { id: "agentComposerInput", rows: 1, "aria-label": "Message", autocomplete: "off" }),
    h(
      "div",
      { class: "t-composer__bar" },
      chip(
        "agentModelBtn",
        { "aria-haspopup": "dialog", "data-role": "agent" },
        h("span", { id: "agentModelMark", class: "agent-chip__icon" }),
        h("span", { id: "agentModelLabel", class: "agent-chip__label" }),
        h("span", { id: "agentModelLevel", class: "agent-chip__level" }),
        bolt("agentModelFast"),
        iconElement("chevron-down", 12, "agent-chip__caret"),
      ),
      chip(
        "agentReviewerBtn",
        { "aria-haspopup": "dialog", "data-role": "reviewer" },
        iconElement("search", 14),
        h("span", { id: "agentReviewerLabel", class: "agent-chip__label" }),
        bolt("agentReviewerFast"),
      ),
      chip("agentModeBtn", { "aria-haspopup": "menu" }),
      chip("agentApprovalBtn", { "aria-haspopup": "menu" }),
      h("span", { class: "agent-composer__gap" }),
      h(
        "button",
        { id: "agentDictateBtn", type: "button", class: "t-mic", hidden: true },
        iconElement("mic"),
      ),
      h(
        "span",
        { id: "agentSendSlot", class: "agent-send-slot" },
        h(
          "button",
          { id: "agentSendBtn", type: "submit", class: "t-send agent-send" },
          iconElement("arrow-up"),
        ),
        h(
          "button",
          { id: "agentStopBtn", type: "button", class: "t-send agent-stop", hidden: true },
          spinnerElement("sm"),
        ),
      ),
    ),
  );
}

/** A part of the composer in the pane being drawn. */
export function part<Found extends HTMLElement = HTMLButtonElement>(id: string): Found {
  // Neither the "!" nor the type is checked when this runs: a wrong id fails at the caller's first
  // use. The default type suits the buttons, and other elements name theirs, as in
  // part<HTMLFormElement>("agentComposer").
  return element<Found>(id)!;
}

/** Names a control for the pointer and for assistive technology. */
export function describe(control: HTMLElement, tip: string, spoken = tip): void {
  // Compared first, so a redraw with the same words leaves the attributes untouched. Without a
  // spoken text, the tip serves for both.
  if (control.dataset.tip !== tip) control.dataset.tip = tip;
  if (control.ariaLabel !== spoken) control.ariaLabel = spoken;
}

/** Builds an element's content only when it is to show something else, so a press on it is never lost. */
export function fillOnce(holder: HTMLElement, showing: string, build: () => (Node | string)[]): void {
  // The showing text has to name everything that build depends on. If it is "a" on two calls in a
  // row, the second returns before build runs, and a difference in what build would make goes
  // unseen.
  if (holder.dataset.showing === showing) return;
  holder.dataset.showing = showing;
  holder.replaceChildren(...build());
}

function chip(id: string, marks: Record<string, string>, ...children: Node[]): HTMLButtonElement {
  // The fixed marks come after the caller's, so each chip starts as closed whatever marks it was
  // given.
  const popup = { ...marks, "aria-expanded": "false", "data-tip-side": "top" };
  return h("button", { id, type: "button", class: "agent-chip", ...popup }, ...children);
}

function bolt(id: string): HTMLElement {
  // The id is on the outer span, so hiding that takes the icon with it.
  return h("span", { id, class: "agent-chip__bolt", hidden: true }, inlineIconElement("bolt", 12));
}
