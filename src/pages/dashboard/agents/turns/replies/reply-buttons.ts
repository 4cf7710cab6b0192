/** An agent's question as buttons: its options, or a yes and a no. */
import type { OpenedChat } from "../../../../../common/contract/records/chat.ts";
import { type ChoiceOption, parseChoices } from "../../../../../common/rules/answers/agent-choices.ts";
import { asksYesOrNo, replyToReview } from "../../../../../common/rules/answers/quick-replies.ts";
import { isOwnWords } from "../../../../../common/rules/chats/turns.ts";
import { h } from "../../../../design/elements.ts";
import { iconElement } from "../../../../design/icons.ts";
import { hasCommandKey } from "../../../../shared/key-presses.ts";
import { productEvent } from "../../../../shared/product-events.ts";
import { focusComposer } from "../../model/chats/message-box.ts";
import { chatBodyOf } from "../../model/chats/selection.ts";
import { TURN_ID_PREFIX } from "../../model/frame.ts";
import { ownState } from "../../model/own-state.ts";
import { focusedPane } from "../../model/panes.ts";
import { redraw } from "../../model/redraw.ts";
import { sendQuickReply } from "../../model/sending/quick-reply.ts";
import { queueFor } from "../../model/work/send-state.ts";
import { choiceRow } from "../markdown/choices.ts";

const YES = "Yes, go ahead.";

const replies = ownState(() => ({
  /** The option that was pressed, by the chat, its newest question and the options. It holds until the reply lands. */
  picked: new Map<string, number>(),
  /** The closing messages of turns whose yes-or-no question the user answered or put away. */
  dismissed: new Set<string>(),
}));

/** The yes-or-no question that each column shows. */
const shownAsks = new WeakMap<HTMLElement, HTMLElement>();

/**
 * Called after a draw. Rows are kept from draw to draw, so their options may have to become buttons, or stop
 * being the latest ones. Only `rows` are searched, since all rows of a long chat hold a hundred thousand
 * elements.
 */
export function offerReplies(column: HTMLElement, rows: HTMLElement[], chat: OpenedChat): void {
  if (chat.isForeign) return;
  offerChoices(rows, chat, column);
  offerYesOrNo(column, chat);
}

/** Makes buttons of the options in `rows`. Those after the user's last message in `column` are live. */
export function offerChoices(rows: HTMLElement[], chat: OpenedChat, column?: HTMLElement): void {
  const boxes = rows.flatMap((row) => [...row.getElementsByClassName("agent-choices")]) as HTMLElement[];
  if (!boxes.length) return;
  const question = chat.messages.findLast(isOwnWords);
  const questionRow = question && column?.querySelector(`#${CSS.escape(TURN_ID_PREFIX + question.id)}`);
  for (const box of boxes) {
    // What a helper was offered is no question to the user.
    if (
      !box.parentElement
        ?.closest(".agent-msg-text")
        ?.matches("[data-row-key], .agent-note, .agent-review-options")
    )
      continue;
    const live =
      !questionRow || Boolean(questionRow.compareDocumentPosition(box) & Node.DOCUMENT_POSITION_FOLLOWING);
    const key = `${chat.id}:${question?.id}:${box.dataset.source}`;
    offerChoiceButtons(box, chat.id, live, key);
  }
}

/** The button that a plain digit presses: of the newest question in the focused pane. */
export function choiceButtonForKey(event: KeyboardEvent): HTMLButtonElement | null | undefined {
  if (!/^[1-9]$/.test(event.key) || event.repeat || hasCommandKey(event)) return undefined;
  const groups = focusedPane().part("agentChatMessages").querySelectorAll(".agent-choice-group.is-live");
  return [...groups].at(-1)?.querySelector(`button:enabled[aria-keyshortcuts="${event.key}"]`);
}

const selectionKeys = new WeakMap<Element, string>();

/** The box itself stays as it was drawn, so that a streamed answer still knows it again. */
function offerChoiceButtons(box: HTMLElement, chatId: string, live: boolean, key: string): void {
  selectionKeys.set(box, key);
  if (!box.firstElementChild!.matches(live ? ".is-live" : ".is-earlier"))
    box.replaceChildren(choiceGroup(box, chatId, live));
  showPick(box);
}

