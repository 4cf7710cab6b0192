import assert from "node:assert/strict";
import { test } from "node:test";
import { startsOthers, startsOthersEverywhere } from "./start-up-files.ts";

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
  const told = Object.keys(folders).map((folder) => [folder, startsOthersEverywhere(folder, "/home/ada")]);
  assert.deepEqual(Object.fromEntries(told), folders);
});

test("a version manager's settings start others in each of its spellings, and files that only sound like them don't", () => {
  const startUps = [
    ".tool-versions",
    "api/mise.production.toml",
    "mise/config.toml",
    "rust-toolchain.toml",
    ".hg/hgrc",
  ];
  const usual = ["mise.md", "mise/notes.toml", "src/mise.ts", "mise.d/a.toml", ".hgignore"];
  assert.deepEqual([...startUps, ...usual].filter(startsOthers), startUps);
});
