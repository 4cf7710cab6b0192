/**
 * Runs in every frame of a page of another site, in a script world of its own. It tells the host what a browser would
 * draw outside the page's picture: the pointer's shape, lists, pickers and the context menu.
 */
import type { ViewOption } from "../../common/contract/records/web-view.ts";
import { type FrameNews, type FrameScript, type FromFrame, PAGE_SCHEMES } from "../chromium/web/messages.ts";
import { strokeHere } from "./keys.ts";
import { afterPage, on, rectOf } from "./web-events.ts";
import { followFields } from "./web-fields.ts";

const PICKER_TYPES = /^(?:date|datetime-local|month|week|time|color)$/;

/** Less than a notch of a mouse's wheel. */
const ZOOM_TURN = 40;

/** News of what a browser without a window can't draw. */
const DRAWN = /^(?:pointer|picker)$/;

const BURST_MS = 100;
const MOST_IN_BURST = 20;
/** The app's window draws a page's tooltips and lists, so their size must not be the page's to choose. */
const LONGEST_TEXT = 1000;
const MOST_OPTIONS = 1000;

/** With `isDrawnByBrowser` the page has a window, in which the browser draws the pointer and pickers. */
export function start(post: (message: FromFrame) => void, isDrawnByBrowser: boolean): FrameScript {
  let pointer: FromFrame["pointer"] = null;
  let look = "";
  let picking: HTMLSelectElement | HTMLInputElement | null = null;
  let hiddenCaret: Animation | undefined;
  let selectionChanged = false;
  let told = 0;

  /** A page that changes its title or its focus in a loop must not keep the app's window busy. */
  function tell(news: FrameNews): void {
    if (isDrawnByBrowser && DRAWN.test(news.kind)) return;
    if (told === 0) setTimeout(() => (told = 0), BURST_MS);
    // News of full screen always go out, or a page that fills the window could hide it behind other news.
    if (++told <= MOST_IN_BURST || news.kind === "full-screen") post({ ...news, pointer });
  }

  // Of a page with a window, the host knows only where the mouse was last pressed.
  on(isDrawnByBrowser ? "mousedown" : "mousemove", (event) => {
    if (window !== top) pointer = { x: event.x, y: event.y };
  });
  on("mousemove", (event, target) => {
    const next = {
      cursor: cursorAt(event, target),
      tooltip: target.closest("[title]")?.getAttribute("title")?.slice(0, LONGEST_TEXT) ?? "",
    };
    if (JSON.stringify(next) === look) return;
    look = JSON.stringify(next);
    tell({ kind: "pointer", ...next });
  });
  on("mouseout", () => {
    look = "";
  });

  on("mousedown", (event, target) => event.button === 0 && openList(event, target));
  on("keydown", (event, target) => {
    const { key, altKey } = event;
    if (key === " " || key === "Enter" || key === "F4" || (altKey && /^Arrow(?:Up|Down)$/.test(key)))
      openList(event, target);
    setTimeout(reportPicker, 0, target);
  });
  on("click", (_, target) => setTimeout(reportPicker, 0, target));
  on("click", (event) => (event.ctrlKey || event.metaKey || event.shiftKey) && openInTab(event));
  on("auxclick", (event) => event.button === 1 && openInTab(event));
  on("focusin", (_, target) => reportCaret(target));
  on("compositionstart", (_, target) => reportCaret(target));

  on("keydown", (event) => {
    const { key, command, alt, shift } = strokeHere(event);
    if (command && !alt && !shift && !event.repeat && (key === "l" || key === "t"))
      afterPage(event, () => tell({ kind: "unused-key", key }));
  });
  if (isDrawnByBrowser) followUser(tell);
  followZoom(tell);
  const fields = followFields(tell, (field) => {
    picking = field;
  });

  on("contextmenu", (event, target) => {
    afterPage(event, () => {
      event.preventDefault();
      const editable = target.matches(":read-write");
      const menu = { x: event.x, y: event.y, editable, hasSelection: selectedText() !== "" };
      tell({ kind: "menu", menu: { ...menu, link: linkOf(event) } });
    });
  });

  on("selectionchange", () => {
    if (!selectionChanged) tell({ kind: "selected" });
    selectionChanged = true;
  });
  // What the user has copied themselves has its formatting, which a copy of the selected words would take away. The
  // browser may tell of the selection only after that.
  on("copy", () => setTimeout(() => (selectionChanged = false)));
  navigation.addEventListener("navigate", (event) => {
    const { url } = event.destination;
    if (PAGE_SCHEMES.includes(new URL(url).protocol)) return;
    event.preventDefault();
    tell({ kind: "program", url });
  });
  confineFrames();
  if (window === top) {
    on("fullscreenchange", () => tell({ kind: "full-screen", on: document.fullscreenElement !== null }));
    on("DOMContentLoaded", followTitle);
  }

  /** The browser would fetch the link before the host could refuse its tab, and some links work only once. */
  function openInTab(event: Event): void {
    const url = linkOf(event);
    if (!url) return;
    afterPage(event, () => {
      event.preventDefault();
      tell({ kind: "link", url });
    });
  }

  function openList(event: Event, target: Element): void {
    if (isDrawnByBrowser || !isDropDown(target)) return;
    afterPage(event, () => {
      event.preventDefault();
      target.focus();
      picking = target;
      tell({ kind: "picker", picker: { kind: "select", rect: rectOf(target), options: optionsOf(target) } });
    });
  }

  /**
   * Only the browser knows which part of a field opens its picker. So this runs after the click, and looks
   * whether one is open.
   */
  function reportPicker(target: Element): void {
    const field = [target, document.activeElement].find(isOpenField);
    if (!field) return;
    picking = field;
    const { type, value, min, max, step } = field;
    tell({ kind: "picker", picker: { kind: "field", rect: rectOf(field), type, value, min, max, step } });
  }

  function reportCaret(target: Element): void {
    const selection = getSelection();
    const caret = selection?.rangeCount ? selection.getRangeAt(0).getClientRects()[0] : undefined;
    const { x, y } = caret ?? target.getBoundingClientRect();
    if (target.matches(":read-write")) tell({ kind: "caret", x, y });
  }

  function followTitle(): void {
    let title = "";
    const report = () => {
      if (document.title !== title) tell({ kind: "title" });
      title = document.title;
    };
    report();
    if (document.head)
      new MutationObserver(report).observe(document.head, {
        childList: true,
        characterData: true,
        subtree: true,
      });
  }

  return {
    pick(value) {
      if (!picking) return;
      const read = (field: NonNullable<typeof picking>) =>
        "selectedIndex" in field ? String(field.selectedIndex) : field.value;
      if (read(picking) === value) return;
      if (picking instanceof HTMLSelectElement) picking.selectedIndex = Number(value);
      else picking.value = value;
      fields.noteEdit(picking);
      picking.dispatchEvent(new Event("input", { bubbles: true, composed: true }));
      picking.dispatchEvent(new Event("change", { bubbles: true }));
    },
    showCaret(on) {
      hiddenCaret?.cancel();
      // An animation changes how the field looks without touching the page's document.
      const hidden = { caretColor: "transparent", caretAnimation: "manual" };
      if (!on) hiddenCaret = document.activeElement?.animate([hidden, hidden], { fill: "forwards" });
    },
    takeSelection() {
      const isNew = selectionChanged;
      selectionChanged = false;
      const holders = [focusedElement(), getSelection()?.anchorNode?.parentElement];
      return isNew && !holders.some((holder) => holder?.matches(":read-write")) ? selectedText() : "";
    },
    hasEdits: fields.hasEdits,
    leaveFullScreen: () => void leaveFullScreen().catch(() => {}),
  };
}

