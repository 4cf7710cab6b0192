import assert from "node:assert/strict";
import { existsSync, readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { test } from "node:test";
import { scratchFolder } from "../../../../test/folders.ts";
import { git, repository } from "../../../../test/git.ts";
import { createSeemingFiles } from "./seeming-files.ts";

test("what a killed app's Codex has left in a project and its worktree goes at the next start, and nothing of the user's", (t) => {
  const folder = scratchFolder(t);
  const shop = repository(join(folder, "shop"));
  const fix = join(folder, "fix");
  git(shop, "worktree", "add", fix);
  const exclude = join(shop, ".git", "info", "exclude");
  writeFileSync(exclude, "/own");
  const open = () => createSeemingFiles(join(folder, "noted.json"), assert.fail);
  const [left, theirs, elsewhere] = [
    join(shop, "opencode.json"),
    join(shop, "a b.json"),
    join(fix, "opencode.json"),
  ];
  open().hold([left, theirs, elsewhere]);
  for (const path of [left, elsewhere]) writeFileSync(path, "", { mode: 0o444 });
  writeFileSync(theirs, "{}");
  assert.deepEqual(
    [shop, fix].map((each) => git(each, "status", "--short")),
    ["", ""],
  );

  // The user's own shows up as soon as Codex is sent the next message.
  const next = open();
  next.hold([left, elsewhere]);
  assert.match(git(shop, "status", "--short"), /a b\.json/);
  next.clear();
  assert.deepEqual([left, theirs, elsewhere].map(existsSync), [false, true, false]);
  assert.equal(readFileSync(exclude, "utf8"), "/own\n");
});
