/** A question with its answer, the agent's steps, and the requests that the agent waits with. */
import type { ApprovalRow } from "../../../../common/contract/records/chat-message.ts";
import { isSecondClick } from "../../../design/double-click.ts";
import { h } from "../../../design/elements.ts";
import { iconButton } from "../../../design/icon-button.ts";
import { iconElement } from "../../../design/icons.ts";
import { copyDictation } from "../../../shared/clipboard.ts";
import { showToast } from "../../../shared/toast.ts";
import { allowOnceRead, approvalDetail, spokenApproval } from "../../agents/index.ts";
import type { AskHome, AskTurn, Thread } from "./threads.ts";

export interface TurnParts {
  renderMarkdown: AskHome["renderMarkdown"];
  answerApproval(request: ApprovalRow, decision: "allow" | "deny"): Promise<boolean>;
  openInAgents(): void;
}

/** `running` is the thread, but only while it answers this turn. */
export function turnElement(turn: AskTurn, running: Thread | null, parts: TurnParts): HTMLElement {
  const { question, steps, answer, error } = turn;
  const { live = "", approvals = [] } = running ?? {};
  return h(
    "section",
    { class: "meeting-ask-turn" },
    h("p", { class: "meeting-ask-question" }, question),
    ...steps.map((step) => h("p", { class: "meeting-ask-step" }, iconElement("check", 12), step)),
    answer ? markdown(answer, parts) : null,
    live ? markdown(live, parts, true) : null,
    ...approvals.map((request) => approvalCard(request, parts)),
    running && !live && approvals.length === 0 ? workingDots() : null,
    error ? h("p", { class: "meeting-ask-error", role: "alert" }, error) : null,
    answer && !running
      ? h(
          "div",
          { class: "meeting-ask-buttons" },
          iconButton("copy", "Copy", () => copyAnswer(answer)),
          iconButton("external", "Open in Agents", parts.openInAgents),
        )
      : null,
  );
}

function markdown(
  text: string,
  { renderMarkdown, openInAgents }: TurnParts,
  isStreaming = false,
): HTMLElement {
  function showLink({ target }: MouseEvent): void {
    // The link opens in the preview column of the Agents view.
    if (target instanceof Element && target.closest(".agent-md-link, .agent-md-path")) openInAgents();
  }
  return h("div", { class: "agent-msg-text", click: showLink }, renderMarkdown(text, isStreaming));
}

/** The card for something that the agent may not do without the user, such as writing a file. */
function approvalCard(request: ApprovalRow, { answerApproval, openInAgents }: TurnParts): HTMLElement {
  const button = (label: string, look: string, click: () => unknown) =>
    h(
      "button",
      {
        type: "button",
        class: `t-btn t-btn--sm ${look}`,
        click: (event) => isSecondClick(event) || void click(),
      },
      label,
    );
  async function answer(decision: "allow" | "deny"): Promise<void> {
    if (!(await answerApproval(request, decision)))
      showToast("Tamsel could not send your answer. Try again.", "error");
  }
  const detail = approvalDetail(request);
  const card = h(
    "div",
    { class: "t-card meeting-ask-approval", role: "group", "aria-label": spokenApproval(request, detail) },
    h("b", {}, request.title || "Approve an action"),
    ...detail,
  );
  const allow = request.isCut ? null : button("Allow", "t-btn--primary", () => answer("allow"));
  card.append(
    h(
      "div",
      {},
      allow,
      button("Deny", "", () => answer("deny")),
      button("See it in Agents", "t-btn--plain", openInAgents),
      allow && allowOnceRead(card, request, [allow]),
    ),
  );
  return card;
}

function workingDots(): HTMLElement {
  return h(
    "p",
    { class: "meeting-ask-dots", role: "status", "aria-label": "Working" },
    h("i"),
    h("i"),
    h("i"),
  );
}

async function copyAnswer(text: string): Promise<void> {
  if (!(await copyDictation(text, "Answer copied"))) showToast("Could not copy. Try again.", "error");
}
