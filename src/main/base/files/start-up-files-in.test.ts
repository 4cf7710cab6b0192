import assert from "node:assert/strict";
import { symlinkSync } from "node:fs";
import { join, relative } from "node:path";
import { test } from "node:test";
import { scratchFolder } from "../../../../test/folders.ts";
import { startUpFilesIn } from "./start-up-files-in.ts";
import { writeWhole } from "./whole-file.ts";

test("what starts others is found at a folder's top and just below it, also as a link that leads nowhere", (t) => {
  const folder = scratchFolder(t);
  const startUps = [".cargo/config.toml", ".config/mise/config.toml", "mise.local.toml"];
  const others = [".cargo/registry", ".config/notes", "mise/notes", "opencode.json5", "src/.npmrc"];
  for (const file of [...startUps, ...others]) writeWhole(join(folder, file), "");
  symlinkSync("gone", join(folder, ".envrc"));
  const found = startUpFilesIn(folder).map((path) => relative(folder, path).replaceAll("\\", "/"));
  assert.deepEqual(found.sort(), [".cargo/config.toml", ".config/mise", ".envrc", "mise.local.toml"]);
  assert.deepEqual(startUpFilesIn(join(folder, "gone")), []);
});
