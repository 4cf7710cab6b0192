/** A request that is a set of questions, each with its options. */
import type { ApprovalRow } from "../../../../../common/contract/records/chat-message.ts";
import { h } from "../../../../design/elements.ts";
import { inlineIconElement } from "../../../../design/icons.ts";
import { approvalDraft } from "./approval-answer.ts";
import { cardButton, type SendAnswer } from "./approval-decision.ts";

type Question = NonNullable<ApprovalRow["questions"]>[number];

const ARROW_STEPS: Record<string, number> = { ArrowUp: -1, ArrowLeft: -1, ArrowDown: 1, ArrowRight: 1 };

export function questionForm(request: ApprovalRow, send: SendAnswer): HTMLElement[] {
  const { questions = [] } = request;
  const { answers, sending } = approvalDraft(request);
  const selections = () =>
    questions.map(({ id }) => ({ questionId: id, selectedOptionIds: answers.get(id) }));
  const submit = cardButton(
    sending ? "Sending..." : "Send answer",
    () => send("allow", JSON.stringify(selections())),
    "t-btn--primary",
  );
  const paintSubmit = () => {
    submit.disabled = questions.length === 0 || questions.some(({ id }) => !answers.get(id)?.length);
  };
  paintSubmit();

  const skip = cardButton("Skip", () => send("deny"), "t-btn--plain");
  return [
    ...questions.map((question) => questionBlock(question, answers, paintSubmit)),
    h("div", { class: "agent-approval-buttons" }, submit, skip),
  ];
}

function questionBlock(question: Question, answers: Map<string, string[]>, changed: () => void): HTMLElement {
  const { options, allowMultiple } = question;
  const prompt = question.prompt || "Choose an answer";
  const chosen = () => answers.get(question.id) ?? [];
  const choices = options.map(({ id, label }, index) =>
    h(
      "button",
      {
        type: "button",
        class: "t-choice",
        role: allowMultiple ? "checkbox" : "radio",
        click: () => choose(id),
        keydown: (event: KeyboardEvent) => allowMultiple || stepFrom(index, event),
      },
      allowMultiple
        ? h("span", { class: "t-check" }, inlineIconElement("check"))
        : h("span", { class: "t-radio" }),
      label || id,
    ),
  );
  paint();
  return h(
    "div",
    { class: "agent-approval-question", role: allowMultiple ? "group" : "radiogroup", "aria-label": prompt },
    h("p", {}, prompt),
    ...choices,
  );

  function choose(id: string): void {
    const toggled = chosen().includes(id) ? chosen().filter((other) => other !== id) : [...chosen(), id];
    answers.set(question.id, allowMultiple ? toggled : [id]);
    paint();
    changed();
  }

  function stepFrom(index: number, event: KeyboardEvent): void {
    const step = ARROW_STEPS[event.key];
    if (!step) return;
    event.preventDefault();
    const next = choices.at((index + step) % choices.length);
    next?.focus();
    next?.click();
  }

  function paint(): void {
    for (const [index, { id }] of options.entries())
      choices[index]!.ariaChecked = String(chosen().includes(id));
  }
}
