/**
 * What both lists of the sidebar are: lines of one height, a pill on the selected one, and the arrow keys. A list may
 * hold thousands of lines, and has elements only for those in sight.
 */
import { h } from "../../../../design/elements.ts";
import { type Glide, glide } from "../../../../design/glide.ts";
import { redraw } from "../../model/redraw.ts";
import { fitNames, setName } from "./fit-names.ts";
import { focusedLine, type Line, part, placeLines } from "./lines.ts";

/** Lines drawn beyond each edge, so that quick scrolling shows no gap. */
const SPARE_LINES = 10;
/** Lines drawn on each side of the focused one: the arrow keys go to the next row, which may be behind a heading. */
const KEY_REACH = 2;
const PLACEHOLDER_WIDTHS = ["64%", "48%", "72%", "56%"];

/** Each list's pill, and what the list was last given. */
const lists = new WeakMap<
  HTMLElement,
  { pill: Glide; lines: Line[]; subject?: string; selectedKey?: string }
>();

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
    { ...attributes, class: "agent-nav-list", scroll: () => drawLinesInSight(list) },
    h("div", { class: "agent-nav-notice" }, ...PLACEHOLDER_WIDTHS.slice(0, placeholders).map(placeholder)),
    h("div", { class: "agent-nav-lines" }),
  );
  // On either side of the pill's own listener, which takes Up and Down.
  list.addEventListener("keydown", moveAlongLine, { capture: true });
  lists.set(list, { pill: glide(list, { rows: "[data-row]", selected: "active" }), lines: [] });
  list.addEventListener("keydown", revealFocus);
  new ResizeObserver(redraw.lists).observe(list);
  return list;
}

export function drawNavList(list: HTMLElement, { subject, lines, notice }: ListContents): void {
  // A name that is being typed holds its list still. The field asks for a drawing when it goes.
  if (list.querySelector("input")) return;
  const known = lists.get(list)!;
  const isNewSubject = known.subject !== subject;
  Object.assign(known, { subject, lines });
  drawNotice(part(list, ".agent-nav-notice"), notice);
  part(list, ".agent-nav-lines").style.setProperty("--lines", String(lines.length));

  if (isNewSubject) list.scrollTop = 0;
  const selected = lines.findIndex((line) => line.isSelected);
  // A hidden list can't scroll, and makes up for it when it is shown.
  if (list.clientHeight > 0 && (isNewSubject || known.selectedKey !== lines[selected]?.key)) {
    known.selectedKey = lines[selected]?.key;
    if (selected >= 0) reveal(list, selected);
  }
  drawLinesInSight(list);
  known.pill.place(isNewSubject);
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

function drawLinesInSight(list: HTMLElement): void {
  const { lines } = lists.get(list)!;
  const { holder, lineHeight } = measure(list);
  const first = (list.scrollTop - holder.offsetTop) / lineHeight - SPARE_LINES;
  const last = first + list.clientHeight / lineHeight + 2 * SPARE_LINES;
  const focusedKey = focusedLine(holder)?.dataset.key;
  const focused = lines.findIndex((line) => line.key === focusedKey);
  const isNearFocus = (index: number) => focused >= 0 && Math.abs(index - focused) <= KEY_REACH;
  const isDrawn = (line: Line, index: number) =>
    (index >= first && index <= last) || line.isSelected || isNearFocus(index);

  const drawn = lines.filter(isDrawn);
  const painted = placeLines(holder, drawn);
  for (const [at, line] of drawn.entries()) {
    (holder.children[at] as HTMLElement).style.setProperty("--line", String(lines.indexOf(line)));
  }
  fitNames(list, painted);
}

function reveal(list: HTMLElement, index: number): void {
  const { holder, lineHeight } = measure(list);
  const top = holder.offsetTop + index * lineHeight;
  list.scrollTop = Math.min(top, Math.max(list.scrollTop, top + lineHeight - list.clientHeight));
}

/** The style sheet says how tall a line is. In a hidden list it measures nothing, and any height will do. */
function measure(list: HTMLElement): { holder: HTMLElement; lineHeight: number } {
  const holder = part(list, ".agent-nav-lines");
  return { holder, lineHeight: holder.offsetHeight / lists.get(list)!.lines.length || 1 };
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
