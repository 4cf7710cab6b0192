/** Allow and Deny, and the form that asks why not. */

import type { ApprovalRow } from "../../../../../common/contract/records/chat-message.ts";
import type { ApprovalAnswer } from "../../../../../common/contract/turns.ts";
import { nameOf } from "../../../../../common/rules/approvals/agent-approvals.ts";
import { h } from "../../../../design/elements.ts";
import { asItRuns } from "../../../../shared/read-first.ts";
import { allowOnceRead, approvalDraft } from "./approval-answer.ts";

export type SendAnswer = (decision: ApprovalAnswer["decision"], message?: string) => unknown;

const SESSION_HINT = "Do not ask again for this kind of action until this chat ends";

export function appendDecision(card: HTMLElement, request: ApprovalRow, send: SendAnswer): void {
  const draft = approvalDraft(request);
  const { row, deny } = buttonsRow(card, request, send, () => switchTo("reason"));
  const { form, field } = reasonForm(request, send, () => switchTo("buttons"));
  card.append(row, form);
  showEither();

  card.addEventListener("keydown", (event) => {
    if (event.key !== "Escape") return;
    // The key must not bubble up to the view, where Escape stops the running turn.
    event.stopPropagation();
    if (!event.isComposing && !draft.sending) switchTo(draft.denying ? "buttons" : "reason");
  });

  function switchTo(part: "buttons" | "reason"): void {
    draft.denying = part === "reason";
    showEither();
    (draft.denying ? field : deny).focus();
  }

  function showEither(): void {
    row.hidden = draft.denying;
    form.hidden = !draft.denying;
  }
}

export function cardButton(label: string, act: () => unknown, look = "", tip?: string): HTMLButtonElement {
  // By the second half of a double click, another card may have moved under the pointer.
  const click = ({ detail }: MouseEvent) => detail < 2 && act();
  return h("button", { type: "button", class: `t-btn t-btn--sm ${look}`, "data-tip": tip, click }, label);
}

function buttonsRow(card: HTMLElement, request: ApprovalRow, send: SendAnswer, askWhy: () => void) {
  const { canSession, sessionHint, sessionRule, denyEnds, isCut } = request;
  const name = nameOf(request.cli);
  const allowLabel = request.cursorRequest === "plan" ? "Approve plan" : "Allow";
  const sessionLabel = `Allow for this chat${sessionRule ? `: ${asItRuns(sessionRule)}` : ""}`;
  const denyHint = denyEnds
    ? `${name} ends its turn when you deny. Your reason goes in your next message.`
    : "Tell the agent no. You can add why.";
  const deny = cardButton(denyLabel(request), askWhy, "agent-approval-deny", denyHint);
  const allowing = isCut
    ? []
    : [
        cardButton(allowLabel, () => send("allow"), "t-btn--primary", "Allow this once"),
        ...(canSession
          ? [cardButton(sessionLabel, () => send("session"), "", sessionHint || SESSION_HINT)]
          : []),
      ];
  const row = h(
    "div",
    { class: "agent-approval-buttons", "aria-busy": String(approvalDraft(request).sending) },
    ...allowing,
    deny,
    allowing.length > 0 && allowOnceRead(card, request, allowing),
    isCut &&
      h("span", { class: "agent-approval-aside" }, "Too long to be shown whole, so it can't be allowed"),
    denyEnds && h("span", { class: "agent-approval-aside" }, `${name} stops its turn if you deny`),
  );
  return { row, deny };
}

function reasonForm(request: ApprovalRow, send: SendAnswer, back: () => void) {
  const draft = approvalDraft(request);
  const name = nameOf(request.cli);
  const deny = () => send("deny", draft.reason.trim());
  const field = h("input", {
    type: "text",
    class: "t-field",
    "aria-label": "Reason for denying",
    placeholder: request.reasonReaches
      ? `Tell ${name} why, or what to do instead (optional)`
      : `Why (optional, kept in this chat; ${name} is only told no)`,
    value: draft.reason,
    input: () => {
      draft.reason = field.value;
    },
    // A Return that is still held down from pressing Deny must leave time to type.
    keydown: ({ key, isComposing, repeat }: KeyboardEvent) =>
      key === "Enter" && !isComposing && !repeat && deny(),
  });
  const form = h(
    "div",
    { class: "agent-approval-buttons" },
    field,
    cardButton(denyLabel(request), deny, "t-btn--destructive"),
    cardButton("Back", back, "t-btn--plain"),
  );
  return { form, field };
}

function denyLabel({ denyEnds }: ApprovalRow): string {
  return denyEnds ? "Deny and stop" : "Deny";
}
