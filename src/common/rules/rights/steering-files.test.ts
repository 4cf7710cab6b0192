import assert from "node:assert/strict";
import { test } from "node:test";
import { steersEverywhere } from "./steering-files.ts";

test("in a hidden folder of the user's only checkouts are ordinary projects", () => {
  const folders = {
    "/home/ada/code/shop": false,
    "/home/ada/.tamsel/projects/shop": false,
    "/home/ada/.codex/worktrees/4f2a/shop": false,
    "/home/ada/.worktrees/fix": false,
    "/home/ada/.codex/worktrees": true,
    "/home/ada/.config/nvim": true,
    "/home/ada/.codex": true,
    "/home/ada": true,
    "/home": true,
  };
  const told = Object.keys(folders).map((folder) => [folder, steersEverywhere(folder, "/home/ada")]);
  assert.deepEqual(Object.fromEntries(told), folders);
});
