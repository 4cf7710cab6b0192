import { zpDash } from "../../common/contract/app.ts";
import type { DictionaryShortcutChange } from "../../common/contract/records/app.ts";
import { fieldsOf, textOf } from "../../common/rules/loose-json.ts";
import type { PageRegistry } from "../base/page-registry.ts";
import type { DictionaryShortcutKeeper } from "./dictionary-shortcut.ts";

const MODIFIER_KEYS = ["Meta", "Control", "Alt", "Shift"];
/** In the order in which an accelerator names them. */
const MODIFIERS = { metaKey: "Command", ctrlKey: "Control", altKey: "Option", shiftKey: "Shift" };

export function registerDictionaryShortcutOperations(
  registry: PageRegistry,
  shortcut: DictionaryShortcutKeeper,
): void {
  registry.handle(zpDash.members.getDictionaryShortcut, shortcut.state);
  registry.handle(zpDash.members.suspendDictionaryShortcut, shortcut.suspend);
  registry.handle(zpDash.members.resumeDictionaryShortcut, shortcut.resume);

  registry.handle(zpDash.members.setDictionaryShortcut, (_, sent) => {
    if (sent === null) return change("");
    const press = fieldsOf(sent);
    if (MODIFIER_KEYS.includes(textOf(press.key))) return refuse("", { pending: true });

    const key = keyOf(textOf(press.code), textOf(press.key));
    const held = Object.entries(MODIFIERS).flatMap(([flag, name]) => (press[flag] ? [name] : []));
    if (!key) return refuse("Use a letter, number, or function key.");
    if (held.length < 2) return refuse("Use at least two modifier keys.");
    return change([...held, key].join("+"));
  });

  async function change(accelerator: string): Promise<DictionaryShortcutChange> {
    try {
      if (!(await shortcut.change(accelerator))) return refuse("That shortcut is already in use.");
      return { ...shortcut.state(), ok: true };
    } catch {
      return refuse("Could not save the shortcut. Try again.");
    }
  }

  function refuse(error: string, { pending = false } = {}): DictionaryShortcutChange {
    return { ...shortcut.state(), ok: false, pending, error };
  }
}

/** The key's place counts first: with Option held, a Mac types some other sign than the letter. */
function keyOf(code: string, typed: string): string | undefined {
  const byPlace = /^(?:Key|Digit)(\w)$/.exec(code)?.[1];
  return [byPlace ?? code, typed.toUpperCase()].find((name) => /^([A-Z\d]|F[1-9]|F1[0-2])$/.test(name));
}
