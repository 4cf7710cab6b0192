/** Where the mouse can reach an element, and whether it did. */
import { oneLine } from "../../../common/rules/one-line.ts";

const LONGEST_DESCRIPTION = 40;
/** How long a frame is waited for. A page that isn't drawn, such as a frame out of sight, never has one. */
const NO_FRAME_MS = 100;
/** What covers an element at one place of the view, such as a header that stays, may leave it free at another. */
const ALIGNMENTS = ["center", "end", "start"] as const;
const BOXES = "input[type=checkbox], input[type=radio]";
const USABLE = "input, textarea, select, button, a, [tabindex], [role]";
const MOST_BOXES = 4;
const LONGEST_WATCH_MS = 3000;
const PRESS_EVENTS = ["pointerdown", "mousedown", "pointerup", "mouseup", "click", "dblclick"];

export interface Place {
  /** The middle of what the user would click, in the frame's own view. */
  x: number;
  y: number;
  /** Until it rests, a click may miss. */
  isMoving: boolean;
  /**
   * The click would hit a part of the field, such as its placeholder. It has worked if the field then has the
   * focus.
   */
  isUnderPart: boolean;
  /** Where the frame's document begins in its view; null for the page itself. */
  origin: { x: number; y: number } | null;
}

export interface Obstacle {
  problem: "gone" | "disabled" | "not visible" | "covered";
  /** Describes the element that covers it. */
  cover: string;
  /** The cover floats over the page, so that a user couldn't even see the element. */
  isOverlay: boolean;
  /** A checkbox or radio button under a drawn one, which passes clicks on by a script of its own. */
  isDrawnBox: boolean;
}

/**
 * Scrolls the element to where a click reaches it. `misses` is the number of tries that failed so far: each
 * try begins with another alignment.
 */
export async function placeOf(element: Element, misses: number): Promise<Place | Obstacle> {
  if (!element.isConnected) return obstacle("gone");
  if (isDisabled(element)) return obstacle("disabled");
  // Many checkboxes are hidden. Their label draws them and takes the click.
  const parts = [element, ...((element as HTMLInputElement).labels ?? []), ...drawnFor(element)];
  let found: Place | Obstacle = obstacle("not visible");
  for (const part of parts) {
    const here = await placeOfPart(part, element, misses);
    if ("x" in here) return here;
    if (found.problem === "not visible") found = here;
  }
  const isDrawnBox = element.matches(BOXES) && element.getClientRects().length > 0 && !found.isOverlay;
  return { ...found, isDrawnBox };
}

async function placeOfPart(part: Element, element: Element, misses: number): Promise<Place | Obstacle> {
  let first: Element | null = null;
  for (const block of [null, ...ALIGNMENTS, ALIGNMENTS[0]].slice(misses % ALIGNMENTS.length)) {
    if (block) part.scrollIntoView({ block, inline: block, behavior: "instant" });
    const middle = middleOf(part);
    if (!middle) return obstacle("not visible");
    const hit = elementAt(middle.x, middle.y, part.ownerDocument);
    if (hit && takesClickOf(element, hit)) {
      await nextFrame();
      await nextFrame();
      const later = middleOf(part);
      const isMoving = later?.x !== middle.x || later.y !== middle.y;
      const isPage = part.ownerDocument.defaultView === top;
      const isUnderPart = !isOn(element, pathFrom(hit)) && !hostsOf(element).includes(hit);
      const origin = isPage ? null : cornerOf(part.ownerDocument);
      return { ...(later ?? middle), isMoving, isUnderPart, origin };
    }
    first ??= hit;
  }
  return obstacle("covered", first && describe(first), first !== null && floatsOver(element, first));
}

function obstacle(problem: Obstacle["problem"], cover: string | null = "", isOverlay = false): Obstacle {
  return { problem, cover: cover ?? "", isOverlay, isDrawnBox: false };
}

/**
 * Clicks a box by script. Returns whether it is now as a click would have left it. Frameworks set that a
 * moment later.
 */
export async function clickBox(box: HTMLInputElement): Promise<boolean> {
  const before = box.checked;
  box.click();
  await nextFrame();
  await nextFrame();
  return box.checked !== before || (box.type === "radio" && before);
}

/**
 * Blocks every press of the mouse that would miss the element, since the page may have moved since it was
 * measured. `end` returns what a press hit: "" for the element, otherwise a description. Undefined means that
 * there was no press.
 */
export function watchPress(element: Element): { end(): string | undefined } {
  const view = element.ownerDocument.defaultView!;
  let met: string | undefined;
  const end = () => {
    for (const type of PRESS_EVENTS) view.removeEventListener(type, hear, true);
    return met;
  };
  const hear = (event: Event) => {
    // The browser may lose the press on its way into a frame, and deliver only its end.
    if (!event.isTrusted || (met === undefined && event.type !== PRESS_EVENTS[0])) return;
    const path = event.composedPath();
    met ??= isOn(element, path) || path.includes(boxOf(element)) ? "" : describe(path[0] as Element);
    if (!met) return;
    event.preventDefault();
    event.stopImmediatePropagation();
  };
  for (const type of PRESS_EVENTS) view.addEventListener(type, hear, true);
  // Ends the watch if the caller never does.
  setTimeout(end, LONGEST_WATCH_MS);
  return { end };
}

/** What lies over a frame at this place of the page, or null for nothing. */
export function coverOfFrame(x: number, y: number): string | null {
  const hit = elementAt(x, y, document);
  if (!hit) return "";
  return hit.matches("iframe, frame") ? null : describe(hit);
}

