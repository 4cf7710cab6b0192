import assert from "node:assert/strict";
import { test } from "node:test";
import { argumentsFor } from "./mac-command.ts";

test("a line in the shell becomes a request, or a sentence that says what is missing", () => {
  const needsItem = "Give the item's number from the last list: tamsel-mac";
  const cases: [string[], object | string | undefined][] = [
    [["read", "--app", "Mail", "Window"], { app: "Mail Window" }],
    [["read", "Mail"], "read takes only --app <name>."],
    [["read", "x", "--app", "Mail"], "Use read, or read --app <name>."],
    [["list", "Menu", "Bar", "--app", "Finder"], { where: "menu bar", app: "Finder" }],
    [["list", "app"], {}],
    [["list", "windows"], "List app, menu bar, menus or dock."],
    [["list", "dock", "--app"], "Name the app after --app."],
    [["open", "HTTPS://a.test"], { url: "HTTPS://a.test" }],
    [["open", "System", "Settings"], { app: "System Settings" }],
    [["press", "0"], `${needsItem} press 4`],
    [["press", "2.5"], `${needsItem} press 4`],
    [["menu"], `${needsItem} menu 4`],
    [["drag", "0", "5"], { n: 0, to: 5 }],
    [["drag", "3"], "Give two numbers from the last list: tamsel-mac drag 3 7"],
    [["click", "640.5", "300"], { x: 640.5, y: 300 }],
    [["click", "640", "300", "double"], { x: 640, y: 300, count: 2 }],
    [["click", "640"], "Give the spot in screen points: tamsel-mac click 640 300"],
    [["type", " "], { text: " " }],
    [["type", "a", "b"], { text: "a b" }],
    [["scroll"], { direction: "down" }],
    [["scroll", "up", "3"], { direction: "up", n: 3 }],
    [["scroll", "up", "x"], `${needsItem} scroll down 4`],
    [["see", "this"], {}],
    [["toString"], undefined],
  ];
  for (const [words, args] of cases) assert.deepEqual(argumentsFor(words), args, words.join(" "));
});