/**
 * Keeps frames from addresses of other programs. No script hears of the address that a frame begins with, so
 * the document gets a policy for those. The policy has to be there before the page's own scripts run, and
 * still holds after its element is removed.
 */
function confineFrames(): void {
  const policy = document.createElement("meta");
  policy.httpEquiv = "Content-Security-Policy";
  policy.content = ["frame-src", "object-src"].map((kind) => [kind, ...PAGE_SCHEMES].join(" ")).join("; ");
  const begun = new MutationObserver(add);
  function add(): void {
    if (!document.head) return;
    begun.disconnect();
    document.head.prepend(policy);
    policy.remove();
  }
  begun.observe(document, { childList: true, subtree: true });
  add();
  on("DOMContentLoaded", () => begun.disconnect());
}

/** A page may have put one element after the other into full screen. Each is left by itself. */
async function leaveFullScreen(): Promise<void> {
  document.exitPointerLock();
  while (document.fullscreenElement) await document.exitFullscreen();
}

/** Reports what the user does in the browser's own window, where the host sees nothing of it. */
function followUser(tell: (news: FrameNews) => void): void {
  const held = ({ altKey, ctrlKey, metaKey, shiftKey }: MouseEvent | KeyboardEvent) => ({
    altKey,
    ctrlKey,
    metaKey,
    shiftKey,
  });
  for (const type of ["mousedown", "mouseup"] as const)
    on(type, (event) => {
      const { x, y, button, buttons, detail } = event;
      tell({ kind: "used", input: { type, x, y, button, buttons, detail, ...held(event) } });
    });
  for (const type of ["keydown", "keyup"] as const)
    on(type, (event) => {
      const { key, code, keyCode, location, repeat } = event;
      tell({ kind: "used", input: { type, key, code, keyCode, location, repeat, ...held(event) } });
    });
}

