/** A control asks for a tooltip with `data-tip`, and may add `data-kbd` and `data-tip-side`. A `title` is shown alike. */
import { h } from "./elements.ts";
import { settle } from "./motion.ts";
import { openLayers } from "./open-layer.ts";
import { fitsBelow, GAP, placeInWindow, sizeOf } from "./placement.ts";

const DELAY_MS = 400;
/** For this long after one tooltip, the next shows at once. */
const WARM_MS = 600;
const SIDE_GAP = 10;

export const tooltips = createTooltips();

function createTooltips() {
  let tip: HTMLElement | undefined;
  let target: Element | null = null;
  let title: BorrowedTitle | undefined;
  let delayMs = DELAY_MS;
  let pending: number | undefined;
  let warmth: number | undefined;
  /**
   * The control under the pointer, until the pointer moves on it. It may have come there because the page
   * moved, and then nobody has pointed at it yet.
   */
  let arrived: Element | null = null;
  /** Updates the shown tooltip when its control's `data-tip` changes. */
  const rewritten = new MutationObserver(() => {
    if (!target || !tip?.classList.contains("is-on")) return;
    const text = textOf(target);
    if (text) show(tip, target, text);
    else tip.classList.remove("is-on");
  });

  const textOf = (control: Element) => control.getAttribute("data-tip") ?? title?.text() ?? "";

  /** Returns the function that stops the watching. */
  function install({
    scope = document,
    delay = DELAY_MS,
  }: {
    scope?: Document | Element;
    delay?: number;
  } = {}) {
    tip ??= h("div", { class: "t-tip", role: "tooltip" });
    document.body.append(tip);
    delayMs = delay;
    const watching = new AbortController();
    const { signal } = watching;
    scope.addEventListener("pointerover", ({ target: under }) => enter(under), { signal });
    scope.addEventListener("pointermove", pointAtArrived, { signal });
    const outline = scope instanceof Document ? scope.documentElement : scope;
    outline.addEventListener("pointerleave", () => enter(null), { signal });
    for (const type of ["pointerdown", "keydown", "scroll"])
      document.addEventListener(type, hide, { capture: true, signal });
    return () => watching.abort();
  }

  function hide(): void {
    putAway();
    cool();
  }

  function enter(under: EventTarget | null): void {
    const nearest = (selector: string) => (under instanceof Element ? under.closest(selector) : null);
    // In a menu or a dialog it is the browser that shows titles, such as the reason why an item can't be chosen.
    const titled = hasOpenLayer() ? null : nearest("[title]");
    if (titled !== title?.element) {
      title?.giveBack();
      title = titled ? borrowTitle(titled) : undefined;
    }
    const control = nearest("[data-tip], [title]");
    if (control === (arrived ?? target)) return;
    if (tip?.classList.contains("is-on")) {
      cool();
      warmth = window.setTimeout(cool, WARM_MS);
    }
    putAway();
    arrived = control;
  }

  function pointAtArrived(): void {
    if (!arrived) return;
    const control = arrived;
    arrived = null;
    target = control;
    rewritten.observe(control, { attributeFilter: ["data-tip"] });
    const showNow = () => tip && show(tip, control, textOf(control));
    pending = window.setTimeout(showNow, warmth === undefined ? delayMs : 0);
  }

  function putAway(): void {
    clearTimeout(pending);
    rewritten.disconnect();
    tip?.classList.remove("is-on");
    target = null;
    arrived = null;
  }

  function cool(): void {
    clearTimeout(warmth);
    warmth = undefined;
  }

  return { install, hide };
}

interface BorrowedTitle {
  element: Element;
  text(): string;
  giveBack(): void;
}

/** While the pointer is on an element its `title` is empty, since the browser would show it in a tooltip of its own. */
function borrowTitle(element: Element): BorrowedTitle {
  let text: string | null = null;
  const redrawn = new MutationObserver(take);
  function take(): void {
    text = element.getAttribute("title");
    if (text) element.setAttribute("title", "");
    redrawn.takeRecords();
  }
  take();
  redrawn.observe(element, { attributeFilter: ["title"] });
  return {
    element,
    text: () => text ?? "",
    giveBack() {
      redrawn.disconnect();
      if (text) element.setAttribute("title", text);
    },
  };
}

const hasOpenLayer = () => Boolean(openLayers.menu || openLayers.dialog);

function show(tip: HTMLElement, control: Element, text: string): void {
  if (!text || !control.isConnected || hasOpenLayer()) return;
  const keys = control.getAttribute("data-kbd");
  tip.replaceChildren(h("span", {}, text));
  if (keys) tip.append(h("kbd", { class: "t-keycap" }, keys));
  placeInWindow(tip, spotBeside(control, tip));
  settle(tip);
  tip.classList.add("is-on");
}

function spotBeside(control: Element, tip: HTMLElement): { left: number; top: number } {
  // `data-tip-side` on a row holds for all controls in it.
  const asking = control.closest("[data-tip-side]") ?? control;
  const side = asking.getAttribute("data-tip-side");
  const box = asking.getBoundingClientRect();
  const { width, height } = sizeOf(tip);
  const beside = side === "left" || side === "right";
  const top = beside ? box.top + (box.height - height) / 2 : box.bottom + GAP;
  const above = side === "top" || !fitsBelow(top, height);
  let left = box.left + (box.width - width) / 2;
  if (beside) left = side === "right" ? box.right + SIDE_GAP : box.left - width - SIDE_GAP;
  return { left, top: above ? box.top - height - GAP : top };
}
