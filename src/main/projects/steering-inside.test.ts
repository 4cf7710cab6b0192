import assert from "node:assert/strict";
import { readdirSync, symlinkSync, writeFileSync } from "node:fs";
import { join, relative } from "node:path";
import { type TestContext, test } from "node:test";
import { scratchFolder } from "../../../test/folders.ts";
import { git as gitIn, made, repository } from "../../../test/git.ts";
import { gitOf } from "./git.fixture.ts";

const skip = process.platform === "win32" && "The tests make links.";

function shellIn(t: TestContext) {
  const home = scratchFolder(t);
  const cwd = repository(join(home, "shop"));
  return {
    cwd,
    started: made(home, "started"),
    steeringInside: gitOf(home).steeringInside,
    git: (...args: string[]) => gitIn(cwd, ...args),
  };
}

test("the files by which others know what to run are found however deep they lie, and start nothing", {
  skip,
}, async (t) => {
  const { cwd, started, git, steeringInside } = shellIn(t);
  const innermost = repository(join(repository(join(cwd, "sub", "inner")), "one"));
  writeFileSync(join(made(cwd, "sub", ".husky"), "pre-commit"), "");
  // In lower case the folder's name has more letters.
  made(cwd, "sub", "İİİ", ".VSCode");
  made(cwd, "sub", "node_modules", "theirs", ".vscode");
  writeFileSync(join(cwd, ".gitignore"), "sub\n");
  git("config", "core.fsmonitor", `touch '${started}/ran'; false`);
  git("clone", "--bare", ".", "sub/bare");
  const found = await steeringInside(join(cwd, "sub"));
  assert.deepEqual(readdirSync(started), []);
  assert.deepEqual(found?.sort(), [
    join(cwd, "sub", ".husky"),
    join(cwd, "sub", "bare"),
    join(cwd, "sub", "inner", ".git"),
    join(innermost, ".git"),
    join(cwd, "sub", "İİİ", ".VSCode"),
  ]);
  assert.equal(await steeringInside(join(cwd, "sub", "bare", "refs")), null);
});

test("where git's settings have it look for hooks and further settings is found as soon as they say so", {
  skip,
}, async (t) => {
  const { cwd, steeringInside } = shellIn(t);
  const found = async () => (await steeringInside(cwd))?.map((path) => relative(cwd, path)).sort();
  assert.deepEqual(await found(), [".git"]);

  const api = repository(join(cwd, "api"));
  gitIn(api, "config", "include.path", "../../git.cfg");
  assert.deepEqual(await found(), [".git", "api/.git", "git.cfg"]);
  // The user's own settings, in the home folder.
  gitIn(cwd, "config", "--file", "../.gitconfig", "core.hooksPath", "tools/hooks");
  assert.deepEqual(await found(), [".git", "api/.git", "api/tools/hooks", "git.cfg", "tools/hooks"]);
  gitIn(cwd, "config", "core.hooksPath", "hooks");
  assert.deepEqual(await found(), [".git", "api/.git", "api/tools/hooks", "git.cfg", "hooks", "tools/hooks"]);

  // The user keeps their own settings in the project.
  writeFileSync(join(cwd, "shell"), "");
  symlinkSync(join(cwd, "shell"), join(cwd, "..", ".bashrc"));
  symlinkSync(made(cwd, "fish"), join(made(cwd, "..", ".config"), "fish"));
  assert.deepEqual(
    (await found())?.filter((path) => /shell|fish/.test(path)),
    ["fish", "shell"],
  );

  made(cwd, "elsewhere");
  symlinkSync("elsewhere", join(cwd, "hooks"));
  assert.equal(await found(), undefined);
});

test("what hooks and agents' settings are links to is found, and the scripts that git's settings start", {
  skip,
}, async (t) => {
  const { cwd, git, steeringInside } = shellIn(t);
  for (const name of ["check.sh", "strip.sh", "other.sh"]) writeFileSync(join(made(cwd, "tools"), name), "");
  symlinkSync("../../tools/check.sh", join(made(cwd, ".git", "hooks"), "pre-commit"));
  symlinkSync("../../shared", join(made(cwd, "web", ".claude"), "skills"));
  made(cwd, "shared");
  writeFileSync(join(cwd, "tools.toml"), "");
  symlinkSync("tools.toml", join(cwd, "mise.local.toml"));
  git("config", "filter.nb.clean", "sh ./tools/strip.sh %f");
  const inside = (paths: string[] | null) => paths?.map((path) => relative(cwd, path)).sort();
  assert.deepEqual(inside(await steeringInside(cwd)), [
    ".git",
    "mise.local.toml",
    "shared",
    "tools.toml",
    "tools/check.sh",
    "tools/strip.sh",
    "web/.claude",
  ]);
});

test("the empty folder of a submodule is found, and a repository that is planted there later", {
  skip,
}, async (t) => {
  const { cwd, git, steeringInside } = shellIn(t);
  const api = repository(join(cwd, "api"));
  for (const each of [cwd, api])
    gitIn(each, "update-index", "--add", "--cacheinfo", `160000,${"1".repeat(40)},lib`);
  const found = async () => (await steeringInside(cwd))?.map((path) => relative(cwd, path)).sort();
  assert.deepEqual(await found(), [".git", "api/.git", "api/lib", "lib"]);
  git("init", "lib");
  assert.deepEqual(await found(), [".git", "api/.git", "api/lib", "lib/.git"]);
});