export function isDisabled(element: Element): boolean {
  const control = element.closest("button, input, select, textarea, option, [aria-disabled]") ?? element;
  return (
    control.matches(":disabled, [aria-disabled=true]") || (element as HTMLInputElement).disabled === true
  );
}

export function describe(element: Element): string {
  // biome-ignore lint/performance/useDomNodeTextContent: the content holds scripts and hidden parts too
  const text = oneLine((element as HTMLElement).innerText ?? "").slice(0, LONGEST_DESCRIPTION);
  const id = element.id && `#${element.id}`;
  const first = element.classList?.[0];
  return `${element.localName ?? "page"}${id}${first ? `.${first}` : ""}${text ? ` "${text}"` : ""}`;
}

/** How many pixels the wheel has to turn for the box around an element to show what comes next. */
export function roomAround(element: Element): number {
  for (let box: Element | null = element; box; box = parentOf(box) as Element | null)
    if (box.scrollHeight > box.clientHeight && /auto|scroll/.test(getComputedStyle(box).overflowY))
      return Math.min(box.clientHeight, innerHeight);
  return innerHeight;
}

/**
 * The middle of an element, or null if it can't be seen. An element with `display: contents` has no box of
 * its own, so its first child counts.
 */
function middleOf(element: Element): { x: number; y: number } | null {
  const style = getComputedStyle(element);
  if (style.display === "contents") {
    for (const child of (element.shadowRoot ?? element).children) {
      const middle = middleOf(child);
      if (middle) return middle;
    }
    return null;
  }
  // A link that goes over two lines has a box on each.
  const box = [...element.getClientRects()].find(({ width, height }) => width > 0.5 && height > 0.5);
  if (!box || style.visibility !== "visible") return null;
  return { x: box.x + box.width / 2, y: box.y + box.height / 2 };
}

function elementAt(x: number, y: number, document: Document): Element | null {
  let hit = document.elementFromPoint(x, y);
  while (hit?.shadowRoot) {
    const inner = hit.shadowRoot.elementFromPoint(x, y);
    if (!inner || inner === hit) break;
    hit = inner;
  }
  return hit;
}

/** Whether a click on `hit` is one on the element, as far as the page tells. */
function takesClickOf(element: Element, hit: Element): boolean {
  const path = pathFrom(hit);
  // For words in a component's slot, the browser names the component.
  return isOn(element, path) || hostsOf(element).includes(hit) || path.includes(boxOf(element));
}

function pathFrom(element: Element): Node[] {
  const path: Node[] = [];
  for (let node: Node | null = element; node; node = parentOf(node)) path.push(node);
  return path;
}

/**
 * The outermost element around a text field that holds nothing else to use, only such things as a placeholder
 * or an arrow.
 */
function boxOf(element: Element): Element {
  let box = element;
  if (!element.matches("input, textarea") || element.matches(BOXES)) return box;
  for (let level = 0; level < MOST_BOXES && box.parentElement; level++) {
    if (box.parentElement.querySelectorAll(USABLE).length > 1) break;
    box = box.parentElement;
  }
  return box;
}

/** Some libraries hide the options of a list, for screen readers alone, and draw others beside them without a role. */
function drawnFor(element: Element): Element[] {
  const around = element.matches("[role=option]") && element.closest("[role=listbox]")?.parentElement;
  if (!around || middleOf(element)) return [];
  const name = oneLine(element.ariaLabel || element.textContent);
  const drawn = [...around.querySelectorAll("*")].filter(
    (other) => oneLine(other.textContent) === name && middleOf(other),
  );
  // The elements found must lie in each other. Otherwise two options have this name.
  const isOne = drawn.every((other) => drawn[0]!.contains(other));
  return isOne ? drawn.slice(0, 1) : [];
}

/** Whether an event with this path reaches the element, or what stands for it. */
function isOn(element: Element, path: EventTarget[]): boolean {
  const closed = hostsOf(element).findLast(({ shadowRoot }) => !shadowRoot);
  const control = element instanceof HTMLLabelElement && element.control;
  const [drawn] = drawnFor(element);
  return path.some(
    (node) =>
      node === element ||
      node === closed ||
      node === drawn ||
      node === control ||
      (node instanceof HTMLLabelElement && node.control === element),
  );
}

/** The components in which the element lies, from the inside out. */
function hostsOf(element: Element): Element[] {
  const root = element.getRootNode();
  return root instanceof ShadowRoot ? [root.host, ...hostsOf(root.host)] : [];
}

/** The parent in the page as it is drawn, where what lies in a component's slot is inside that component. */
export function parentOf(node: Node): Node | null {
  return (node as Element).assignedSlot ?? node.parentNode ?? (node as ShadowRoot).host ?? null;
}

function floatsOver(element: Element, cover: Element): boolean {
  for (let node: Node | null = cover; node instanceof Element; node = parentOf(node)) {
    if (node.contains(element)) return false;
    if (/fixed|sticky/.test(getComputedStyle(node).position)) return true;
  }
  return false;
}

function cornerOf({ documentElement }: Document): { x: number; y: number } {
  const { x, y } = documentElement.getBoundingClientRect();
  return { x, y };
}

function nextFrame(): Promise<unknown> {
  return new Promise((done) => {
    requestAnimationFrame(done);
    setTimeout(done, NO_FRAME_MS);
  });
}
