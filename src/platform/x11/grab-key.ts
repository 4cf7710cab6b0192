import type { KeyPattern } from "../keys.ts";
import type { XConnection } from "./connection.ts";
import { modifierMask, readKeyboard } from "./keyboard.ts";

/** Caps Lock and Num Lock count as modifiers, so a key is taken with each of their states. */
export const LOCKS = [0, 2, 16, 18];
const ALL_MODIFIERS = modifierMask({ shift: true, control: true, alt: true, meta: true });

/** Takes a key from every program, until the answer is called. Null when another has taken it, or no key has that name. */
export async function grabKey(
  x: XConnection,
  key: string,
  held: KeyPattern,
  pressed: () => void,
): Promise<(() => void) | null> {
  const keycode = (await readKeyboard(x)).keycodeOf(key);
  if (keycode === null) return null;
  const modifiers = modifierMask(held);
  const ungrab = () =>
    x.send((client) => {
      for (const lock of LOCKS) client.UngrabKey(x.root, keycode, modifiers | lock);
    });

  const answers = await Promise.all(
    LOCKS.map((lock) =>
      x.request<undefined>((client, done) =>
        client.GrabKey(x.root, 0, modifiers | lock, keycode, 1, 1, done),
      ),
    ),
  );
  if (answers.includes(null)) {
    ungrab();
    return null;
  }

  let releasedAt = -1;
  const stopListening = x.onEvent((event) => {
    if (event.wid !== x.root || event.keycode !== keycode) return;
    if (event.name === "KeyRelease") releasedAt = event.time;
    // A held key repeats as a release and a press of the same moment.
    const isPress = event.name === "KeyPress" && event.time !== releasedAt;
    if (isPress && (event.buttons & ALL_MODIFIERS) === modifiers) pressed();
  });
  return () => {
    stopListening();
    ungrab();
  };
}