function choiceGroup(box: HTMLElement, chatId: string, live: boolean): HTMLElement {
  const options = parseChoices(box.dataset.source!)!;
  const buttons = options.map((option, index) => {
    const button = choiceRow("button", option, index, {
      type: "button",
      "data-tip": "Send this reply to the agent",
      "aria-keyshortcuts": live && String(index + 1),
      click: () => pick(box, chatId, option, index),
    });
    button.append(
      h(
        "span",
        { class: "agent-choice-send", "aria-hidden": "true" },
        "Send",
        iconElement("chevron-right", 12),
      ),
    );
    return button;
  });
  // The hint doesn't name the digits. They work too, but not in the message box, where the caret mostly is.
  const press = matchMedia("(pointer: coarse)").matches ? "Tap" : "Click";
  const hint = `${press} an option to send that reply. Or type your own below.`;
  return h(
    "div",
    {
      class: `agent-choice-group ${live ? "is-live" : "is-earlier"}`,
      role: "group",
      "aria-label": "Reply options",
    },
    ...buttons,
    live && h("div", { class: "agent-choice-hint" }, hint),
  );
}

function showPick(box: HTMLElement): void {
  const picked = replies.picked.get(selectionKeys.get(box)!);
  const isSent = picked !== undefined;
  const group = box.firstElementChild!;
  if (group.classList.contains("is-sent") === isSent) return;
  group.classList.toggle("is-sent", isSent);
  for (const [index, button] of group.querySelectorAll("button").entries()) {
    button.disabled = isSent;
    button.ariaPressed = index === picked ? "true" : null;
  }
}

async function pick(box: HTMLElement, chatId: string, option: ChoiceOption, index: number): Promise<void> {
  const key = selectionKeys.get(box)!;
  replies.picked.set(key, index);
  showPick(box);
  focusComposer();
  if (await sendQuickReply(chatId, option.title, bodyOf(option, box, chatId))) {
    productEvent("agent_question_answered", { question_type: "choice" });
  }
  // A reply that waits in the queue keeps the lock. One that was refused or has had its turn does not.
  if (!replyWaits(chatId, option.title)) replies.picked.delete(key);
  redraw.chatLive(chatId);
}

function replyWaits(chatId: string, text: string): boolean {
  return queueFor(chatId).some((message) => message.text === text);
}

function bodyOf(option: ChoiceOption, box: HTMLElement, chatId: string): string {
  const rowKey = box.closest<HTMLElement>("[data-row-key]")?.dataset.rowKey;
  const reviews = chatBodyOf(chatId)?.messages.filter((message) => message.kind === "review") ?? [];
  const review = reviews.find(({ id }) => id === rowKey);
  if (!review) return option.title;
  return replyToReview(option, { ...review, isLatest: box.firstElementChild!.matches(".is-live") });
}

function offerYesOrNo(column: HTMLElement, chat: OpenedChat): void {
  // A review of the turn lands after it, and answers nothing.
  const closing = chat.messages.findLast(({ kind }) => kind !== "review");
  const isOpen = closing?.kind === "meta" && !replies.dismissed.has(closing.id);
  const turn = isOpen
    ? [...column.children].findLast((row) => row.matches(".agent-turn:has(> .agent-turn-footer)"))
    : undefined;
  const answer = [...(turn?.children ?? [])].findLast((row) => row.matches(".agent-turn-answer"));
  const shown = shownAsks.get(column);
  if (shown && shown.parentElement === answer) return;
  shown?.remove();
  const last = answer?.lastElementChild;
  if (
    !closing ||
    !last?.matches("p") ||
    turn!.querySelector(".agent-choices") ||
    !asksYesOrNo(last.textContent)
  )
    return;
  const ask = yesOrNo(chat.id, closing.id);
  shownAsks.set(column, ask);
  last.after(ask);
}

function yesOrNo(chatId: string, closingId: string): HTMLElement {
  const button = (label: string, look: string, tip: string, click: () => unknown) =>
    h("button", { type: "button", class: `t-btn t-btn--sm ${look}`, "data-tip": tip, click }, label);
  const row = h(
    "div",
    { class: "agent-ask" },
    button("Yes, go ahead", "t-btn--primary", `Send "${YES}" to the agent`, agree),
    button("No", "", "Close this without sending anything", dismiss),
  );
  return row;

  function dismiss(): void {
    replies.dismissed.add(closingId);
    row.remove();
    focusComposer();
  }

  async function agree(): Promise<void> {
    dismiss();
    await sendQuickReply(chatId, YES);
    if (!replyWaits(chatId, YES)) replies.dismissed.delete(closingId);
    redraw.chatLive(chatId);
  }
}
