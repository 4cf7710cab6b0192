import { matchesKey } from "../chromium/accelerators.ts";
import type { KeyPattern, KeyPress } from "../desktop.ts";

export interface KeyWatch {
  takes: readonly KeyPattern[];
  reportAll: boolean;
}

/** Hears every key of a frame before the frame's own scripts, and keeps from them the keys the app takes. */
export function watchKeys(target: Window, watch: () => KeyWatch, report: (press: KeyPress) => void): void {
  const listener = (event: KeyboardEvent) => {
    const { takes, reportAll } = watch();
    if (!reportAll && takes.length === 0) return;
    const press = keyPress(event);
    const taken = !isForTerminal(event) && takes.some((pattern) => matchesKey(pattern, press));
    if (taken) {
      event.preventDefault();
      event.stopImmediatePropagation();
    }
    if (taken || reportAll) report(press);
  };
  target.addEventListener("keydown", listener, true);
  target.addEventListener("keyup", listener, true);
}

/** In a terminal, Control with a letter is a key of the program that runs there. */
function isForTerminal({ target, key, ctrlKey, shiftKey, metaKey }: KeyboardEvent): boolean {
  const isControlLetter = ctrlKey && !shiftKey && !metaKey && /^[a-z]$/i.test(key);
  return isControlLetter && target instanceof Element && target.closest("[data-takes-control-keys]") !== null;
}

function keyPress(event: KeyboardEvent): KeyPress {
  return {
    type: event.type === "keydown" ? "down" : "up",
    key: event.key,
    code: event.code,
    alt: event.altKey,
    control: event.ctrlKey,
    meta: event.metaKey,
    shift: event.shiftKey,
    repeat: event.repeat,
  };
}
