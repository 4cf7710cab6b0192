/** The column's width and the terminal's height, and the dividers that change them. */
import { COLUMN_WIDTH_MIN, previewMaxWidth } from "../../../../../common/rules/preview/sizes.ts";
import { readStored, writeStored } from "../../../../shared/page-store.ts";
import { element } from "../../model/frame.ts";
import { ownState } from "../../model/own-state.ts";
import { redrawPreview } from "../../model/preview/column.ts";
import { column } from "../column-state.ts";
import { followDrag } from "./controls.ts";

export const PANEL_WIDTH_KEY = "tamsel_agent_preview_width";
const DEFAULT_WIDTH = 560;
const MIN_PANE_HEIGHT = 120;
const DEFAULT_TERMINAL_HEIGHT = 260;
const DIVIDER_PX = 1;
const KEY_STEP = 24;

/**
 * What the user has chosen, kept here as well in case the store refuses it. Only the width outlasts the page.
 */
const chosen = ownState(() => ({ width: 0, terminalHeight: DEFAULT_TERMINAL_HEIGHT }));

export interface Divider {
  id: string;
  label: string;
  orientation: "vertical" | "horizontal";
  least: number;
  most(): number;
  wanted(): number;
  choose(size: number): void;
}

export const widthDivider: Divider = {
  id: "agentPreviewDivider",
  label: "Resize preview",
  orientation: "vertical",
  least: COLUMN_WIDTH_MIN,
  most: () => previewMaxWidth(sharedRoom() - DIVIDER_PX, COLUMN_WIDTH_MIN),
  wanted: () =>
    column.openShare * element("agentWorkspace")!.offsetWidth ||
    chosen.width ||
    Number(readStored(PANEL_WIDTH_KEY)) ||
    DEFAULT_WIDTH,
  choose(width) {
    column.openShare = 0;
    chosen.width = width;
    writeStored(PANEL_WIDTH_KEY, String(width));
  },
};

export const heightDivider: Divider = {
  id: "agentShellDivider",
  label: "Resize terminal",
  orientation: "horizontal",
  least: MIN_PANE_HEIGHT,
  most: () => element("agentWorkspace")!.offsetHeight - MIN_PANE_HEIGHT - DIVIDER_PX,
  wanted: () => chosen.terminalHeight,
  choose(height) {
    chosen.terminalHeight = height;
  },
};

/** What the chat and the column have between them. */
export function sharedRoom(): number {
  const workspace = element("agentWorkspace")!;
  return (
    workspace.getBoundingClientRect().right -
    workspace.querySelector(".agent-middle")!.getBoundingClientRect().left
  );
}

/** What was chosen is kept as it is, so that it comes back when there is room for it again. */
export function sizeOf(divider: Divider, wanted = divider.wanted()): number {
  return Math.round(Math.max(divider.least, Math.min(divider.most(), wanted)));
}

export function tellSize(divider: Divider): void {
  Object.assign(element(divider.id)!, {
    ariaValueNow: String(sizeOf(divider)),
    ariaValueMin: String(divider.least),
    ariaValueMax: String(sizeOf(divider, Infinity)),
  });
}

export function bindDivider(divider: Divider): void {
  const { id, label, orientation } = divider;
  const handle = element(id)!;
  const [grows, shrinks] =
    orientation === "vertical" ? ["ArrowLeft", "ArrowRight"] : ["ArrowUp", "ArrowDown"];
  Object.assign(handle, { role: "separator", tabIndex: 0, ariaLabel: label, ariaOrientation: orientation });
  handle.addEventListener("keydown", (event) => {
    if (event.key !== grows && event.key !== shrinks) return;
    event.preventDefault();
    resize(divider, sizeOf(divider) + (event.key === grows ? KEY_STEP : -KEY_STEP));
  });
  handle.addEventListener("pointerdown", (press) => {
    if (press.button !== 0) return;
    press.preventDefault();
    dragDivider(divider, press, 1);
  });
}

export function dragDivider(divider: Divider, press: PointerEvent, threshold: number): void {
  const handle = element(divider.id)!;
  const along = (event: PointerEvent) => (divider.orientation === "vertical" ? event.clientX : event.clientY);
  const start = sizeOf(divider) + along(press);
  followDrag(press, {
    threshold,
    move(event) {
      // The captured pointer keeps the handle's cursor, and reaches no page that it crosses.
      handle.setPointerCapture(event.pointerId);
      handle.classList.add("is-dragging");
      resize(divider, start - along(event));
    },
    end: () => handle.classList.remove("is-dragging"),
  });
}

function resize(divider: Divider, size: number): void {
  divider.choose(sizeOf(divider, size));
  redrawPreview();
}
