/** One choice of several, each with a few words beside it. The arrows move it, and it is saved at once. */
import { h } from "../../../design/elements.ts";
import { inlineResult } from "../../../design/hud.ts";

export interface ListedChoice<Value> {
  value: Value;
  name: string;
  tag?: string | undefined;
  /** Shown at the end of the choice's line. */
  aside?: Node | string | undefined;
}

export interface ChoiceList<Value> {
  element: HTMLElement;
  result: HTMLElement;
  show(value: Value): void;
}

export function choiceList<Value extends string>(
  { id, label }: { id: string; label: string },
  choices: readonly ListedChoice<Value>[],
  /** Resolves to the reason why the choice wasn't saved, or to "". */
  save: (value: Value) => Promise<string>,
  /** The text that is shown when a choice has been saved. */
  saved: (choice: ListedChoice<Value>) => string,
): ChoiceList<Value> {
  const result = h("div", { id: `${id}Result`, class: "voice-result", role: "status" });
  let current: Value | undefined;

  const buttons = choices.map((choice) =>
    h(
      "button",
      { type: "button", class: "t-choice", role: "radio", click: () => void pick(choice) },
      h("span", { class: "t-radio" }),
      choice.name,
      choice.tag && h("span", { class: "t-badge" }, choice.tag),
    ),
  );
  const element = h(
    "div",
    { id, class: "voice-choices", role: "radiogroup", "aria-label": label, keydown: onKey },
    ...choices.map(({ aside = "" }, at) =>
      h("div", { class: "voice-choice" }, buttons[at], h("span", { class: "voice-aside" }, aside)),
    ),
  );

  function show(value: Value): void {
    current = value;
    choices.forEach((choice, at) => {
      buttons[at]!.ariaChecked = String(choice.value === value);
      buttons[at]!.tabIndex = choice.value === value ? 0 : -1;
    });
  }

  async function pick(choice: ListedChoice<Value>): Promise<void> {
    const before = current;
    if (choice.value === before) return;
    show(choice.value);
    const refusal = await save(choice.value);
    if (refusal && current === choice.value && before) show(before);
    inlineResult(result, refusal || saved(choice), { error: refusal !== "" });
  }

  function onKey(event: KeyboardEvent): void {
    const step = { ArrowDown: 1, ArrowRight: 1, ArrowUp: -1, ArrowLeft: -1 }[event.key];
    const at = buttons.indexOf(event.target as HTMLButtonElement);
    if (!step || at < 0) return;
    event.preventDefault();
    const next = (at + step + choices.length) % choices.length;
    buttons[next]!.focus();
    void pick(choices[next]!);
  }

  return { element, result, show };
}
