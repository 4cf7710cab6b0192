/** The sidebar's two dividers: its border with the chat, and the line between its lists. */

import { CHAT_WIDTH_MIN, COLUMN_WIDTH_MIN } from "../../../../../common/rules/preview/sizes.ts";
import { readStored, writeStored } from "../../../../shared/page-store.ts";
import { holdFitting } from "../list/fit-names.ts";

export const NAV_WIDTH_KEY = "tamsel_agent_nav_width";
export const PANE_SPLIT_KEY = "tamsel_agent_pane_split";

const NAV_MIN = 176;
const NAV_MAX = 380;
/** The lines on both sides of the chat. */
const DIVIDERS_PX = 2;
const PANE_TOP_MIN = 84;
/** What the line and the Agents section keep below the projects. */
const PANE_BOTTOM_MIN = 180;
const RESIZE_STEP = 16;

/** One divider. A size of 0 is the one the style sheet gives. */
interface Divider {
  handle: HTMLElement;
  /** The part whose size it sets. */
  part: HTMLElement;
  side: "width" | "height";
  key: string;
  marker: string;
  property: string;
  least: number;
  most(): number;
}

export function bindPaneResizers(workspace: HTMLElement): void {
  const { width, split } = dividersOf(workspace);

  function choose(divider: Divider, size: number): void {
    const fitted = show(workspace, divider, size);
    writeStored(divider.key, fitted ? String(fitted) : null);
  }

  function bind(divider: Divider, handles: HTMLElement[], [back, forth]: string[]): void {
    divider.handle.addEventListener("keydown", (event) => {
      if (event.key !== back && event.key !== forth) return;
      event.preventDefault();
      choose(divider, sizeOf(divider) + (event.key === back ? -RESIZE_STEP : RESIZE_STEP));
    });
    new ResizeObserver(() => tellSize(divider)).observe(divider.part);
    for (const handle of handles) {
      handle.addEventListener("dblclick", (event) => isOnControl(event) || choose(divider, 0));
      handle.addEventListener("pointerdown", (event) => {
        if (event.button === 0 && !isOnControl(event))
          dragDivider(event, divider, (size) => choose(divider, size));
      });
    }
  }

  bind(width, [width.handle], ["ArrowLeft", "ArrowRight"]);
  bind(
    split,
    [split.handle, workspace.querySelector<HTMLElement>("#agentSessionsHead")!],
    ["ArrowUp", "ArrowDown"],
  );
  window.addEventListener("resize", () => reclampPaneSizes(workspace));
}

/** Fits the stored sizes, not those on screen, into the room there is: a size comes back when there is room again. */
export function reclampPaneSizes(workspace: HTMLElement): void {
  for (const divider of Object.values(dividersOf(workspace)))
    show(workspace, divider, Math.max(0, Number(readStored(divider.key)) || 0));
}

function dividersOf(workspace: HTMLElement): { width: Divider; split: Divider } {
  const find = (selector: string) => workspace.querySelector<HTMLElement>(selector)!;
  const pane = find(".agent-nav-pane");
  const width: Divider = {
    handle: find("#agentNavResizer"),
    part: pane,
    side: "width",
    key: NAV_WIDTH_KEY,
    marker: "has-nav-width",
    property: "--agent-nav-w",
    least: NAV_MIN,
    most: () => maxNavWidth(workspace),
  };
  const split: Divider = {
    handle: find("#agentPaneRule"),
    part: find(".agent-pane-section"),
    side: "height",
    key: PANE_SPLIT_KEY,
    marker: "has-pane-split",
    property: "--agent-split",
    least: PANE_TOP_MIN,
    // A hidden view measures nothing, which is no reason to shrink.
    most: () => (pane.offsetHeight < 1 ? Infinity : pane.offsetHeight - PANE_BOTTOM_MIN),
  };
  return { width, split };
}

function show(workspace: HTMLElement, divider: Divider, size: number): number {
  const fitted = size && clamp(divider, size);
  workspace.classList.toggle(divider.marker, fitted > 0);
  workspace.style.setProperty(divider.property, fitted ? `${fitted}px` : null);
  return fitted;
}

/** Screen readers are told the size on screen, which the style sheet gives until somebody moves the divider. */
function tellSize(divider: Divider): void {
  const size = Math.round(sizeOf(divider));
  if (size === 0) return;
  divider.handle.ariaValueNow = String(size);
  divider.handle.ariaValueMin = String(Math.min(size, divider.least));
  divider.handle.ariaValueMax = String(Math.max(size, divider.most()));
}

/**
 * The largest width of the sidebar. A preview beside the chat gets narrower first. The style sheet limits the
 * sidebar too, for a preview that opens later.
 */
function maxNavWidth(workspace: HTMLElement): number {
  const hasPreview = workspace.querySelector("#agentPreviewDivider:not([hidden])") !== null;
  const others = CHAT_WIDTH_MIN + (hasPreview ? COLUMN_WIDTH_MIN + DIVIDERS_PX : 0);
  return workspace.offsetWidth < 1 ? NAV_MAX : Math.min(NAV_MAX, workspace.offsetWidth - others);
}

function clamp({ least, most }: Divider, size: number): number {
  return Math.max(least, Math.min(most(), Math.round(size)));
}

function sizeOf({ part, side }: Divider): number {
  return part.getBoundingClientRect()[side];
}

/** The Agents heading is a handle too, but not the buttons in it. */
function isOnControl(event: Event): boolean {
  return (event.target as Element).closest("button") !== null;
}

/**
 * During the drag, only the part's own style changes. A property of the workspace would restyle all in it.
 */
function dragDivider(press: PointerEvent, divider: Divider, done: (size: number) => void): void {
  press.preventDefault();
  const { handle, part, side } = divider;
  const along = (event: PointerEvent) => (side === "width" ? event.clientX : event.clientY);
  const start = sizeOf(divider) - along(press);
  const grip = press.currentTarget as HTMLElement;
  const drag = new AbortController();
  let size = 0;

  // The captured pointer keeps the handle's cursor and goes on reporting, whatever it crosses.
  grip.setPointerCapture(press.pointerId);
  handle.classList.add("is-dragging");
  holdFitting(true);
  grip.addEventListener(
    "pointermove",
    (event) => {
      if (!size && along(event) === along(press)) return;
      size = clamp(divider, start + along(event));
      part.style.cssText = `flex: none; min-${side}: ${size}px; max-${side}: ${size}px`;
    },
    drag,
  );
  grip.addEventListener(
    "lostpointercapture",
    () => {
      drag.abort();
      part.style.cssText = "";
      handle.classList.remove("is-dragging");
      if (size) done(size);
      holdFitting(false);
    },
    drag,
  );
}
