import assert from "node:assert/strict";
import { existsSync, mkdirSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import test from "node:test";
import { scratchFolder } from "../../../test/folders.ts";
import { accountKeyFor, prepareAccountDb } from "./account-folders.ts";

test("an account's folder is named after nothing that the account could choose", () => {
  const key = "u-ba7816bf8f01cfea414140de5dae2223";
  const users = [{ sub: " ABC ", email: "x" }, { email: "abc" }, { sub: "Signed-Out" }, {}, null];
  assert.deepEqual(users.map(accountKeyFor), [key, key, "signed-out", "signed-out", "signed-out"]);
});

test("the database of earlier versions goes to the first account only, whole or not at all", (t) => {
  const dataDir = scratchFolder(t);
  const failures: unknown[] = [];
  const open = (sub?: string) => prepareAccountDb(dataDir, { sub }, (_source, error) => failures.push(error));
  const sideFile = join(dataDir, "usage.db-wal");
  writeFileSync(join(dataDir, "usage.db"), "history");
  assert.equal(existsSync(open()), false, "not to the signed-out");

  // Some disks let an empty folder be copied as if it were a file.
  mkdirSync(join(sideFile, "folder"), { recursive: true });
  assert.deepEqual([existsSync(open("ada")), failures.length], [false, 1], "not without its latest entries");

  rmSync(sideFile, { recursive: true });
  writeFileSync(sideFile, "latest");
  assert.deepEqual(
    ["", "-wal"].map((suffix) => readFileSync(open("ada") + suffix, "utf8")),
    ["history", "latest"],
  );
  assert.deepEqual([existsSync(open("ben")), existsSync(join(dataDir, "usage.db"))], [false, true]);
});
