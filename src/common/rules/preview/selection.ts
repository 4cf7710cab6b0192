/** Copy on select: when a selection is finished, and whether it goes to the clipboard. */
import type { Point } from "../../contract/records/geometry.ts";
import { strokeOf } from "../strokes.ts";
import type { PreviewKey } from "./keys.ts";

const LONGEST_COPY = 1_000_000;
const DRAG_DISTANCE = 4;
const MOVING_KEYS = /^(?:Arrow(?:Up|Down|Left|Right)|Home|End|PageUp|PageDown)$/;
const NO_TEXT_TYPES = /^(?:button|checkbox|color|file|hidden|image|radio|range|reset|submit)$/;

/** Empty for nothing. A copy that was cut short would paste as if it were whole, so a long one is left alone. */
export function copyableSelection(text: unknown): string {
  return typeof text === "string" && text.trim() && text.length <= LONGEST_COPY ? text : "";
}

/** As much of a page's node as the rule reads. */
export interface PageNode {
  nodeType: number;
  nodeName: string;
  parentElement: PageNode | null;
  isContentEditable?: boolean;
  type?: unknown;
}

/** Text in a field is mostly selected to be replaced, and copying it would overwrite what is about to be pasted. */
export function isEditableNode(node: PageNode | null | undefined): boolean {
  const element = node?.nodeType === 1 ? node : node?.parentElement;
  if (!element) return false;
  if (element.isContentEditable || element.nodeName === "TEXTAREA") return true;
  return element.nodeName === "INPUT" && !NO_TEXT_TYPES.test(String(element.type ?? "text").toLowerCase());
}

/** Whether this release of a key ends a selection made with the keyboard. */
export function isSelectionKey(event: PreviewKey): boolean {
  if (event.type !== "keyup") return false;
  const { key, control, meta, shift } = strokeOf(event, "");
  if (key === "Shift" || ((meta || control) && key === "a")) return true;
  return shift && MOVING_KEYS.test(key);
}

export interface PreviewMouse extends Point {
  type: string;
  button: number;
  detail: number;
  shiftKey: boolean;
}

/** A plain click ends none: it would copy an old selection over what was copied elsewhere meanwhile. */
export function isSelectionMouseUp(down: Point | null, up: PreviewMouse): boolean {
  if (up.type !== "mouseup" || up.button !== 0) return false;
  if (up.detail >= 2 || up.shiftKey) return true;
  return down !== null && Math.hypot(up.x - down.x, up.y - down.y) >= DRAG_DISTANCE;
}
