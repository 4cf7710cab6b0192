import assert from "node:assert/strict";
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from "node:fs";
import files from "node:fs/promises";
import { syncBuiltinESMExports } from "node:module";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { test } from "node:test";
import { completedPath, readFolder, typedPath } from "./folders.ts";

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

test("a folder of data is read to its end, and leaves room for what else the app reads", async (t) => {
  const folder = mkdtempSync(join(tmpdir(), "tamsel-folders-"));
  t.after(() => rmSync(folder, { recursive: true }));
  for (let at = 0; at < 1050; at++) writeFileSync(join(folder, `${at}.jpg`), "");
  const { stat } = files;
  let [waiting, most] = [0, 0];
  t.mock.method(files, "stat", async (path: string) => {
    most = Math.max(most, ++waiting);
    return stat(path).finally(() => waiting--);
  });
  syncBuiltinESMExports();
  t.after(() => {
    t.mock.restoreAll();
    syncBuiltinESMExports();
  });
  const names = (await readFolder(folder)).map(({ name }) => Number.parseInt(name, 10));
  assert.deepEqual(
    names.sort((one, other) => one - other),
    Array.from({ length: 1050 }, (_, at) => at),
  );
  assert.ok(most > 0 && most < 500, `${most} at once`);
});
