/** An agent's request to act: a card while it waits for the user, and one quiet line ever after. */
import type { OpenedChat } from "../../../../../common/contract/records/chat.ts";
import type {
  ApprovalMessage,
  ApprovalRow,
  ChatMessage,
} from "../../../../../common/contract/records/chat-message.ts";
import { nameOf } from "../../../../../common/rules/approvals/agent-approvals.ts";
import { h } from "../../../../design/elements.ts";
import { type IconName, iconElement } from "../../../../design/icons.ts";
import { asItRuns } from "../../../../shared/read-first.ts";
import { focusComposer } from "../../model/chats/message-box.ts";
import type { Pane } from "../../model/panes.ts";
import { redraw } from "../../model/redraw.ts";
import { state } from "../../model/state.ts";
import type { ViewPart } from "../../model/view-part.ts";
import { agentStopsItself } from "../../model/work/chat-work.ts";
import { answerApproval, isBeingAnswered, TEXT, waitingApprovals } from "./approval-answer.ts";
import { appendDecision, type SendAnswer } from "./approval-decision.ts";
import { approvalDetail, approvalSubject, approvalTitle, spokenApproval } from "./approval-detail.ts";
import { questionForm } from "./approval-questions.ts";

const KIND_ICONS: Record<ApprovalRow["kind"], IconName> = {
  command: "terminal",
  create: "diff",
  edit: "diff",
  fetch: "globe",
  search: "globe",
  other: "bolt",
};

const APPROVAL_DONE: Partial<Record<ApprovalRow["state"], [IconName, string]>> = {
  allow: ["check", "Allowed"],
  session: ["check", "Allowed for this chat"],
  deny: ["x", "Denied"],
  cancel: ["stop", "Not answered, the turn was stopped"],
  stopped: ["stop", "Not answered, the turn was stopped"],
  changed: ["warning", "Asked again, because a file was changed"],
};

/** The card itself is drawn as its kind of message. While one waits, the empty message box says how to answer it. */
export const approvalCards: ViewPart = {
  hears: { "message-added": redrawPlaceholder, "message-update": redrawPlaceholder },
};

export function approvalNode({ approval }: ApprovalMessage, chat: OpenedChat): HTMLElement {
  const waits = approval.state === "waiting" && waitingApprovals(chat).includes(approval);
  return waits ? approvalCard(approval, chat.id) : approvalDoneLine(approval);
}

/** A card never takes the focus by itself. The user may be typing, and their next key would answer it. */
function approvalCard(request: ApprovalRow, chatId: string): HTMLElement {
  const detail = approvalDetail(request);
  const card = h(
    "fieldset",
    {
      class: "agent-approval",
      "aria-label": spokenApproval(request, detail),
      "data-request-id": request.requestId,
      disabled: isBeingAnswered(request),
    },
    h(
      "div",
      { class: "agent-approval-head" },
      iconElement(KIND_ICONS[request.kind]),
      h("span", { class: "agent-approval-title" }, approvalTitle(request)),
      h("span", { class: "agent-approval-waiting" }, iconElement("clock", 14), "Waiting for you"),
    ),
    ...detail,
  );

  const send: SendAnswer = async (decision, message) => {
    if (isBeingAnswered(request)) return;
    const taken = await answerApproval({ id: chatId }, request, decision, message);
    // "Deny and stop" leaves what waits to the user, as Stop does.
    if (taken && decision === "deny" && request.denyEnds) agentStopsItself(chatId, "held");
    // The focus goes with the card that was pressed, whether that is drawn anew or becomes a line.
    redraw.now();
    if (document.activeElement !== document.body && !card.contains(document.activeElement)) return;
    if (!taken) focusCard(request);
    else if (state.activeChatId === chatId) focusComposer();
  };
  if (request.cursorRequest === "question") card.append(...questionForm(request, send));
  else appendDecision(card, request, send);
  return card;
}

/**
 * Moves the focus from the message box to a card that waits. Returns whether there is one. The card's text
 * comes before its buttons: if the card has only just come, the next key was meant for something else.
 */
export function goToOpenCard(pane: Pane): boolean {
  const card = pane.part("agentChatMessages").querySelector(".agent-approval:enabled");
  const stops = card?.querySelectorAll<HTMLElement>(`${TEXT}, .t-choice, .agent-approval-buttons > :enabled`);
  const first = [...(stops ?? [])].find((stop) => stop.checkVisibility());
  first?.focus();
  return first !== undefined;
}

/** Never focuses Allow: after a denial that failed, a second Return would then say the opposite. */
function focusCard({ requestId }: ApprovalRow): void {
  const card = document.querySelector(`.agent-approval[data-request-id="${CSS.escape(requestId)}"]`);
  const controls = card?.querySelectorAll<HTMLElement>("input, .agent-approval-deny, .t-choice") ?? [];
  [...controls].find((control) => control.checkVisibility())?.focus();
}

/** What became of a request that no longer waits. */
export function answerWords({ state, cli, cursorRequest, sessionRule }: ApprovalRow): string {
  if (cursorRequest === "question" && state === "allow") return "Answered";
  if (state === "session" && sessionRule) return `Allowed for this chat: ${asItRuns(sessionRule)}`;
  return APPROVAL_DONE[state]?.[1] ?? `${nameOf(cli)} stopped before this was answered`;
}

function approvalDoneLine(request: ApprovalRow): HTMLElement {
  const isQuestion = request.cursorRequest === "question";
  const [icon] = APPROVAL_DONE[request.state] ?? ["warning"];
  const subject = approvalSubject(request) || request.title;
  // A question's reason is its answer as data.
  const reason = isQuestion ? "" : request.reason;
  return h(
    "div",
    { class: "agent-approval-done", "data-state": request.state },
    iconElement(icon, 14),
    h("span", {}, answerWords(request)),
    subject ? h("code", {}, subject) : null,
    reason ? h("q", {}, reason) : null,
  );
}

function redrawPlaceholder({ message }: { message: ChatMessage }): void {
  if (message.kind === "approval") redraw.composer();
}
