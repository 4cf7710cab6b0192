/** A reviewer's verdict, set apart so that it reads as a second voice and never as the agent marking its own work. */
import "./review.css";
import type { OpenedChat } from "../../../../../common/contract/records/chat.ts";
import type { ReviewMessage } from "../../../../../common/contract/records/chat-message.ts";
import { rewriteChoices } from "../../../../../common/rules/answers/agent-choices.ts";
import { FIX_FINDINGS } from "../../../../../common/rules/answers/quick-replies.ts";
import { reviewCard, type ShownFinding } from "../../../../../common/rules/review/review-card.ts";
import { endingOf } from "../../../../../common/rules/review/review-log.ts";
import { buttonSpinner } from "../../../../design/busy.ts";
import { describe, h } from "../../../../design/elements.ts";
import { inlineResult } from "../../../../design/hud.ts";
import { iconElement } from "../../../../design/icons.ts";
import { ownState } from "../../model/own-state.ts";
import { sendQuickReply } from "../../model/sending/quick-reply.ts";
import { REVIEW_ARRIVAL, type ShownMessage } from "../../model/work/live-turn.ts";
import { copyButton } from "../copy-button.ts";
import { fold } from "../folds.ts";
import { lightenText } from "../heavy-text.ts";
import { renderMarkdown } from "../markdown/blocks.ts";
import { filePlaces, linkFileNames } from "../markdown/file-links.ts";
import { reviewEndedNode } from "./ended-review.ts";
import { hasReviewWork, reviewWorkFold } from "./working-box.ts";

/** A tick that is drawn later than this after its review landed stands still. */
const TICK_DRAW_MS = 1500;

const fixes = ownState(() => ({
  /** The chat and the row of each review whose findings are on their way to the agent. */
  sending: new Set<string>(),
}));

export function reviewRow(message: ReviewMessage & ShownMessage, chat: OpenedChat): HTMLElement {
  const ending = endingOf(message);
  return ending ? reviewEndedNode(message, ending, chat) : verdictCard(message, chat);
}

function verdictCard(message: ReviewMessage & ShownMessage, chat: OpenedChat): HTMLElement {
  const { action, label, summary, findings } = reviewCard(message);
  const reviewer = message.name || "the reviewer";
  // Names the reviewed change. Under a newer turn, the verdict would seem to be about that one.
  const earlier = message.changeFrom ? `, of the change from ${message.changeFrom}` : "";
  const result = h("div", { class: "agent-review-result" });
  const full = h("div", { class: "agent-msg-text" }, renderMarkdown(message.text, chat.cwd));
  const boxes = [...full.querySelectorAll(".agent-choices")];
  const options = boxes.at(-1);
  for (const box of boxes) box.remove();

  const verdict = [
    h("p", {}, summary),
    ...(findings.length > 0 ? [h("ol", {}, ...findings.map(findingRow))] : []),
  ];
  linkFileNames(verdict, filePlaces(chat.cwd, message.text));
  const fix = message.feedback && !chat.isForeign && fixButton(message, message.feedback, chat.id, result);
  // A screen reader comes to the button first, and says with it what is to be fixed.
  if (fix) fix.ariaDescribedByElements = verdict;
  const card = h(
    "section",
    { class: "agent-review", "data-action": action, "aria-label": `Review by ${reviewer}` },
    h(
      "div",
      { class: "agent-review-head" },
      h(
        "div",
        { class: "agent-review-lines" },
        h("h3", {}, action === "PROCEED" && tick(message[REVIEW_ARRIVAL]), label),
        h("span", {}, `Review by ${reviewer}${earlier}`),
      ),
      fix,
      copyButton("Copy full review", () => rewriteChoices(message.text)),
    ),
    result,
    ...verdict,
    fold({
      key: `${chat.id}:review:${message.id}`,
      className: "agent-turn-work",
      summary: ["Full review"],
      body: () => h("div", {}, full, fix && sentWords(message.feedback!)),
    }),
    options && h("div", { class: "agent-msg-text agent-review-options" }, options),
    hasReviewWork(message) && reviewWorkFold(message, chat.id, `How ${reviewer} reviewed`),
  );
  return lightenText(card);
}

/** The words that the button sends. An agent wrote them, so the user must be able to read them first. */
function sentWords(feedback: string): HTMLElement {
  return h(
    "div",
    { class: "agent-review-sent" },
    h("strong", {}, "What Ask agent to fix sends"),
    lightenText(h("p", {}, feedback)),
  );
}

function findingRow({ title, impact, priority, file, line }: ShownFinding): HTMLElement {
  return h(
    "li",
    {},
    h("strong", {}, title),
    impact && h("p", {}, impact),
    h(
      "span",
      { class: "agent-review-place" },
      priority,
      file && " · ",
      file && h("code", { class: "t-inline-code" }, `${file}${line > 0 ? `:${line}` : ""}`),
    ),
  );
}

/** The animated tick. If it is redrawn before its end, the animation goes on from where it was. */
function tick(arrivedAt: number | undefined): Element {
  const icon = iconElement("check", 14, "agent-review-tick");
  const elapsed = arrivedAt === undefined ? TICK_DRAW_MS : performance.now() - arrivedAt;
  if (elapsed < TICK_DRAW_MS) icon.setAttribute("style", `--tick-into: ${Math.round(elapsed)}ms`);
  return icon;
}

function fixButton(
  review: ReviewMessage,
  feedback: string,
  chatId: string,
  result: HTMLElement,
): HTMLElement {
  const key = `${chatId}:${review.id}`;
  const button = h("button", {
    type: "button",
    class: "t-btn t-btn--sm t-btn--primary",
    "data-fix": key,
    click: fix,
  });
  showFix(button);
  return button;

  /** Behind a running turn it is queued at once, and the second half of a double click would queue it again. */
  async function fix({ detail }: MouseEvent): Promise<void> {
    if (detail > 1 || fixes.sending.has(key)) return;
    result.replaceChildren();
    fixes.sending.add(key);
    paintFix(key);
    try {
      await sendQuickReply(chatId, FIX_FINDINGS, feedback);
    } catch (error) {
      const text = (error instanceof Error && error.message) || "Could not send the review. Try again.";
      inlineResult(result, text, { error: true });
    } finally {
      fixes.sending.delete(key);
      paintFix(key);
    }
  }
}

/** The row outlasts its redraws, or was drawn anew meanwhile, so the button is changed where it stands now. */
function paintFix(key: string): void {
  for (const button of document.querySelectorAll<HTMLButtonElement>(`[data-fix="${CSS.escape(key)}"]`))
    showFix(button);
}

function showFix(button: HTMLButtonElement): void {
  const sending = fixes.sending.has(button.dataset.fix!);
  button.disabled = sending;
  button.classList.toggle("is-loading", sending);
  button.replaceChildren(
    sending ? "Sending review" : "Ask agent to fix",
    ...(sending ? [buttonSpinner()] : []),
  );
  describe(button, sending ? "Sending review" : "Ask agent to fix");
  button.dataset.tip = sending
    ? "Sending the review to the agent"
    : "Send the full review to the agent and ask it to fix the findings";
}
