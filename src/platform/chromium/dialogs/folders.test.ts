import assert from "node:assert/strict";
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { test } from "node:test";
import { completedPath, typedPath } from "./folders.ts";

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

test("the beginning of a path is completed as far as it is clear", async (t) => {
  const home = mkdtempSync(join(tmpdir(), "tamsel-folders-"));
  t.after(() => rmSync(home, { recursive: true }));
  for (const name of ["harbour/src", "harvest", ".config"]) mkdirSync(join(home, name), { recursive: true });
  writeFileSync(join(home, "harbour", "notes.md"), "");
  for (const [text, completed] of [
    ["~", "~/"],
    ["~/h", "~/har"],
    ["~/HARB", "~/harbour/"],
    ["harbour/n", "harbour/notes.md"],
    [`${home}/.c`, `${home}/.config/`],
    ["~/harx", "~/harx"],
    ["/nowhere/a", "/nowhere/a"],
  ])
    assert.equal(await completedPath(text!, home, home), completed);
});
