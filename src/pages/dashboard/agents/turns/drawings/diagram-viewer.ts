/** A diagram over the whole window, to zoom into and move about in. */
import "./diagram-viewer.css";
import { dialog } from "../../../../design/dialog.ts";
import { h } from "../../../../design/elements.ts";
import { iconButton } from "../../../../design/icon-button.ts";
import type { IconName } from "../../../../design/icons.ts";
import { command, hasCommandKey } from "../../../../shared/key-presses.ts";
import { here, onMac } from "../../../../shared/platform-words.ts";
import { diagramCopyButton } from "./diagram-picture.ts";

const ZOOM_MIN = 0.25;
const ZOOM_MAX = 4;
const ZOOM_STEP = 1.25;
const FIT_MAX = 2;
const FIT_MARGIN = 48;
const ARROW_STEP = 60;

/** The width of the drawing that always stays in sight. */
const STRIP = 80;

/** One notch of a mouse's wheel would otherwise zoom as far as a long pinch. */
const WHEEL_LIMIT = 40;

export function openDiagramViewer(title: string, drawing: SVGSVGElement): void {
  const label = `${title}. Drag to move, pinch or ${onMac() ? "Command" : "Ctrl"} scroll to zoom.`;
  const area = h(
    "div",
    { class: "agent-diagram-area", tabindex: 0, role: "group", "aria-label": label },
    drawing,
  );
  const view = new DiagramView(area, drawing, showScale);
  const zoomOut = pressed("minus", "Zoom out", () => view.zoomBy(1 / ZOOM_STEP));
  const zoomIn = pressed("plus", "Zoom in", () => view.zoomBy(ZOOM_STEP));
  const readout = h("output", { "aria-live": "polite" });
  const textButton = (words: string, spoken: string, click: () => void) =>
    h("button", { type: "button", class: "t-btn t-btn--sm", "aria-label": spoken, click }, words);
  const tools = h(
    "div",
    { class: "agent-diagram-tools" },
    zoomOut,
    readout,
    zoomIn,
    textButton("Fit", "Fit the whole diagram", () => view.fit()),
    textButton("100%", "Real size, 100%", () => view.zoomTo(1)),
    h("hr"),
    diagramCopyButton(drawing),
    pressed("x", "Close", () => dialog.close()),
  );

  const { el, scrim } = dialog.open({ title, dismissible: true });
  scrim.classList.add("agent-diagram-scrim");
  el.classList.add("agent-diagram-viewer");
  el.tabIndex = -1;
  el.lastElementChild!.replaceWith(tools, area, footLine());
  el.addEventListener("keydown", (event) => onKey(event, view));
  bindPointer(area, view);
  // The observer is called once more when the viewer leaves the page, and then stops.
  const sizes = new ResizeObserver(() => (area.isConnected ? view.resized() : sizes.disconnect()));
  sizes.observe(area);
  view.resized();
  area.focus({ preventScroll: true });

  function showScale(scale: number): void {
    readout.textContent = `${Math.round(scale * 100)}%`;
    const hadFocus = document.activeElement;
    zoomOut.disabled = scale <= ZOOM_MIN + 1e-6;
    zoomIn.disabled = scale >= ZOOM_MAX - 1e-6;
    if (hadFocus?.matches(":disabled")) area.focus();
  }
}

/** Where the drawing lies in its area, and how large. */
class DiagramView {
  #scale = 1;
  #x = 0;
  #y = 0;
  #isFitted = true;
  readonly #area: HTMLElement;
  readonly #drawing: SVGSVGElement;
  readonly #painted: (scale: number) => void;

  constructor(area: HTMLElement, drawing: SVGSVGElement, painted: (scale: number) => void) {
    this.#area = area;
    this.#drawing = drawing;
    this.#painted = painted;
  }

  fit(): void {
    const { clientWidth, clientHeight } = this.#area;
    const { width, height } = this.#drawing.viewBox.baseVal;
    if (!clientWidth || !clientHeight) return;
    const fitting = Math.min((clientWidth - FIT_MARGIN) / width, (clientHeight - FIT_MARGIN) / height);
    this.#scale = clamp(fitting, ZOOM_MIN, FIT_MAX);
    this.#x = (clientWidth - width * this.#scale) / 2;
    this.#y = (clientHeight - height * this.#scale) / 2;
    this.#isFitted = true;
    this.#paint();
  }

