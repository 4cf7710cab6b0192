/** What the cards of Settings are made of. The search reads these rows as they stand in the page. */
import "./settings-rows.css";
import type { SwitchName } from "../../common/contract/switches.ts";
import { h, setText } from "../design/elements.ts";
import { iconElement } from "../design/icons.ts";
import { menu } from "../design/menu.ts";
import { here } from "./platform-words.ts";
import { onSwitchChange, setSwitch, switches } from "./switches.ts";
import { showToast } from "./toast.ts";

export interface RowText {
  title: string;
  description?: string | undefined;
  /** What the search finds the row by, besides the words that it shows. */
  words?: string | undefined;
  /** A hidden row is no search result. Later, set the element's own `hidden`. */
  hidden?: boolean | undefined;
}

export interface SwitchRow {
  element: HTMLElement;
  button: HTMLButtonElement;
  /** Draws a value that was read, or changed elsewhere. It is ignored while a save is out. */
  show(on: boolean): void;
}

export interface Choice<Value> {
  value: Value;
  label: string;
}

type Child = Node | false | null | undefined;

/** A titled box. One that holds no `row` is a single search result, found by all its text and by `words`. */
export function group(head: string | { title: string; words: string }, ...rows: Child[]): HTMLElement {
  const { title, words } = typeof head === "string" ? { title: head, words: undefined } : head;
  return h(
    "div",
    { class: "settings-group", "data-search": words },
    h("h3", { class: "settings-group-title" }, title),
    h("div", { class: "t-group" }, ...rows),
  );
}

/** Several groups as one card. */
export function groups(...all: Child[]): HTMLElement {
  return h("div", { class: "settings-groups" }, ...all);
}

/** Texts are written for a Mac, and shown as they read on this computer. */
export function row({ title, description = "", words, hidden }: RowText, ...controls: Child[]): HTMLElement {
  const about = h("div", { class: "t-set-row__sub" }, here(description));
  for (const control of controls)
    if (control instanceof HTMLElement && control.role === "switch")
      control.ariaDescribedByElements = [about];
  return h(
    "div",
    { class: "t-set-row settings-row", "data-search": words, hidden, click: turnSwitch },
    h("div", { class: "t-set-row__text" }, h("div", { class: "settings-row-title" }, here(title)), about),
    h("div", { class: "settings-controls" }, ...controls),
  );
}

/** A click anywhere on a row turns its switch, unless it selects the row's words or is meant for another control. */
function turnSwitch({ currentTarget, target }: MouseEvent): void {
  const controls = (currentTarget as HTMLElement).querySelector(".settings-controls")!;
  const isForRow = !(target as Element).closest("a, button, input, select, textarea, summary");
  const [button, ...others] = controls.querySelectorAll("button");
  if (isForRow && others.length === 0 && button?.role === "switch" && getSelection()?.isCollapsed !== false)
    button.click();
}

export function setDescription(row: HTMLElement, text: string): void {
  setText(row.querySelector(".t-set-row__sub"), here(text));
}

/** Adds a line under the row's description, for `inlineResult`. */
export function resultLine(row: HTMLElement, role: "status" | "alert" = "status"): HTMLElement {
  return row.querySelector(".t-set-row__text")!.appendChild(h("div", { class: "settings-row-result", role }));
}

/** A few quiet words in the place of a control. */
export function rowValue(text: string): HTMLElement {
  return h("span", { class: "settings-value" }, text);
}

/** Flips at once. When `save` fails, the switch goes back to what was last saved and a toast says so. */
export function switchRow(text: RowText, on: boolean, save: (on: boolean) => Promise<unknown>): SwitchRow {
  const button = switchButton(text.title, on, flip);
  let saved = on;
  let savesOut = 0;

  async function flip(wanted: boolean): Promise<void> {
    button.ariaChecked = String(wanted);
    savesOut++;
    try {
      await save(wanted);
      saved = wanted;
    } catch {
      sayNotSaved(text.title);
    }
    if (--savesOut === 0) button.ariaChecked = String(saved);
  }

  function show(on: boolean): void {
    if (savesOut > 0) return;
    saved = on;
    button.ariaChecked = String(on);
  }

  return { element: row(text, button), button, show };
}

/** The row of a switch in `contract/switches.ts`. It follows the page's copy, so it needs no reading. */
export function storedSwitchRow(name: SwitchName, text: RowText): HTMLElement {
  const button = switchButton(text.title, switches[name], (wanted) =>
    setSwitch(name, wanted).catch(() => sayNotSaved(text.title)),
  );
  onSwitchChange((changed) => {
    if (changed === name) button.ariaChecked = String(switches[name]);
  });
  return row(text, button);
}

/**
 * For a permission that the app can only ask for. Its button gives way to a mark once `show` is given true.
 */
export function grantRow(
  text: RowText,
  labels: { button: string; mark: string },
  ask: () => unknown,
): { element: HTMLElement; show(isGranted: boolean): void } {
  const button = rowButton(labels.button, ask);
  const mark = h("span", { class: "t-badge t-badge--accent", hidden: true }, labels.mark);
  button.ariaLabel = `${labels.button}: ${text.title}`;
  return {
    element: row(text, mark, button),
    show(isGranted) {
      mark.hidden = !isGranted;
      button.hidden = isGranted;
    },
  };
}

/** A bare switch, for a card that draws the state itself. `click` is given the opposite of what is shown. */
export function switchButton(
  label: string,
  on: boolean,
  click: (wanted: boolean) => unknown,
): HTMLButtonElement {
  const button: HTMLButtonElement = h("button", {
    type: "button",
    class: "t-switch",
    role: "switch",
    "aria-checked": String(on),
    "aria-label": here(label),
    click: () => click(button.ariaChecked !== "true"),
  });
  return button;
}

/** `look` is further classes, such as "t-btn--destructive". */
export function rowButton(label: string, click: () => unknown, look = ""): HTMLButtonElement {
  return h("button", { type: "button", class: `t-btn t-btn--sm ${look}`.trim(), click }, label);
}

/** The choices of each choice button, for code that picks one without opening the menu. */
export const offeredBy = new WeakMap<Element, () => { label: string; pick(): unknown }[]>();

/** A button that opens a menu of choices. A picked choice is shown only when `pick` passes it to `show`. */
export function choiceButton<Value>(
  label: string,
  choices: () => readonly Choice<Value>[],
  pick: (value: Value) => unknown,
): { element: HTMLButtonElement; show(value: Value): void } {
  const shown = h("span");
  const anchor = h(
    "button",
    { type: "button", class: "t-popup", "aria-haspopup": "menu", "aria-label": label, click: open },
    shown,
    iconElement("chevron-updown"),
  );
  let current: Value | undefined;
  offeredBy.set(anchor, () => choices().map(({ value, label }) => ({ label, pick: () => pick(value) })));

  function open({ detail }: MouseEvent): void {
    const items = choices().map(({ value, label }) => ({
      label,
      checked: value === current,
      act: () => pick(value),
    }));
    menu.toggle(anchor, () => menu.open({ anchor, items, placement: "over", keyboard: detail === 0 }));
  }

  function show(value: Value): void {
    current = value;
    setText(shown, choices().find((choice) => choice.value === value)?.label ?? "");
    anchor.ariaLabel = `${label}: ${shown.textContent}`;
  }

  return { element: anchor, show };
}

export function sayNotSaved(title: string): void {
  showToast(`Couldn't save "${here(title)}". Try again.`, "error");
}
