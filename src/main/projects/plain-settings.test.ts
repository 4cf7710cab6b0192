import assert from "node:assert/strict";
import { writeFileSync } from "node:fs";
import { join } from "node:path";
import { test } from "node:test";
import { scratchFolder } from "../../../test/folders.ts";
import { git, made, repository } from "../../../test/git.ts";
import { plainSettings, settingsFileOf } from "./plain-settings.ts";

const READ = [
  '[core]\n\trepositoryformatversion = 0\n[remote "Origin"]\n\turl = git@example.com:a/b.git\n\tfetch = +refs/*:refs/*\n',
  "# mine\r\n[Core]\r\nhooksPath=.husky/_  \r\n\r\n  ; more\r\n[user]\r\n name =  Ada  of L \r\n email =\r\n",
  '[branch "a.b]c"]\nremote = .\n',
];
const LEFT_TO_GIT = [
  "[core]\nhooksPath = a # b\n",
  "[core]\nhooksPath = a;b\n",
  '[core]\nhooksPath = "a "\n',
  "[core]\nhooksPath = a\\\nb\n",
  "[core]\nhooksPath = a\tb\n",
  "[core]\nhooksPath = a\u00a0\n",
  "[core] hooksPath = a\n",
  '[branch "a\\"b"]\nremote = .\n',
  "[branch.A]\nremote = .\n",
  "[core]\nbare\n",
  "[include]\npath = a\n",
  '[includeIf "gitdir:/"]\npath = a\n',
];

test("the settings of a usual repository are read as git reads them, and all others are left to git", (t) => {
  const folder = scratchFolder(t);
  const file = join(folder, "config");
  for (const text of READ) {
    writeFileSync(file, text);
    const listed = git(folder, "config", "--file", file, "-z", "--list").split("\0").slice(0, -1);
    assert.deepEqual(
      plainSettings(file, text)?.map(({ name, value }) => `${name}\n${value}`),
      listed,
    );
  }
  for (const text of LEFT_TO_GIT) assert.equal(plainSettings(file, text), undefined, text);
});

test("the one file of settings is found from each checkout that git would work in", (t) => {
  const top = repository(join(scratchFolder(t), "top"));
  const config = join(top, ".git", "config");
  git(top, "worktree", "add", "../further");
  git(top, "-c", "protocol.file.allow=always", "submodule", "add", repository(join(top, "..", "lib")), "lib");
  const files = () =>
    [top, join(top, "..", "further"), join(top, "lib")].map((path) => settingsFileOf(path)?.file);
  const ofLib = join(top, ".git", "modules", "lib", "config");
  assert.deepEqual(files(), [config, config, ofLib]);

  // Each checkout may have further ones then.
  git(top, "config", "extensions.worktreeConfig", "true");
  assert.deepEqual(files(), [undefined, undefined, ofLib]);
  git(top, "config", "--unset", "extensions.worktreeConfig");
  git(join(top, "lib"), "config", "core.worktree", made(top, "other"));
  assert.deepEqual(files(), [config, config, undefined]);
  // Git goes on to a repository above.
  writeFileSync(join(top, ".git", "HEAD"), "none");
  assert.equal(settingsFileOf(top), undefined);
});
