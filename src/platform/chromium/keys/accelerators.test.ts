import assert from "node:assert/strict";
import test from "node:test";
import type { KeyPress, Os } from "../../desktop.ts";
import { acceleratorPattern, matchesKey } from "./accelerators.ts";

const press = (key: string, held = ""): KeyPress => ({
  type: "down",
  key,
  alt: held.includes("A"),
  control: held.includes("C"),
  meta: held.includes("M"),
  shift: held.includes("S"),
  repeat: false,
});

test("a menu's keys match what a keyboard sends, on each system", () => {
  const cases: [string, Os, KeyPress, boolean][] = [
    ["CmdOrCtrl+,", "darwin", press(",", "M"), true],
    ["CmdOrCtrl+,", "linux", press(",", "C"), true],
    ["CmdOrCtrl+,", "linux", press(",", "CA"), false],
    ["CmdOrCtrl+Shift+`", "win32", press("`", "CS"), true],
    ["CmdOrCtrl+Plus", "linux", press("+", "C"), true],
    ["Control+Option+D", "darwin", press("d", "CA"), true],
    ["CmdOrCtrl+Shift+P", "linux", press("p", "CS"), true],
    ["CmdOrCtrl+Q", "linux", press("q", "CS"), false],
    ["F11", "linux", press("F11"), true],
  ];
  for (const [accelerator, os, key, fits] of cases) {
    assert.equal(matchesKey(acceleratorPattern(accelerator, os)!, key), fits, `${accelerator} on ${os}`);
  }
  assert.equal(acceleratorPattern("Hyper+A", "linux"), null);
});