/** A pinch comes as many small turns of the wheel. A map or a drawing that zooms itself keeps them. */
function followZoom(tell: (news: FrameNews) => void): void {
  let turned = 0;
  const turn = (deltaY: number) => {
    turned += deltaY;
    if (Math.abs(turned) < ZOOM_TURN) return;
    tell({ kind: "zoom", step: turned > 0 ? "out" : "in" });
    turned = 0;
  };
  on("wheel", (event) => {
    if (!event.ctrlKey) return;
    afterPage(event, () => {
      // A browser with a window would zoom the page too, and nothing but the wheel would take that back.
      event.preventDefault();
      turn(event.deltaY);
    });
  });
}

/** A list box, and a list that the page styles itself, are part of the page's picture. */
function isDropDown(element: Element): element is HTMLSelectElement {
  if (!(element instanceof HTMLSelectElement) || element.multiple || element.size > 1) return false;
  return !element.disabled && getComputedStyle(element, "::picker(select)").appearance !== "base-select";
}

function isOpenField(element: Element | null): element is HTMLInputElement {
  return element instanceof HTMLInputElement && PICKER_TYPES.test(element.type) && element.matches(":open");
}

/**
 * The options to show. Of a very long list, these are the ones around the chosen one. Typing and the arrow keys still
 * reach the others.
 */
function optionsOf(select: HTMLSelectElement): ViewOption[] {
  const first = Math.max(0, Math.min(select.selectedIndex - MOST_OPTIONS / 2, select.length - MOST_OPTIONS));
  return [...select.options]
    .slice(first, first + MOST_OPTIONS)
    .filter((option) => getComputedStyle(option).display !== "none")
    .map((option) => ({
      index: option.index,
      label: option.label.slice(0, LONGEST_TEXT),
      group: option.closest("optgroup")?.label.slice(0, LONGEST_TEXT) ?? "",
      selected: option.selected,
      disabled: option.matches(":disabled"),
    }));
}

/**
 * The cursor's name. When it has pictures, only the last word counts: the app's page must not fetch what a site names.
 */
function cursorAt({ x, y }: MouseEvent, target: Element): string {
  const { cursor, userSelect } = getComputedStyle(target);
  if (cursor !== "auto") return /[a-z-]*$/.exec(cursor)![0];
  if (target.matches(":read-write")) return "text";
  const node = document.caretPositionFromPoint(x, y)?.offsetNode;
  if (userSelect === "none" || !(node instanceof Text)) return "default";
  const range = new Range();
  range.selectNodeContents(node);
  const holds = ({ left, right, top, bottom }: DOMRect) => x >= left && x <= right && y >= top && y <= bottom;
  return [...range.getClientRects()].some(holds) ? "text" : "default";
}

function linkOf(event: Event): string {
  return event.composedPath().find((stop) => stop instanceof HTMLAnchorElement)?.href ?? "";
}

/** The document itself names only the web component around it. */
function focusedElement(): Element | null {
  let focused = document.activeElement;
  while (focused?.shadowRoot?.activeElement) focused = focused.shadowRoot.activeElement;
  return focused;
}

const selectedText = () => getSelection()?.toString() ?? "";
