import assert from "node:assert/strict";
import test from "node:test";
import { captureKey, isAddressKey, isCloseTabKey, isReopenTabKey, type PreviewKey, zoomKey } from "./keys.ts";
import { copyableSelection, isEditableNode, isSelectionKey, isSelectionMouseUp } from "./selection.ts";

function press(keys: string, type = "keydown"): PreviewKey {
  const parts = keys.split("+");
  const [altKey, ctrlKey, metaKey, shiftKey] = ["Alt", "Ctrl", "Cmd", "Shift"].map((name) =>
    parts.includes(name),
  );
  return { type, key: parts.at(-1)!, altKey, ctrlKey, metaKey, shiftKey } as PreviewKey;
}

test("the app takes its own keys from a page, and no neighbouring ones", () => {
  const keys = ["w", "Ctrl+w", "Cmd+W", "Cmd+Shift+W", "Cmd+Alt+w", "Ctrl+t", "Ctrl+Shift+T", "Ctrl+l"];
  keys.push("Ctrl+s", "Ctrl+Shift+S", "Cmd+Shift+P", "Cmd+Ctrl+Shift+U");
  const taken = (rule: (key: PreviewKey) => unknown) => keys.filter((one) => rule(press(one)));
  assert.deepEqual(taken(isCloseTabKey), ["Ctrl+w", "Cmd+W"]);
  assert.deepEqual(taken(isReopenTabKey), ["Ctrl+Shift+T"]);
  assert.deepEqual(taken(isAddressKey), ["Ctrl+l"]);
  assert.deepEqual(
    taken((key) => captureKey(key, "linux")),
    ["Ctrl+Shift+S"],
  );
  assert.deepEqual(
    taken((key) => captureKey(key, "darwin")),
    ["Cmd+Shift+P"],
  );
  assert.equal(isCloseTabKey(press("Ctrl+w", "keyup")), false);
  const zooms = ["Ctrl+=", "Ctrl+Shift+=", "Cmd+-", "Ctrl+0", "Ctrl+Shift+)", "Ctrl+Alt+-", "="];
  assert.deepEqual(
    zooms.map((key) => zoomKey(press(key))),
    ["in", "in", "out", "reset", null, null, null],
  );
});

test("a selection ends with a drag, a double click or the release of a selecting key", () => {
  const up = { type: "mouseup", button: 0, detail: 1, shiftKey: false, x: 3, y: 0 };
  const changes = [{}, { x: 4 }, { detail: 2 }, { shiftKey: true }, { x: 9, button: 2 }];
  assert.deepEqual(
    changes.map((change) => isSelectionMouseUp({ x: 0, y: 0 }, { ...up, ...change })),
    [false, true, true, true, false],
  );
  const keys = ["Shift", "Ctrl+a", "Shift+End", "End", "a", "Shift+A"];
  assert.deepEqual(
    keys.filter((key) => isSelectionKey(press(key, "keyup"))),
    keys.slice(0, 3),
  );
});

test("a selection is copied whole or not at all, and never out of a field", () => {
  assert.deepEqual([" a ", " \n", "a".repeat(1_000_001)].map(copyableSelection), [" a ", "", ""]);
  const element = (nodeName: string, type?: string) => ({ nodeType: 1, nodeName, type, parentElement: null });
  const text = { nodeType: 3, nodeName: "#text", parentElement: element("TEXTAREA") };
  const nodes = [text, element("INPUT"), element("INPUT", "checkbox"), element("P"), null];
  assert.deepEqual(nodes.map(isEditableNode), [true, true, false, false, false]);
});
