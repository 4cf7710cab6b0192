import assert from "node:assert/strict";
import { test } from "node:test";
import { typedPath } from "./folders.ts";

test("a path is understood the way people write and copy it", () => {
  for (const [text, path] of [
    ["notes", "/here/notes"],
    ["../up", "/up"],
    ["~", "/home/me"],
    ["~/a b ", "/home/me/a b"],
    ["~draft", "/here/~draft"],
    ["'/quoted/path'", "/quoted/path"],
    ["file:///with%20space", "/with space"],
  ]) {
    assert.equal(typedPath(text!, "/here", "/home/me"), path);
  }
});
