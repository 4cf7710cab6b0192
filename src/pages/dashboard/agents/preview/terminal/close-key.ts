import { command, commandHeld, commandShift } from "../../../../shared/key-presses.ts";
import { onMac } from "../../../../shared/platform-words.ts";

/** Control+W is the shell's own key, which deletes a word. */
export function isCloseShellKey(event: KeyboardEvent): boolean {
  return onMac() ? commandHeld(event) && command("w")(event) : commandShift("w")(event);
}
