/** Keys and words as this computer has them. Linux goes with Windows. */
import { computerWord } from "../../common/rules/computer-word.ts";

export function onMac(): boolean {
  return window.zpDash.platform === "darwin";
}

export function isLinux(): boolean {
  return window.zpDash.platform === "linux";
}

/** In the order in which they are written. */
const MODIFIERS = { Ctrl: /[⌘⌃]/, Alt: /⌥/, Shift: /⇧/ };

/** A text written for a Mac, as it reads here: "⇧⌘T" is "Ctrl+Shift+T". Only for the app's own words. */
export function here(text: string): string {
  if (onMac()) return text;
  const isWindows = window.zpDash.platform === "win32";
  return text
    .replaceAll(/([⌘⌃⌥⇧]+)([^\s<]?)/gu, (_, signs, key) => keysFor(signs, key))
    .replaceAll(/\bin Finder\b/g, isWindows ? "in File Explorer" : "in the file manager")
    .replaceAll(/\b(this|your|the|my) Mac\b/gi, `$1 ${computerWord(window.zpDash.platform)}`)
    .replaceAll(/\bCmd(?=\+)|(?<=\bHold |\()Command\b/g, "Ctrl");
}

function keysFor(signs: string, key: string): string {
  const held = Object.entries(MODIFIERS).flatMap(([name, sign]) => (sign.test(signs) ? name : []));
  return [...held, ...(key ? [key] : [])].join("+");
}
