/**
 * What both lists of the sidebar are: lines of one height, a pill on the selected one, and the arrow keys. A list may
 * hold thousands of lines, and has elements only for those in sight.
 */
import { h } from "../../../../design/elements.ts";
import { type Glide, glide } from "../../../../design/glide.ts";
import { fillOnce } from "../../model/controls.ts";
import { redraw } from "../../model/redraw.ts";
import { fitNames, setName } from "./fit-names.ts";
import { FOLDS } from "./folds.ts";
import { type Fold, focusedLine, type Line, part, placeLines } from "./lines.ts";

/** Lines drawn beyond each edge, so that quick scrolling shows no gap. */
const SPARE_LINES = 10;
/** Lines drawn on each side of the focused one: the arrow keys go to the next row, which may be behind a heading. */
const KEY_REACH = 2;
const PLACEHOLDER_WIDTHS = ["64%", "48%", "72%", "56%"];

/** Each list's pill, and what the list was last given. */
const lists = new WeakMap<
  HTMLElement,
  {
    pill: Glide;
    lines: Line[];
    unfitted: HTMLElement[];
    subject?: string;
    notice?: Notice | null;
    selectedKey?: string;
    foldFrame?: number;
  }
>();

/** Where a line stands, in lines from the list's top. */
interface Spot {
  line: Line;
  top: number;
  /** How far its lower edge reaches past that of its moving block. From 1 on nothing of it shows. */
  cutOff: number;
  opacity: number;
}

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
    { ...attributes, class: "agent-nav-list", scroll: () => drawLinesInSight(list, { onlyMoved: true }) },
    h("div", { class: "agent-nav-notice" }, ...PLACEHOLDER_WIDTHS.slice(0, placeholders).map(placeholder)),
    h("div", { class: "agent-nav-lines" }),
  );
  // These two run before and after the pill's own listener, which handles Up and Down.
  list.addEventListener("keydown", moveAlongLine, { capture: true });
  lists.set(list, { pill: glide(list, { rows: "[data-row]", selected: "active" }), lines: [], unfitted: [] });
  list.addEventListener("keydown", revealFocus);
  new ResizeObserver(redraw.lists).observe(list);
  return list;
}

export function drawNavList(list: HTMLElement, { subject, lines, notice }: ListContents): void {
  // A name that is being typed holds its list still. The field asks for a drawing when it goes.
  if (list.querySelector("input")) return;
  const known = lists.get(list)!;
  const isNewSubject = known.subject !== subject;
  Object.assign(known, { subject, lines, notice });
  drawNotice(list);
  const isFolding = lines.some((line) => line.folds);
  if (!isFolding) setLength(list, lines.length);

  if (isNewSubject) list.scrollTop = 0;
  const selected = lines.findIndex((line) => line.isSelected);
  // A list that is hidden or folding can't scroll to a line, and makes up for it afterwards.
  if (!isFolding && list.clientHeight > 0 && (isNewSubject || known.selectedKey !== lines[selected]?.key)) {
    known.selectedKey = lines[selected]?.key;
    if (selected >= 0) reveal(list, selected);
  }
  cancelAnimationFrame(known.foldFrame ?? 0);
  drawLinesInSight(list);
  known.pill.place(isNewSubject);
  if (isFolding) followFolds(list);
}

