import assert from "node:assert/strict";
import { readFileSync, renameSync, symlinkSync } from "node:fs";
import { join } from "node:path";
import { test } from "node:test";
import { scratchFolder } from "../../../../test/folders.ts";
import { openStoreFile } from "./store-file.ts";

test("nothing is written over a file that the system refused to show", (t) => {
  const folder = scratchFolder(t);
  const file = join(folder, "accounts.json");
  const open = () => openStoreFile({ file, field: "accounts", report() {} });
  assert.ok(open().write({ ada: 1 }));
  renameSync(file, `${file}.aside`);
  symlinkSync(file, file);

  const store = open();
  assert.deepEqual([store.read(), store.isRefused()], [{}, true]);
  renameSync(`${file}.aside`, file);
  assert.equal(store.write({ grace: 1 }), false);
  assert.match(readFileSync(file, "utf8"), /ada/);
  assert.deepEqual([store.read(), store.write({ ada: 1, grace: 1 })], [{ ada: 1 }, true]);
});
