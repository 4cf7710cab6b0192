/**
 * Whoever clicks holds the button for a moment. When what they press moves away or is built anew meanwhile, no click
 * comes. So whatever would do that waits until the press is over.
 */

/** Longer than anybody takes for a click, and short enough where nobody hears that the button has come up. */
const LONGEST_PRESS_MS = 2000;

/** `end` may be called more than once. The click itself comes just after it. */
export function followPresses(begin: () => void, end: () => void): void {
  let longest = 0;
  const options = { capture: true };
  const letGo = () => {
    clearTimeout(longest);
    end();
  };
  const press = () => {
    clearTimeout(longest);
    longest = window.setTimeout(letGo, LONGEST_PRESS_MS);
    begin();
  };
  window.addEventListener("pointerdown", press, options);
  // Whoever captures the pointer follows it, and draws as it moves.
  for (const type of ["pointerup", "pointercancel", "gotpointercapture"])
    window.addEventListener(type, letGo, options);
}
