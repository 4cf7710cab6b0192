/** The one menu and the one dialog that a page may have open. Tooltips, menus and dialogs all ask here. */
import { strokeOf } from "../../common/rules/strokes.ts";

export interface Layer {
  element: HTMLElement;
  /** The control it belongs to. */
  anchor?: HTMLElement | undefined;
  /** Gets each key before the focused element does. A key whose default it prevents goes no further. */
  onKey(event: KeyboardEvent): void;
  close(instant?: boolean): void;
}

export const openLayers: Record<"menu" | "dialog", Layer | null> = { menu: null, dialog: null };

/** Before this call, the caller must have closed any open layer of the same kind. */
export function setOpenLayer(kind: keyof typeof openLayers, layer: Layer): void {
  openLayers[kind] = layer;
  // Adding the same listener again does nothing.
  document.addEventListener("keydown", offerKey, { capture: true });
}

/** Only the topmost layer has the keys: a menu may be opened from inside a dialog, never the other way round. */
function offerKey(event: KeyboardEvent): void {
  const top = openLayers.menu ?? openLayers.dialog;
  // While an input method composes, Escape and Return are its own.
  if (!top || event.isComposing) return;
  const { key, control, meta } = strokeOf(event, "");
  // In a shell this deletes a word. Here it would close the window, and all that is filled in would be lost.
  if (openLayers.dialog && key === "w" && (control || meta)) event.preventDefault();
  else top.onKey(event);
  if (event.defaultPrevented) event.stopPropagation();
}