/** The list is given its lines anew when a fold is over, since those of a shut block must go. */
function followFolds(list: HTMLElement): void {
  const known = lists.get(list)!;
  known.foldFrame = requestAnimationFrame(() => {
    const isOver = known.lines.some(({ folds }) => folds?.some(({ fold }) => fold.isOver()));
    drawLinesInSight(list, { onlyMoved: true });
    known.pill.place(true);
    if (isOver) redraw.topic(FOLDS);
    else followFolds(list);
  });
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

function drawLinesInSight(list: HTMLElement, how?: { onlyMoved: boolean }): void {
  const { lines, unfitted } = lists.get(list)!;
  const { spots, length } = spotsOf(lines);
  setLength(list, length);
  const { holder, lineHeight } = measure(list);
  const first = (list.scrollTop - holder.offsetTop) / lineHeight;
  const last = first + list.clientHeight / lineHeight;
  // A fold's frames have no time for making spare lines, or for cutting names. Both follow when it is over.
  const isFolding = lines.some((line) => line.folds);
  const made = new Set([...holder.children].map((element) => (element as HTMLElement).dataset.key));
  function isInReach({ line, top, cutOff }: Spot): boolean {
    const spare = !isFolding || made.has(line.key) ? SPARE_LINES : 0;
    return top > first - 1 - spare && top < last + spare && cutOff < 1 + spare;
  }
  const focusedKey = focusedLine(holder)?.dataset.key;
  const focused = lines.findIndex((line) => line.key === focusedKey);
  const isNearFocus = (index: number) => focused >= 0 && Math.abs(index - focused) <= KEY_REACH;
  const isDrawn = (spot: Spot, index: number) =>
    isInReach(spot) || spot.line.isSelected || isNearFocus(index);

  const drawn = spots.filter(isDrawn);
  const painted = placeLines(
    holder,
    drawn.map(({ line }) => line),
    how,
  );
  for (const [at, spot] of drawn.entries()) place(holder.children[at] as HTMLElement, spot);
  unfitted.push(...painted);
  if (!isFolding) fitNames(list, unfitted.splice(0));
}

/** A moving block is cut off at its lower edge, and the lines after it follow that edge. */
function spotsOf(lines: Line[]): { spots: Spot[]; length: number } {
  const shares = new Map<Fold, number>();
  let length = 0;
  const spots = lines.map((line) => {
    const spot = { line, top: length, cutOff: 0, opacity: 1 };
    for (const { fold, index, length: blockLength } of line.folds ?? []) {
      const share = shares.get(fold) ?? fold.share();
      shares.set(fold, share);
      spot.cutOff = Math.max(spot.cutOff, index + 1 - blockLength * share);
      spot.opacity *= share;
    }
    length += Math.max(0, 1 - spot.cutOff);
    return spot;
  });
  return { spots, length };
}

function place(element: HTMLElement, { line, top, cutOff, opacity }: Spot): void {
  // This costs no layout, which counts at every frame of a fold.
  element.style.translate = `0 ${top * 100}%`;
  element.style.opacity = line.folds ? String(opacity) : "";
  element.style.clipPath = cutOff > 0 ? `inset(0 0 ${Math.min(cutOff, 1) * 100}%)` : "";
  element.inert = line.folds?.some(({ fold }) => !fold.isOpening) ?? false;
}

function setLength(list: HTMLElement, lines: number): void {
  const holder = part(list, ".agent-nav-lines");
  holder.dataset.lines = String(lines);
  holder.style.height = `calc(${lines} * var(--h-row))`;
}

function reveal(list: HTMLElement, index: number): void {
  const { holder, lineHeight } = measure(list);
  const top = holder.offsetTop + index * lineHeight;
  list.scrollTop = Math.min(top, Math.max(list.scrollTop, top + lineHeight - list.clientHeight));
}

/** The style sheet says how tall a line is. In a hidden list it measures nothing, and any height will do. */
function measure(list: HTMLElement): { holder: HTMLElement; lineHeight: number } {
  const holder = part(list, ".agent-nav-lines");
  return { holder, lineHeight: holder.offsetHeight / Number(holder.dataset.lines) || 1 };
}

/**
 * While its text is the same, the notice keeps its element, and with it the focus. What its button does may
 * have changed all the same.
 */
function drawNotice(list: HTMLElement): void {
  const slot = part(list, ".agent-nav-notice");
  const known = lists.get(list)!;
  const { text = "", action } = known.notice ?? {};
  fillOnce(slot, [text, action?.label].join("\n"), () => {
    if (!text) return [];
    const button =
      action &&
      h(
        "button",
        { type: "button", class: "t-btn t-btn--link agent-list-action" },
        h("span", { class: "t-btn__label" }, action.label),
      );
    button?.addEventListener("click", () => known.notice?.action?.run(button));
    return [h("p", { class: "agent-nav-empty" }, text, button)];
  });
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
