/**
 * What both lists of the sidebar are: lines of one height, a pill on the selected one, and the arrow keys. A list may
 * hold thousands of lines, and has elements only for those in sight.
 */
import { h } from "../../../design/elements.ts";
import { type Glide, glide } from "../../../design/glide.ts";
import { redraw } from "../redraw.ts";
import { fitNames, setName } from "./fit-names.ts";
import { focusedLine, type Line, part, placeLines } from "./lines.ts";

/** Lines drawn beyond each edge, so that quick scrolling shows no gap. */
const SPARE_LINES = 10;
/** Lines drawn on each side of the focused one: the arrow keys go to the next row, which may be behind a heading. */
const KEY_REACH = 2;
const PLACEHOLDER_WIDTHS = ["64%", "48%", "72%", "56%"];

const pills = new WeakMap<HTMLElement, Glide>();

export interface ListContents {
  /** What the list is of. When that becomes something else, the list starts from its top. */
  subject: string;
  lines: Line[];
  notice: Notice | null;
}

/** A sentence above the lines, or in their place. */
export interface Notice {
  text: string;
  action?: { label: string; run(button: HTMLButtonElement): unknown };
}

/** The placeholders stand in it until its first drawing. */
export function buildNavList(attributes: Record<string, string>, placeholders: number): HTMLElement {
  const list = h(
    "div",
    { ...attributes, class: "agent-nav-list", scroll: redraw.lists },
    h("div", { class: "agent-nav-notice" }, ...PLACEHOLDER_WIDTHS.slice(0, placeholders).map(placeholder)),
    h("div", { class: "agent-nav-lines" }),
  );
  // On either side of the pill's own listener, which takes Up and Down.
  list.addEventListener("keydown", moveAlongLine, { capture: true });
  pills.set(list, glide(list, { rows: "[data-row]", selected: "active" }));
  list.addEventListener("keydown", revealFocus);
  new ResizeObserver(redraw.lists).observe(list);
  return list;
}

export function drawNavList(list: HTMLElement, { subject, lines, notice }: ListContents): void {
  // A name that is being typed holds its list still. The field asks for a drawing when it goes.
  if (list.querySelector("input")) return;
  const holder = part(list, ".agent-nav-lines");
  drawNotice(part(list, ".agent-nav-notice"), notice);
  holder.style.setProperty("--lines", String(lines.length));

  const isNewSubject = list.dataset.subject !== subject;
  list.dataset.subject = subject;
  if (isNewSubject) list.scrollTop = 0;
  const lineHeight = holder.offsetHeight / lines.length || 1;
  const selected = lines.findIndex((line) => line.isSelected);
  const selectedKey = lines[selected]?.key ?? "";
  // A hidden list can't scroll, and makes up for it when it is shown.
  if (list.clientHeight > 0 && (isNewSubject || list.dataset.selected !== selectedKey)) {
    list.dataset.selected = selectedKey;
    if (selected >= 0) reveal(list, holder.offsetTop + selected * lineHeight, lineHeight);
  }

  const first = (list.scrollTop - holder.offsetTop) / lineHeight - SPARE_LINES;
  const last = first + list.clientHeight / lineHeight + 2 * SPARE_LINES;
  const focusedKey = focusedLine(holder)?.dataset.key;
  const focused = lines.findIndex((line) => line.key === focusedKey);
  const isDrawn = (index: number) =>
    (index >= first && index <= last) ||
    index === selected ||
    (focused >= 0 && Math.abs(index - focused) <= KEY_REACH);
  const drawn = [...lines.keys()].filter(isDrawn);

  const painted = placeLines(
    holder,
    drawn.map((index) => lines[index]!),
  );
  for (const [at, index] of drawn.entries())
    (holder.children[at] as HTMLElement).style.setProperty("--line", String(index));
  fitNames(list, painted);
  pills.get(list)!.place(isNewSubject);
}

function drawNotice(slot: HTMLElement, notice: Notice | null): void {
  const text = notice?.text ?? "";
  if (slot.dataset.text === text) return;
  slot.dataset.text = text;
  slot.replaceChildren();
  if (!notice) return;
  const { action } = notice;
  const button =
    action &&
    h(
      "button",
      { type: "button", class: "t-btn t-btn--link agent-list-action" },
      h("span", { class: "t-btn__label" }, action.label),
    );
  button?.addEventListener("click", () => action?.run(button));
  slot.append(h("p", { class: "agent-nav-empty" }, text, button));
}

function placeholder(width: string): HTMLElement {
  const bar = h("span", { class: "t-skeleton" });
  bar.style.width = width;
  return h("div", { class: "agent-nav-placeholder", "aria-hidden": "true" }, bar);
}

function reveal(list: HTMLElement, top: number, height: number): void {
  list.scrollTop = Math.min(top, Math.max(list.scrollTop, top + height - list.clientHeight));
}

/** Left and Right go along the buttons of a line. Up and Down start from its row, whichever of them has the focus. */
function moveAlongLine(event: KeyboardEvent): void {
  const button = event.target;
  if (!(button instanceof HTMLButtonElement)) return;
  if (isUpOrDown(event)) button.parentElement!.querySelector<HTMLElement>("[data-row]")?.focus();
  const beside = { ArrowLeft: button.previousElementSibling, ArrowRight: button.nextElementSibling }[
    event.key
  ];
  if (!(beside instanceof HTMLButtonElement)) return;
  event.preventDefault();
  beside.focus();
}

function revealFocus(event: KeyboardEvent): void {
  if (isUpOrDown(event)) document.activeElement?.scrollIntoView({ block: "nearest" });
}

function isUpOrDown({ key }: KeyboardEvent): boolean {
  return key === "ArrowUp" || key === "ArrowDown";
}

export function headingLine(key: string, text: string): Line<string> {
  return {
    key: `heading ${key}`,
    look: () => text,
    make: () =>
      h("div", { class: "agent-nav-line agent-group-label" }, h("span", { class: "agent-nav-name" })),
    paint: (element) => setName(part(element, ".agent-nav-name"), text),
  };
}
