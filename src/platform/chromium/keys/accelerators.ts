/** Keys written as menus write them ("CmdOrCtrl+Shift+`"), as the patterns that pages match key presses against. */
import type { KeyPattern, KeyPress, MenuItem, Os } from "../../desktop.ts";

/** Null for a text that names no key. */
export function acceleratorPattern(accelerator: string, os: Os): KeyPattern | null {
  const parts = accelerator.split("+");
  const key = parts.pop();
  if (!key) return null;
  const held = { alt: false, control: false, meta: false, shift: false };
  for (const part of parts) {
    const modifier = modifierOf(part, os);
    if (!modifier) return null;
    held[modifier] = true;
  }
  return { type: "down", ...held, key: key === "Plus" ? "+" : key.length === 1 ? key.toLowerCase() : key };
}

export function matchesKey(pattern: KeyPattern, press: KeyPress): boolean {
  return Object.entries(pattern).every(([field, wanted]) => press[field as keyof KeyPress] === wanted);
}

/** Every item of a menu that a key can choose, hidden ones included. */
export function itemsWithKeys(items: MenuItem[], os: Os): { pattern: KeyPattern; item: MenuItem }[] {
  return items.flatMap((item) => {
    const pattern =
      item.accelerator && item.enabled !== false ? acceleratorPattern(item.accelerator, os) : null;
    return [...(pattern ? [{ pattern, item }] : []), ...itemsWithKeys(item.submenu ?? [], os)];
  });
}

function modifierOf(part: string, os: Os): "alt" | "control" | "meta" | "shift" | null {
  switch (part.toLowerCase()) {
    case "cmdorctrl":
    case "commandorcontrol":
      return os === "darwin" ? "meta" : "control";
    case "cmd":
    case "command":
    case "super":
    case "meta":
      return "meta";
    case "ctrl":
    case "control":
      return "control";
    case "alt":
    case "option":
      return "alt";
    case "shift":
      return "shift";
    default:
      return null;
  }
}
