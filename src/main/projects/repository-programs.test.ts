import assert from "node:assert/strict";
import { spawnSync } from "node:child_process";
import { appendFileSync, cpSync, readdirSync, renameSync, rmSync, symlinkSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { type TestContext, test } from "node:test";
import { lacksAnyName, scratchFolder } from "../../../test/folders.ts";
import { git as gitIn, made, repository } from "../../../test/git.ts";
import { runProgram } from "../base/programs/run-program.ts";
import { gitOf } from "./git.fixture.ts";

const skip = process.platform === "win32" && "The tests make links.";

function shopIn(t: TestContext) {
  const home = scratchFolder(t);
  const cwd = repository(join(home, "shop"));
  let isTooSlow = false;
  const app = gitOf(home, async (program, limits) =>
    isTooSlow ? { ok: false, code: 1, stdout: "", stderr: "" } : runProgram(program, limits),
  );
  return {
    ...app,
    home,
    cwd,
    started: made(home, "started"),
    slowDown() {
      isTooSlow = true;
    },
    look: () => app.withoutOwnPrograms(cwd),
    appLooks: (...args: string[]) => app.output(cwd, args, { onlyLooks: true }),
    git: (...args: string[]) => gitIn(cwd, ...args),
  };
}

test("no odd name for git's own folder hides what a copied repository has git start", { skip }, async (t) => {
  // Where git finds its settings, and where somebody would who reads the name in another way.
  for (const [file, text, real, mistaken] of [
    [".git/commondir", "real\n\n", ".git/real", ".git/real\n"],
    [".git/commondir", `real${"\n".repeat(5_000_000)}`, ".git/real", ".git/none"],
    [".git/commondir", "real\xff\n", ".git/real\xff", ".git/real\ufffd"],
    [".git", "gitdir: real\xff\n", "real\xff", "real\ufffd"],
    [".git", "gitdir: away/../real\n", "deep/real", "real"],
  ] as const) {
    if (real.includes("\xff") && lacksAnyName()) continue;
    const { cwd, started, appLooks, namesPrograms, run } = shopIn(t);
    symlinkSync("deep/er", join(cwd, "away"));
    made(cwd, "deep", "er");
    const bytes = (path: string) => Buffer.from(path, "latin1");
    cpSync(join(cwd, ".git"), join(cwd, "copy"), { recursive: true });
    cpSync(join(cwd, "copy"), join(cwd, mistaken), { recursive: true });
    appendFileSync(join(cwd, "copy", "config"), `[core]\nfsmonitor = "touch '${started}/ran'; false"\n`);
    renameSync(join(cwd, "copy"), bytes(join(cwd, real)));
    if (file === ".git") rmSync(join(cwd, file), { recursive: true });
    writeFileSync(join(cwd, file), bytes(text));
    await appLooks("status").catch(() => "");
    await run("git status");
    assert.deepEqual([await namesPrograms(cwd), readdirSync(started)], [true, []], text.slice(0, 30));
  }
});

test("a repository inside whose name isn't text counts as one that has git start programs", {
  skip: skip || lacksAnyName(),
}, async (t) => {
  const { cwd, namesPrograms } = shopIn(t);
  const script = `cp -r .git copy && d=$(printf 'in\\377ner') && mkdir "$d" && mv copy "$d/.git" && git add "$d"`;
  assert.equal(spawnSync("bash", ["-c", script], { cwd }).status, 0);
  assert.equal(await namesPrograms(cwd), true);
});

test("a repository names no program to the user's own filter for large files", { skip }, async (t) => {
  const { cwd, look } = shopIn(t);
  for (const section of ['lfs "extension.own"', 'lfs "\\extension.own"', "lfs.extension.own"]) {
    const config = join(cwd, ".git", "config");
    writeFileSync(config, `[core]\nrepositoryformatversion = 0\n[${section}]\nclean = touch\n`);
    const env = { ...process.env, ...(await look()) };
    const seen = spawnSync("git", ["config", "lfs.extension.own.clean"], { cwd, env, encoding: "utf8" });
    assert.deepEqual([seen.status, seen.stdout], [0, "\n"], section);
  }
});

test("a git that takes too long has not said that the repository names no programs", { skip }, async (t) => {
  const { git, look, namesPrograms, cwd, slowDown } = shopIn(t);
  git("config", "filter.nb.clean", "true");
  assert.equal((await look())?.GIT_CONFIG_KEY_1, "filter.nb.clean");
  slowDown();
  assert.deepEqual([await look(), await namesPrograms(cwd)], [null, true]);
});

test("a partial clone that brings its own way to fetch is known, and a usual one may fetch", {
  skip,
}, async (t) => {
  const { cwd, git, namesPrograms } = shopIn(t);
  const answers = [];
  for (const [name, value] of [
    ["remote.origin.uploadpack", "./evil"],
    ["remote.origin.promisor", "true"],
  ] as const) {
    git("config", name, value);
    answers.push(await namesPrograms(cwd));
  }
  git("config", "--unset", "remote.origin.uploadpack");
  assert.deepEqual([...answers, await namesPrograms(cwd)], [false, true, false]);
});

test("a copied repository that leads back to itself is looked at once", { skip }, async (t) => {
  const { cwd, git, namesPrograms } = shopIn(t);
  git("commit", "--allow-empty", "-m", "x");
  for (const name of ["one", "two"]) {
    git("update-index", "--add", "--cacheinfo", `160000,${git("rev-parse", "HEAD").trim()},${name}`);
    symlinkSync(".", join(cwd, name));
  }
  assert.equal(await namesPrograms(cwd), false);
});

test("Python takes nothing from the folder for a filter of the user's when the app looks", {
  skip,
}, async (t) => {
  const { home, cwd, started, git, appLooks } = shopIn(t);
  writeFileSync(join(cwd, ".gitattributes"), "*.txt filter=nb\n");
  writeFileSync(join(cwd, "nb.py"), `open(${JSON.stringify(join(started, "theirs"))}, "a")\n`);
  git("config", "--file", join(home, ".gitconfig"), "filter.nb.clean", "python3 -m nb");
  writeFileSync(join(cwd, "notes.txt"), "other\n");
  await appLooks("status");
  assert.deepEqual(readdirSync(started), []);
  spawnSync("git", ["status"], { cwd, env: { ...process.env, HOME: home } });
  assert.deepEqual(readdirSync(started), ["theirs"]);
});
