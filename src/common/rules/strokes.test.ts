import assert from "node:assert/strict";
import test from "node:test";
import { KEYBOARDS } from "./keyboards.fixture.ts";
import { type KeyEvent, type Stroke, strokeOf } from "./strokes.ts";

const NONE = { ctrlKey: false, metaKey: false, altKey: false, shiftKey: false };

function recorded(keyboard: keyof typeof KEYBOARDS): KeyEvent[] {
  return Object.entries(KEYBOARDS[keyboard]).flatMap(([held, keys]) =>
    keys.split(" ").map((text) => {
      const [, code, key, keyCode] = /^(\w+):(.+):(\d+)$/.exec(text)!;
      const shiftKey = held.endsWith("Shift");
      return { ...NONE, code, key: key!, keyCode: Number(keyCode), ctrlKey: true, shiftKey };
    }),
  );
}

/** The places of the keys that mean "Ctrl+-" and the like. "^" stands for Shift. */
function placesOf(name: string, keyboard: keyof typeof KEYBOARDS): string {
  const [, wantsShift, wanted] = /^(Shift\+)?(.+)$/.exec(name)!;
  return recorded(keyboard)
    .filter((event) => {
      const { key, shift } = strokeOf(event, "linux");
      return key === wanted && shift === Boolean(wantsShift);
    })
    .map(({ code, shiftKey }) => (shiftKey ? "^" : "") + code!.replace(/^Key/, ""))
    .join(" ");
}

test("a shortcut lies where the keyboard writes its letter or mark, and nowhere else", () => {
  const names = ["w", "z", "Shift+t", "6", "-", "+", "=", ",", "`", "Shift+`", "\\"];
  const table: Record<keyof typeof KEYBOARDS, string> = {
    american: "W | Z | ^T | Digit6 | Minus | ^Equal | Equal | Comma | Backquote | ^Backquote | Backslash",
    german:
      "W | Y | ^T | Digit6 | Slash | BracketRight | ^Digit0 | Comma | Backquote | ^Backquote | Backslash",
    french: "Z | W | ^T | ^Digit6 | Digit6 | ^Equal | Equal | M | Backquote | ^Backquote | Backslash",
    spanish:
      "W | Z | ^T | Digit6 | Slash | BracketRight | ^Digit0 | Comma | Backquote | ^Backquote | Backslash",
    swedish: "W | Z | ^T | Digit6 | Slash | Minus | ^Digit0 | Comma | Backquote | ^Backquote | Backslash",
    // The key over Tab writes the backslash here.
    italian:
      "W | Z | ^T | Digit6 | Slash | BracketRight | ^Digit0 | Comma |  | ^Backquote | Backquote Backslash",
    russian:
      "W | Z | ^T | Digit6 | Minus | ^Equal | Equal | Comma ^Slash | Backquote | ^Backquote | Backslash",
    hebrew: "W | Z | ^T | Digit6 | Minus | ^Equal | Equal | Quote Comma | Backquote | ^Backquote | Backslash",
    dvorak:
      "Comma | Slash | ^K | Digit6 | Quote | ^BracketRight | BracketRight | W | Backquote | ^Backquote | Backslash",
  };
  for (const keyboard of Object.keys(table) as (keyof typeof KEYBOARDS)[]) {
    const places = names.map((name) =>
      placesOf(name, keyboard)
        .replaceAll(/ ?\^?Numpad\w+/g, "")
        .trim(),
    );
    assert.equal(places.join(" | "), table[keyboard], keyboard);
    for (const [mark, key] of Object.entries({ "-": "NumpadSubtract", "+": "NumpadAdd" }))
      assert.match(placesOf(mark, keyboard), new RegExp(key), `${mark} on the number pad, ${keyboard}`);
  }
});

test("what writes text is no shortcut, and an unfinished word keeps its keys", () => {
  const cases: [string, Partial<KeyEvent>, Partial<Stroke>][] = [
    // AltGr, as Windows reports it.
    [
      "win32",
      { key: "@", code: "KeyQ", keyCode: 81, ctrlKey: true, altKey: true },
      { key: "@", control: false },
    ],
    ["win32", { key: "Dead", code: "BracketRight", ctrlKey: true, altKey: true }, { isComposing: true }],
    [
      "linux",
      { key: "в", code: "KeyD", keyCode: 68, ctrlKey: true, altKey: true },
      { key: "d", control: true, alt: true },
    ],
    [
      "darwin",
      { key: "∂", code: "KeyD", keyCode: 68, ctrlKey: true, altKey: true },
      { key: "d", control: true, alt: true },
    ],
    ["linux", { key: "&", code: "Digit1", keyCode: 49 }, { key: "&" }],
    ["linux", { key: "1", code: "Digit1", keyCode: 49, shiftKey: true }, { key: "1", shift: false }],
    ["linux", { key: "Dead", code: "Equal", keyCode: 187 }, { isComposing: true }],
    [
      "linux",
      { key: "Dead", code: "Equal", keyCode: 187, ctrlKey: true },
      { key: "Dead", isComposing: false },
    ],
    [
      "linux",
      { key: "w", code: "KeyW", keyCode: 87, ctrlKey: true, isComposing: true },
      { isComposing: true },
    ],
    ["linux", { key: "Process", code: "KeyU", keyCode: 229, ctrlKey: true }, { key: "u", isComposing: true }],
    ["linux", { key: undefined }, { key: "", isComposing: false }],
  ];
  for (const [os, event, expected] of cases) {
    const stroke = strokeOf({ ...NONE, key: "", ...event }, os);
    assert.deepEqual({ ...stroke, ...expected }, stroke, JSON.stringify(event));
  }
});
