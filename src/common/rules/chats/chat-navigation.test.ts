import assert from "node:assert/strict";
import { test } from "node:test";
import { bindingLabel, fromKey, normalizeNavigation } from "./chat-navigation.ts";

test("a chord is taken unless the app, the system or typing needs it", () => {
  const cases = {
    "Meta KeyK": /^Cmd \+ K$/,
    "Control Shift BracketRight": /^Ctrl \+ Shift \+ \]$/,
    "Control ArrowLeft": /^Ctrl \+ Left$/,
    F5: /^F5$/,
    "Control KeyW": /already used/,
    "Meta Alt ArrowLeft": /already used/,
    "Meta Tab": /already used/,
    "Alt F4": /already used/,
    "Shift KeyK": /^Use Cmd/,
    "Control Enter": /^Use Cmd/,
  };
  for (const [chord, wanted] of Object.entries(cases)) {
    const held = chord.split(" ");
    const recorded = fromKey({
      key: "",
      code: held.at(-1)!,
      metaKey: held.includes("Meta"),
      ctrlKey: held.includes("Control"),
      altKey: held.includes("Alt"),
      shiftKey: held.includes("Shift"),
      isComposing: false,
    });
    assert.match(
      "binding" in recorded ? bindingLabel(recorded.binding) : Object.values(recorded).join(),
      wanted,
      chord,
    );
  }
});

test("a stored binding that can't be used gives way to the default, and one that is there twice counts once", () => {
  const middle = { kind: "mouse", button: 1 };
  const cases: [unknown, string[]][] = [
    ["nonsense", ["Mouse Back", "Mouse Forward"]],
    [{ previous: null, next: { kind: "mouse", button: 0 } }, ["Not set", "Mouse Forward"]],
    [{ previous: { kind: "key", code: "KeyC", ctrl: true } }, ["Mouse Back", "Mouse Forward"]],
    [{ previous: middle, next: middle }, ["Mouse Middle", "Not set"]],
  ];
  for (const [stored, wanted] of cases)
    assert.deepEqual(Object.values(normalizeNavigation(stored)).map(bindingLabel), wanted);
});
