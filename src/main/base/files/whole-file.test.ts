import assert from "node:assert/strict";
import {
  lstatSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  statSync,
  symlinkSync,
  writeFileSync,
} from "node:fs";
import { join } from "node:path";
import { test } from "node:test";
import { scratchFolder } from "../../../../test/folders.ts";
import {
  readJsonFile,
  removeCutWrites,
  setAside,
  whenFree,
  whenFreeAside,
  writeWhole,
  writeWholeAside,
} from "./whole-file.ts";

test("an owner-only file loses the wider rights that it and a leftover had", (t) => {
  const file = join(scratchFolder(t), "session.json");
  for (const path of [file, `${file}.${process.pid}.tmp`]) writeFileSync(path, "old", { mode: 0o644 });
  writeWhole(file, "new", { ownerOnly: true });
  assert.equal(readFileSync(file, "utf8"), "new");
  assert.equal(statSync(file).mode & 0o777, 0o600);
});

test("a link in the place of the temporary file leads nowhere", async (t) => {
  const folder = scratchFolder(t);
  const [file, outside] = [join(folder, "plan.json"), join(folder, "outside")];
  writeFileSync(outside, "as it was");
  for (const write of [writeWhole, writeWholeAside]) {
    symlinkSync(outside, `${file}.${process.pid}.tmp`);
    await write(file, "a plan");
    assert.deepEqual(
      [outside, file].map((path) => readFileSync(path, "utf8")),
      ["as it was", "a plan"],
    );
    assert.ok(!lstatSync(file).isSymbolicLink());
  }
});

test("a write that fails leaves nothing behind", (t) => {
  const folder = scratchFolder(t);
  mkdirSync(join(folder, "taken"));
  assert.throws(() => writeWhole(join(folder, "taken"), "text"));
  assert.deepEqual(readdirSync(folder), ["taken"]);
});

test("Windows lets go of a file that another program has open, and only there is it tried again", async () => {
  const held = (code: string, times: number) => () => {
    if (times-- > 0) throw Object.assign(new Error(code), { code });
    return "done";
  };
  assert.equal(whenFree(held("EBUSY", 2), "win32"), "done");
  const late = held("EPERM", 2);
  assert.equal(await whenFreeAside(async () => late(), "win32"), "done");
  assert.throws(() => whenFree(held("ENOSPC", 1), "win32"), { code: "ENOSPC" });
  assert.throws(() => whenFree(held("EPERM", 1), "linux"), { code: "EPERM" });
});

test("what a killed app was writing goes once nobody can be writing it any more", (t) => {
  const folder = scratchFolder(t);
  for (const name of ["session.json", "session.json.4711.tmp", "notes.tmp"])
    writeFileSync(join(folder, name), "");
  removeCutWrites(folder);
  assert.equal(readdirSync(folder).length, 3);
  removeCutWrites(folder, Date.now() + 120_000);
  assert.deepEqual(readdirSync(folder).sort(), ["notes.tmp", "session.json"]);
});

test("the mark that some editors put before a text is no damage", (t) => {
  const file = join(scratchFolder(t), "settings.json");
  writeFileSync(file, '\uFEFF{"theme":"dark"}');
  assert.deepEqual(readJsonFile(file), { state: "read", value: { theme: "dark" } });
});

test("a damaged file is told from a missing one, and keeps its content when it is set aside", (t) => {
  const file = join(scratchFolder(t), "store.json");
  writeFileSync(file, '{"half');
  assert.equal(readJsonFile(file).state, "damaged");
  assert.equal(readFileSync(setAside(file), "utf8"), '{"half');
  assert.equal(readJsonFile(file).state, "missing");
});