  resized(): void {
    this.atOnce(() => (this.#isFitted ? this.fit() : this.move(0, 0)));
  }

  zoomBy(factor: number, at?: MouseEvent): void {
    this.zoomTo(this.#scale * factor, at);
  }

  /** The point under the pointer, or else in the middle, stays where it is. */
  zoomTo(wanted: number, at?: MouseEvent): void {
    const { left, top, width, height } = this.#area.getBoundingClientRect();
    const [x, y] = at ? [at.clientX - left, at.clientY - top] : [width / 2, height / 2];
    const scale = clamp(wanted, ZOOM_MIN, ZOOM_MAX);
    const share = 1 - scale / this.#scale;
    this.#scale = scale;
    this.move((x - this.#x) * share, (y - this.#y) * share);
  }

  move(byX: number, byY: number): void {
    const { width, height } = this.#drawing.viewBox.baseVal;
    this.#x = clamp(this.#x + byX, STRIP - width * this.#scale, this.#area.clientWidth - STRIP);
    this.#y = clamp(this.#y + byY, STRIP - height * this.#scale, this.#area.clientHeight - STRIP);
    this.#isFitted = false;
    this.#paint();
  }

  /** Makes a change without a transition. */
  atOnce(change: () => void): void {
    change();
    for (const glide of this.#drawing.getAnimations()) glide.finish();
  }

  #paint(): void {
    this.#drawing.style.transform = `translate(${this.#x}px, ${this.#y}px) scale(${this.#scale})`;
    this.#painted(this.#scale);
  }
}

const KEYS: Record<string, (view: DiagramView) => void> = {
  "+": (view) => view.zoomBy(ZOOM_STEP),
  "=": (view) => view.zoomBy(ZOOM_STEP),
  "-": (view) => view.zoomBy(1 / ZOOM_STEP),
  0: (view) => view.fit(),
  1: (view) => view.zoomTo(1),
  ArrowLeft: (view) => view.move(ARROW_STEP, 0),
  ArrowRight: (view) => view.move(-ARROW_STEP, 0),
  ArrowUp: (view) => view.move(0, ARROW_STEP),
  ArrowDown: (view) => view.move(0, -ARROW_STEP),
};

/** No key reaches the chat behind it. */
function onKey(event: KeyboardEvent, view: DiagramView): void {
  event.stopPropagation();
  const act = hasCommandKey(event) ? undefined : KEYS[event.key];
  // Left alone, the key that closes a tab would go on to close the window.
  if (act || command("w")(event)) event.preventDefault();
  act?.(view);
}

function bindPointer(area: HTMLElement, view: DiagramView): void {
  const onWheel = (event: WheelEvent) => {
    event.preventDefault();
    const factor = Math.exp(-0.01 * clamp(event.deltaY, -WHEEL_LIMIT, WHEEL_LIMIT));
    // A pinch arrives as the wheel with Control held.
    view.atOnce(() =>
      event.ctrlKey || event.metaKey ? view.zoomBy(factor, event) : view.move(-event.deltaX, -event.deltaY),
    );
  };
  area.addEventListener("wheel", onWheel, { passive: false });
  area.addEventListener("dblclick", (event) => view.zoomBy(2, event));

  let last: PointerEvent | undefined;
  area.addEventListener("pointerdown", (event) => {
    if (event.button === 0) area.setPointerCapture(event.pointerId);
    last = event;
  });
  area.addEventListener("pointermove", (event) => {
    if (!last || !area.hasPointerCapture(event.pointerId)) return;
    const [byX, byY] = [event.clientX - last.clientX, event.clientY - last.clientY];
    view.atOnce(() => view.move(byX, byY));
    last = event;
  });
}

function footLine(): HTMLElement {
  const key = (cap: string) => h("kbd", {}, cap);
  const dot = "\u00a0\u00a0·\u00a0\u00a0";
  const words = [
    `Drag to move${dot}Pinch or `,
    key(here("⌘")),
    ` scroll to zoom${dot}`,
    key("0"),
    ` fits${dot}`,
  ];
  return h("p", { class: "agent-diagram-foot" }, ...words, key("Esc"), " closes");
}

function pressed(icon: IconName, label: string, act: () => void): HTMLButtonElement {
  const button = iconButton(icon, label);
  button.addEventListener("click", act);
  return button;
}

function clamp(value: number, least: number, most: number): number {
  return Math.min(most, Math.max(least, value));
}
