import { onMac } from "../../../../shared/platform-words.ts";
import { command, commandShift } from "../../model/key-presses.ts";

/** Control+W is the shell's own key, which deletes a word. */
export function isCloseShellKey(event: KeyboardEvent): boolean {
  return onMac() ? event.metaKey && command("w")(event) : commandShift("w")(event);
}
