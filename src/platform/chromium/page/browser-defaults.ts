/**
 * A browser has keys, a menu and gestures of its own: they reload the page, leave it, or open windows that are none of
 * the app's. Here each of them comes to nothing, but only after the page has had its turn with the event.
 */
export function suppressBrowserDefaults(target: Window): void {
  keepWheelFromZooming(target);
  last(target, "keydown", (event) => isBrowserKey(event) && event.preventDefault());
  last(target, "contextmenu", (event) => {
    // In a text field that menu is how some people cut and paste.
    if (!isTextField(event.composedPath()[0])) event.preventDefault();
  });
  for (const type of ["mousedown", "mouseup"] as const) {
    // The buttons at a mouse's side go back and forward.
    last(target, type, (event) => event.button > 2 && event.preventDefault());
  }
  for (const type of ["dragover", "drop"] as const) {
    last(target, type, (event) => {
      // A file dropped where nobody wants it would replace the page.
      if (event.defaultPrevented || !event.dataTransfer?.types.includes("Files")) return;
      event.preventDefault();
      event.dataTransfer.dropEffect = "none";
    });
  }
}

/**
 * With Control held the wheel would zoom the browser, beside the app's own zoom. Only then is there a listener that may
 * stop the wheel: it makes all scrolling wait for the page's scripts.
 */
function keepWheelFromZooming(target: Window): void {
  const stop = (event: WheelEvent) => event.ctrlKey && event.preventDefault();
  const release = () => target.removeEventListener("wheel", stop);
  target.addEventListener("keydown", ({ key }) => {
    if (key === "Control") target.addEventListener("wheel", stop, { passive: false });
  });
  target.addEventListener("keyup", ({ key }) => key === "Control" && release());
  target.addEventListener("blur", release);
}

/** Added anew on the event's way down, a listener comes after every one of the page on the way up. */
function last<Type extends keyof WindowEventMap>(
  target: Window,
  type: Type,
  listener: (event: WindowEventMap[Type]) => void,
): void {
  const options = { once: true };
  target.addEventListener(type, () => target.addEventListener(type, listener, options), true);
}

/** Editing, closing the window, and the developer tools with their F12 stay. */
const KEPT = /^([abcivwxyz]|Arrow.*|Home|End|Enter|Backspace|Delete|Insert|Control|Meta|Shift)$/i;

export function isBrowserKey(event: KeyboardEvent, isMac = navigator.platform.startsWith("Mac")): boolean {
  const { key, altKey, ctrlKey, metaKey, shiftKey } = event;
  if (/^F\d+$/.test(key)) return key !== "F12";
  if (isMac) return metaKey && !KEPT.test(key) && !/^[hmq]$/i.test(key) && !(altKey && /^i$/i.test(key));
  // Control and Alt together write the third sign of a key.
  if (ctrlKey) return !altKey && !KEPT.test(key);
  return altKey && !shiftKey && /^(ArrowLeft|ArrowRight|Home|[def])$/i.test(key);
}

function isTextField(element: EventTarget | undefined): boolean {
  if (element instanceof HTMLInputElement)
    return !/^(button|checkbox|radio|submit|range|file)$/.test(element.type);
  return (
    element instanceof HTMLTextAreaElement || (element instanceof HTMLElement && element.isContentEditable)
  );
}
