import { type Stroke, strokeOf } from "../../common/rules/strokes.ts";
import { matchesKey } from "../chromium/keys/accelerators.ts";
import type { KeyPattern, KeyPress } from "../desktop.ts";

export interface KeyWatch {
  takes: readonly KeyPattern[];
  reportAll: boolean;
}

/** Hears every key of a frame before the frame's own scripts, and keeps from them the keys the app takes. */
export function watchKeys(target: Window, watch: () => KeyWatch, report: (press: KeyPress) => void): void {
  /**
   * Whether Alt was pressed and nothing else since. Alt alone opens the menu, but not when it was held for
   * another key or for the pointer.
   */
  let isAltAlone = false;
  /**
   * Where the window lay when Alt was pressed. On many desktops Alt and the mouse move a window or change its
   * size, and no page hears of that press.
   */
  let placeAtAlt = "";
  const place = () => `${[target.screenX, target.screenY, target.outerWidth, target.outerHeight]}`;
  const forget = () => {
    isAltAlone = false;
  };
  for (const type of ["pointerdown", "blur"]) target.addEventListener(type, forget, true);

  const listener = (event: KeyboardEvent) => {
    const isAltUp = event.type === "keyup" && event.key === "Alt";
    const isUsed = isAltUp && !(isAltAlone && place() === placeAtAlt);
    isAltAlone = event.type === "keydown" && event.key === "Alt";
    if (isAltAlone && !event.repeat) placeAtAlt = place();
    const { takes, reportAll } = watch();
    if (!reportAll && takes.length === 0) return;
    const stroke = strokeHere(event);
    const { key, alt, control, meta, shift } = stroke;
    const type = event.type === "keydown" ? "down" : "up";
    const press: KeyPress = { type, key, alt, control, meta, shift, repeat: event.repeat };
    const isFree = !isUsed && !stroke.isComposing && !isForElement(event.target, stroke);
    const taken = isFree && takes.some((pattern) => matchesKey(pattern, press));
    if (taken) {
      // The browser, too, takes its own zoom back by this key.
      if (key !== "0") event.preventDefault();
      event.stopImmediatePropagation();
    }
    if (taken || reportAll) report(press);
  };
  target.addEventListener("keydown", listener, true);
  target.addEventListener("keyup", listener, true);
}

export function strokeHere(event: KeyboardEvent): Stroke {
  return strokeOf(event, navigator.platform.startsWith("Mac") ? "darwin" : "");
}

/**
 * Whether a key belongs to the element that has the keyboard. In a terminal, Control with a letter is a key
 * of the program that runs there. A web page or a file that is shown is reloaded by the browsers' key for
 * that. And a web page in a window of its own has its own zoom.
 */
function isForElement(
  target: EventTarget | null,
  { key, control, meta, command, alt, shift }: Stroke,
): boolean {
  const isIn = (place: string) => target instanceof Element && target.closest(place) !== null;
  if (command && !alt && /^[-+=0]$/.test(key) && isIn("[data-takes-zoom-keys]")) return true;
  if (shift) return false;
  if (control && !meta && /^[a-z]$/.test(key) && isIn("[data-takes-control-keys]")) return true;
  return command && !alt && key === "r" && isIn("[data-takes-reload-key]");
}
