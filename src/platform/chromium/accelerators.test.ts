import assert from "node:assert/strict";
import test from "node:test";
import type { KeyPress, Os } from "../desktop.ts";
import { acceleratorPattern, matchesKey } from "./accelerators.ts";

const press = (key: string, held = "", code = ""): KeyPress => ({
  type: "down",
  key,
  code,
  alt: held.includes("A"),
  control: held.includes("C"),
  meta: held.includes("M"),
  shift: held.includes("S"),
  repeat: false,
});

test("a menu's keys match what a keyboard sends, on each system", () => {
  const cases: [string, Os, KeyPress, boolean][] = [
    ["CmdOrCtrl+,", "darwin", press(",", "M", "Comma"), true],
    ["CmdOrCtrl+,", "linux", press(",", "C", "Comma"), true],
    ["CmdOrCtrl+,", "linux", press(",", "CA", "Comma"), false],
    ["CmdOrCtrl+Shift+`", "win32", press("~", "CS", "Backquote"), true],
    ["CmdOrCtrl+Plus", "linux", press("+", "CS", "Equal"), true],
    ["CmdOrCtrl+Plus", "linux", press("+", "C", "NumpadAdd"), true],
    ["CmdOrCtrl+=", "linux", press("=", "C", "Equal"), true],
    ["Control+Option+D", "darwin", press("d", "CA", "KeyD"), true],
    ["CmdOrCtrl+Shift+P", "linux", press("P", "CS", "KeyP"), true],
    ["CmdOrCtrl+Q", "linux", press("Q", "C", "KeyQ"), true],
    ["CmdOrCtrl+Q", "linux", press("Q", "CS", "KeyQ"), false],
    ["F11", "linux", press("F11"), true],
  ];
  for (const [accelerator, os, key, fits] of cases) {
    assert.equal(matchesKey(acceleratorPattern(accelerator, os)!, key), fits, `${accelerator} on ${os}`);
  }
  assert.equal(acceleratorPattern("Hyper+A", "linux"), null);
});
