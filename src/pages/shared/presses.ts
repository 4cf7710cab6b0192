/**
 * A click begins with a press and ends with a release. If the pressed element moves or is rebuilt in between,
 * no click comes. So whatever would do that waits until the press is over.
 */

/** After this time a press counts as over, since its release may never be reported. No click takes longer. */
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
  // Code that captures the pointer, such as for a drag, draws while the pointer moves. So the press ends here
  // too.
  for (const type of ["pointerup", "pointercancel", "gotpointercapture"])
    window.addEventListener(type, letGo, options);
}
