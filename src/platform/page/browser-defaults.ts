/**
 * A browser has keys, a menu and gestures of its own: they reload the page, leave it, or open windows that are none of
 * the app's. Here each of them comes to nothing, but only after the page has had its turn with the event.
 */
import { strokeOf } from "../../common/rules/strokes.ts";
import { strokeHere } from "./keys.ts";
import { isTextField, type TextMenu } from "./text-menu.ts";

export function suppressBrowserDefaults(target: Window, textMenu: TextMenu): void {
  keepWheelFromZooming(target);
  afterPage(target, "keydown", (event) => {
    // In its app mode the browser has no key that closes a window.
    if (isCloseKey(event) && !event.defaultPrevented) target.top?.close();
    // Escape is the browser's key to stop loading, which would leave the window empty.
    const mayBeLoading = target === target.top || target.document.readyState !== "complete";
    const stopsLoad = event.key === "Escape" && mayBeLoading;
    if (stopsLoad || isBrowserKey(event)) event.preventDefault();
  });
  afterPage(target, "contextmenu", (event) => {
    textMenu.offer(event);
    event.preventDefault();
  });
  for (const type of ["mousedown", "mouseup"] as const) {
    // The buttons at a mouse's side go back and forward.
    afterPage(target, type, (event) => event.button > 2 && event.preventDefault());
  }
  afterPage(target, "dragstart", (event) => {
    // A picture or a link would carry its address at the app's origin to other programs.
    if (event.target instanceof Element && event.target.matches(":is(img, a):not([draggable=true])"))
      event.preventDefault();
  });
  for (const type of ["dragover", "drop"] as const) {
    afterPage(target, type, (event) => {
      // The browser opens a file, an address or a search for whatever is dropped where nobody wants it.
      const { dataTransfer, defaultPrevented } = event;
      if (defaultPrevented || !dataTransfer) return;
      if (isTextField(event.composedPath()[0]) && !dataTransfer.types.includes("Files")) return;
      event.preventDefault();
      dataTransfer.dropEffect = "none";
    });
  }
}

/**
 * With Control held the wheel would zoom the browser, beside the app's own zoom, and web pages that lie in the window
 * would be out of place. Only while the key may be held is there a listener that can stop the wheel: it makes all
 * scrolling wait for the page's scripts.
 */
function keepWheelFromZooming(target: Window): void {
  const stop = (event: WheelEvent) => event.ctrlKey && event.preventDefault();
  let isHeld = false;
  const follow = (event: Event) => {
    const isHeard = hearsKeys(target);
    isHeld = event instanceof KeyboardEvent ? event.ctrlKey : isHeld && isHeard;
    if (isHeld || !isHeard) target.addEventListener("wheel", stop, { passive: false });
    else target.removeEventListener("wheel", stop);
  };
  for (const type of ["keydown", "keyup", "focus", "blur"]) target.addEventListener(type, follow, true);
}

/** Nobody tells of a key while another program has the keyboard, or a web page that lies in the window. */
function hearsKeys(target: Window): boolean {
  const { document } = target;
  // The window's own document isn't told when the keyboard comes back to a frame. The frames watch for themselves.
  if (target === target.top) return true;
  return document.hasFocus() && !document.activeElement?.matches("[data-keys-unheard]");
}

/** Runs once for each event: after the page's last listener, or at the moment that one of them stops the event. */
function afterPage<Type extends keyof WindowEventMap>(
  target: Window,
  type: Type,
  listener: (event: WindowEventMap[Type]) => void,
): void {
  const follow = (event: WindowEventMap[Type]) => {
    if (!event.isTrusted) return;
    const finish = () => {
      target.removeEventListener(type, finish);
      listener(event);
    };
    // Added on the event's way down, this listener comes after every one of the page on the way up.
    target.addEventListener(type, finish);
    for (const name of ["stopPropagation", "stopImmediatePropagation"] as const) {
      event[name] = () => {
        Event.prototype[name].call(event);
        // The microtask runs when the page's listener has returned, so that one may still prevent the default.
        queueMicrotask(finish);
      };
    }
  };
  target.addEventListener(type, follow, true);
}

/** With Control, or Command on a Mac, these edit text, move the caret or close the window. */
const EDITING = /^([abcivwxyz]|Arrow.*|Home|End|Enter|Backspace|Delete|Insert)$/;
const EDITING_WITH_SHIFT = /^([vz]|Arrow.*|Home|End|Enter)$/;
const MAC_EDITING = /^([abchimqvwxz]|Arrow.*|Enter|Backspace|Delete)$/;

export function isBrowserKey(event: KeyboardEvent, isMac = navigator.platform.startsWith("Mac")): boolean {
  const { key, control, meta, alt, shift } = strokeOf(event, isMac ? "darwin" : "");
  if (/^(Alt|Control|Meta|Shift)$/.test(key)) return false;
  if (key.startsWith("Browser")) return true;
  // Alt+F4 closes the window and Shift+F10 opens the context menu.
  if (/^F\d+$/.test(key)) return !(alt && key === "F4") && !(shift && key === "F10");
  if (key === "Escape") return shift;
  if (isMac) {
    if (!meta) return false;
    // Command+Option+H hides the other apps.
    if (alt) return key !== "h";
    return !(shift ? EDITING_WITH_SHIFT : MAC_EDITING).test(key);
  }
  if (control && alt) return /^[a-z\d]$/.test(key);
  if (control) return !(shift ? EDITING_WITH_SHIFT : EDITING).test(key);
  return alt && !event.code.startsWith("Numpad") && /^([a-z\d]|ArrowLeft|ArrowRight|Home)$/.test(key);
}

function isCloseKey(event: KeyboardEvent): boolean {
  const { key, command, alt, shift, isComposing } = strokeHere(event);
  return key === "w" && command && !alt && !shift && !isComposing;
}
