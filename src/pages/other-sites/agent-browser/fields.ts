/** Fills in the form fields of a page for an agent. */
import { isDisabled, parentOf } from "./pointing.ts";

/** Fields whose value is set as a whole and not typed, each with an example of its value. */
const WHOLE_VALUES: Record<string, string> = {
  color: "#ff8800",
  date: "2026-03-14",
  "datetime-local": "2026-03-14T09:30",
  month: "2026-03",
  range: "a number",
  time: "09:30",
  week: "2026-W11",
};
const OTHER_STEPS: Record<string, string> = {
  checkbox: "is a checkbox; click it",
  radio: "is a radio button; click it",
  file: "takes a file; use an upload step",
  button: "is a button; click it",
  submit: "is a button; click it",
  reset: "is a button; click it",
  image: "is a button; click it",
};

type Field = HTMLElement & Partial<Pick<HTMLInputElement, "value" | "type" | "readOnly" | "select">>;

export interface Filling {
  /** Why the field can't be filled, and what would work. */
  problem: string;
  /** The field holds the text already, since its value is set as a whole. */
  isDone: boolean;
  /** What it held before. */
  before: string;
}

/** Focuses a field and selects all it holds, so that what is typed next replaces it. */
export function prepareToFill(element: HTMLElement, text: string): Filling {
  const field = fieldIn(element);
  const stop = (problem: string): Filling => ({ problem, isDone: false, before: "" });
  if (!field) return stop("is no field; find the field in it, or click it and use a type step");
  if (field instanceof HTMLSelectElement) return stop("is a dropdown; use a select step");
  const { type = "" } = field;
  if (OTHER_STEPS[type]) return stop(OTHER_STEPS[type]);
  if (field.readOnly) return stop("is read-only; if it opens a picker, click it and choose there");
  if (isDisabled(field)) return stop("is disabled");
  if (WHOLE_VALUES[type]) {
    if (setWhole(field as HTMLInputElement, text)) return { problem: "", isDone: true, before: "" };
    return stop(refusal(type, text));
  }
  const before = textIn(field);
  field.focus();
  if (field.select) field.select();
  else getSelection()?.selectAllChildren(field);
  return { problem: "", isDone: false, before };
}

/** What the field holds. Null for a password, and for an element that is no field. */
export function heldBy(element: HTMLElement): string | null {
  const field = fieldIn(element);
  return !field || field.type === "password" ? null : textIn(field);
}

/** Puts the keyboard into an element, and answers whether it took it. */
export function focus(element: HTMLElement): boolean {
  (fieldIn(element) ?? element).focus();
  return hasKeyboard(element);
}

/**
 * Whether the element has the focus, or something in it. Also true if the page has put another element in its
 * place.
 */
export function hasKeyboard(element: Element): boolean {
  if (!element.isConnected) return true;
  const now = focused(element.ownerDocument);
  for (let node: Node | null = now; node; node = parentOf(node)) if (node === element) return true;
  return now !== null && fieldIn(element) === now;
}

export interface Typing {
  problem: string;
  /** The field has taken the text as a whole. */
  isDone: boolean;
  /** Something on the page has the keyboard. */
  isHeard: boolean;
}

/** Looks at the element, or at what has the keyboard, before keys are pressed. */
export function prepareToType(element: Element | null, text: string): Typing {
  const field = element ? fieldIn(element) : focused(document);
  const answer = { problem: "", isDone: false, isHeard: true };
  if (!field || field === document.body) {
    const isEditable = (field as HTMLElement | null)?.isContentEditable === true;
    return { ...answer, isHeard: element !== null || isEditable };
  }
  if (!(field instanceof HTMLInputElement || field instanceof HTMLTextAreaElement)) return answer;
  if (field.readOnly) return { ...answer, problem: "is read-only" };
  if (!(field.type in WHOLE_VALUES)) return answer;
  if (setWhole(field as HTMLInputElement, text)) return { ...answer, isDone: true };
  return { ...answer, problem: refusal(field.type, text) };
}

/**
 * Chooses an option of a dropdown. Returns why it can't, or "". In a list for several, what was chosen before
 * stays.
 */
export function choose(element: Element, wanted: string): string {
  if (!(element instanceof HTMLSelectElement)) return "not a dropdown; click it, and then the option";
  const options = [...element.options];
  const fits = options.filter(({ value, label, text }) => [value, label, text.trim()].includes(wanted));
  const option = fits.find((one) => !one.matches(":disabled")) ?? fits[0];
  if (!option)
    return `no option "${wanted}"; options are ${options.map(({ label, value }) => label || value).join(", ")}`;
  if (element.matches(":disabled")) return "disabled";
  if (option.matches(":disabled")) return `"${wanted}" is disabled and can't be chosen`;
  option.selected = true;
  for (const type of ["input", "change"]) element.dispatchEvent(new Event(type, { bubbles: true }));
  return "";
}

export function isFileInput(element: Element): boolean {
  return element instanceof HTMLInputElement && element.type === "file";
}

/**
 * The field that an element stands for: itself, the one that it labels, or the only one in it, as in a
 * component.
 */
function fieldIn(element: Element): Field | null {
  if (element instanceof HTMLLabelElement && element.control) return fieldIn(element.control);
  if (isField(element)) return element;
  const [field, other] = fieldsIn(element);
  return field && !other ? field : null;
}

function* fieldsIn(element: Element): Generator<Field> {
  for (const root of [element.shadowRoot, element])
    for (const inner of root?.children ?? []) {
      if (!isField(inner)) yield* fieldsIn(inner);
      else if (inner.getClientRects().length > 0) yield inner;
    }
}

function isField(element: Element): element is Field {
  return (
    element.matches("input:not([type=hidden]), textarea, select") || (element as Field).isContentEditable
  );
}

const refusal = (type: string, text: string) => `does not take "${text}"; it takes ${WHOLE_VALUES[type]}`;

function focused(root: Document | ShadowRoot): Element | null {
  const { activeElement } = root;
  return activeElement?.shadowRoot ? (focused(activeElement.shadowRoot) ?? activeElement) : activeElement;
}

function textIn(field: Field): string {
  // biome-ignore lint/performance/useDomNodeTextContent: the content holds hidden parts too
  return field.value ?? field.innerText;
}

/**
 * Sets the value by the browser's own setter. Frameworks put a `value` of their own on the element to notice
 * what the page itself writes, and would ignore a change that goes through it.
 */
function setWhole(field: HTMLInputElement, text: string): boolean {
  field.focus();
  const { set } = Object.getOwnPropertyDescriptor(HTMLInputElement.prototype, "value")!;
  const before = field.value;
  set!.call(field, text.trim());
  const holds =
    field.type === "range" ? Number(field.value) === Number(text) : field.value !== "" || text === "";
  if (!holds || (field.type === "color" && field.value !== text.trim().toLowerCase())) {
    set!.call(field, before);
    return false;
  }
  for (const type of ["input", "change"])
    field.dispatchEvent(new Event(type, { bubbles: true, composed: type === "input" }));
  return true;
}
