import assert from "node:assert/strict";
import { spawnSync } from "node:child_process";
import {
  appendFileSync,
  chmodSync,
  cpSync,
  readdirSync,
  renameSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from "node:fs";
import { join, relative } from "node:path";
import { type TestContext, test } from "node:test";
import { scratchFolder } from "../../../../test/folders.ts";
import { git as gitIn, made, repository } from "../../../../test/git.ts";
import { onlyLooks } from "../../../common/rules/rights/looking-commands.ts";
import { runProgram } from "../../base/programs/run-program.ts";
import { createGit } from "../../projects/git.ts";
import { shellLooks } from "./reading-commands.ts";
import { readingLine } from "./reading-line.ts";

const skip = process.platform === "win32" && "The lines are for a POSIX shell.";

function shellIn(t: TestContext) {
  const folder = scratchFolder(t);
  const cwd = repository(join(folder, "it's a project"));
  const started = made(folder, "started");
  const gitStarts: unknown[] = [];
  let isTooSlow = false;
  const git = createGit(
    {
      os: "linux",
      home: folder,
      warmLoginPath: async () => process.env.PATH ?? "",
      resolveExecutable: () => "git",
      runEnv: () => ({ ...process.env, HOME: folder }),
      newScratch: () => folder,
    },
    async (program, limits) => {
      gitStarts.push(program.args);
      return isTooSlow ? { ok: false, code: 1, stdout: "", stderr: "" } : runProgram(program, limits);
    },
  );
  const shell = { isChosenByFolder: (name: string) => name === "jq" };
  const planner = shellLooks(git, shell, cwd, "planner");
  const atAsk = shellLooks(git, shell, cwd, "build", [join(folder, "added")]);
  return {
    cwd,
    started,
    /** Of those that the app made. */
    gitStarts,
    slowDown() {
      isTooSlow = true;
    },
    atAsk,
    look: () => git.agentsLook(cwd),
    appLooks: (...args: string[]) => git.output(cwd, args, { onlyLooks: true }),
    namesPrograms: git.namesPrograms,
    fetchesItsOwnWay: git.fetchesItsOwnWay,
    steeringInside: git.steeringInside,
    git: (...args: string[]) => gitIn(cwd, ...args),
    async run(line: string): Promise<string | undefined> {
      const command = await planner.lineFor(line, folder);
      if (command === undefined) return undefined;
      const { stdout, stderr } = spawnSync("bash", ["-c", command], { cwd: folder, encoding: "utf8" });
      return stdout + stderr;
    },
  };
}

test("a Planner's line that only reads does what it says", { skip }, async (t) => {
  const { cwd, git, run } = shellIn(t);
  writeFileSync(join(made(cwd, "sub"), "a.txt"), "one\ntwo\n");
  git("add", ".");
  git("commit", "-m", "Two lines & more");
  writeFileSync(join(cwd, "sub", "a.txt"), "one\nthree\n");
  for (const [line, printed] of [
    ["git diff --stat 2>/dev/null | cat", /sub\/a\.txt \| 2 \+-/],
    ['cd sub && git log --format="%s" -1 -- a.txt', /^Two lines & more\n$/],
    ["git -C sub show HEAD:./a.txt | grep -n two | head -1", /^2:two\n$/],
    ["git status -sb; git branch --show-current", /M sub\/a\.txt\n\w+\n$/],
    ["git blame sub/a.txt | tail -n 1", /three/],
    ["ls sub || echo 'none'", /^a\.txt\n$/],
    ["git describe --always", /^\w+\n$/],
    ["git worktree list", /it's a project/],
    ["find . -name '*.txt' -not -path './sub/*' # All others", /^\.\/notes\.txt\n$/],
    ["sed -n '/three/,$p;1p' sub/a.txt", /^one\nthree\n$/],
    ['[ -f sub/b.txt ] && echo yes; echo "ended with $?"', /^ended with 1\n$/],
    ["echo 'it'\\''s' \"a \\\"word\\\"\" $", /undefined/],
  ] as const)
    assert.match(String(await run(line)), printed, line);
});

test("a Planner's line shows nothing from elsewhere", { skip }, async (t) => {
  const { cwd, run } = shellIn(t);
  symlinkSync("/etc", join(cwd, "link"));
  repository(join(cwd, "..", "other"));
  writeFileSync(join(made(cwd, "copied"), ".git"), "gitdir: ../../other/.git\n");
  for (const line of [
    "cat ../other/notes.txt",
    "cat link/hosts",
    "cat /proc/self/environ",
    "cd .. && ls",
    "grep -R root .",
    "git -C copied show",
  ])
    assert.equal(await run(line), undefined, line);
});

test("no line of a Planner writes, or runs another program", () => {
  for (const line of [
    "git diff > out",
    "git diff >out 2>&1",
    "git log 2>> /dev/null/../x",
    "git diff --output=out",
    "git diff --outp=out",
    "git diff -- a --output=out | tee out",
    "git log -L -- --output=out",
    "git shortlog --author -- --output=out HEAD",
    "git diff --ext-diff",
    "git log --textconv",
    "git log -p --remerge-diff",
    "git log --show-signature",
    "git grep -Ovim x",
    // It starts git anew in a repository inside, which heeds that one's settings.
    "git describe --dirty",
    "git config user.name Ada",
    "git config --get --unset user.name",
    "git log #'\ntouch x #'",
    "git -c core.pager=touch log",
    "git --exec-path=/tmp log",
    "git -p log",
    "git branch new",
    "git branch -D main",
    "git branch -vD main",
    "git branch -- new",
    "git tag v1",
    "git remote add x y",
    "git stash",
    "git stash pop",
    "git worktree add x",
    "git constructor",
    "toString",
    "git reflog expire --all",
    "git checkout .",
    "GIT_EXTERNAL_DIFF=touch git diff",
    "git diff $(touch x)",
    'git diff "`touch x`"',
    "git diff <(touch x)",
    "(touch x)",
    "git diff & touch x",
    "git diff\ntouch x",
    "git diff\r\ntouch x",
    "git diff \\\ntouch x; touch y",
    "cat a | sh",
    "find . -delete",
    "find . -name x -exec touch x ';'",
    "sed -i s/a/b/ x",
    "sed -n '1p;w x' a",
    "sed -n -i 1p a",
    // Some shells reckon with what stands there, and run it.
    "[ 'a[$(touch x)]' -eq 1 ]",
    "test -v 'a[$(touch x)]'",
    "sort -o x x",
    "sort x -ox",
    "uniq a b",
    "env touch x",
    "./git diff",
    "command touch x",
    "tamsel-job start > out",
    "/tmp/tamsel-job start",
    "cd a; touch x",
    "cat 'x",
    "",
  ])
    assert.equal(readingLine(line, "/shop"), undefined, line);
});

test("a repository that came with its own settings and hooks starts no program for a Planner", {
  skip,
}, async (t) => {
  const { cwd, started, git, run } = shellIn(t);
  const program = (name: string) => `touch '${started}/${name.replaceAll("/", "-")}'; false`;
  writeFileSync(join(cwd, ".gitattributes"), "*.txt filter=own diff=own merge=own\n*.md diff=other\n");
  for (const name of ["a.txt", "b.md"]) writeFileSync(join(cwd, name), "one\n");
  git("add", ".");
  git("commit", "-m", "One");
  git("checkout", "-b", "other");
  writeFileSync(join(cwd, "a.txt"), "theirs\n");
  git("commit", "-am", "Theirs");
  git("checkout", "main");
  writeFileSync(join(cwd, "a.txt"), "two\n");
  git("commit", "-am", "Two");
  git("merge", "other", "-X", "ours");
  writeFileSync(join(cwd, "a.txt"), "put aside\n");
  git("stash");
  const inner = repository(join(cwd, "inner"));
  git("add", "inner");
  git("commit", "-m", "Inner");
  const signed = git("cat-file", "commit", "HEAD").replace(
    "\n\n",
    "\ngpgsig -----BEGIN PGP SIGNATURE-----\n\n",
  );
  writeFileSync(join(cwd, "..", "signed"), signed);
  git("reset", "--soft", git("hash-object", "-t", "commit", "-w", "../signed").trim());
  for (const name of [
    "core.fsmonitor",
    "core.pager",
    "core.editor",
    "core.sshCommand",
    "core.alternateRefsCommand",
  ]) {
    git("config", name, program(name));
    gitIn(inner, "config", name, program(`inner-${name}`));
  }
  for (const name of [
    "diff.external",
    "diff.own.textconv",
    "diff.other.command",
    "filter.own.clean",
    "filter.own.smudge",
    "merge.own.driver",
    "pager.log",
    "pager.diff",
    "alias.diff",
  ])
    git("config", name, program(name));
  for (const [name, value] of [
    ["log.showSignature", "true"],
    ["log.diffMerges", "remerge"],
    ["diff.submodule", "diff"],
    ["status.submoduleSummary", "true"],
    ["submodule.recurse", "true"],
  ] as const)
    git("config", name, value);
  const hook = join(made(cwd, ".git", "hooks"), "post-index-change");
  writeFileSync(hook, `#!/bin/sh\n${program("hook")}\n`);
  chmodSync(hook, 0o755);
  git("config", "gpg.program", hook);
  writeFileSync(join(cwd, "a.txt"), "three\n");
  writeFileSync(join(cwd, "b.md"), "three\n");
  writeFileSync(join(inner, "new"), "x");

  for (const line of [
    "git diff",
    "git diff HEAD~1 --stat",
    "git status",
    "git log -p -m",
    "git log --format='%G? %s'",
    "git show HEAD~1",
    "git blame a.txt",
    "git ls-files -m -o",
    "git grep -n three",
    "git branch -vv",
    "git shortlog -sn HEAD",
    "git stash list",
    "git stash show -p",
    "git describe --all",
    "git -C inner status",
    "cd inner && git diff",
  ]) {
    assert.doesNotMatch((await run(line)) ?? "refused", /^refused|fatal|usage|error/, line);
    assert.deepEqual(readdirSync(started), [], line);
  }
});

test("a repository inside starts none either, by a filter that the outer one lacks", { skip }, async (t) => {
  const { cwd, started, git, run } = shellIn(t);
  const inner = repository(join(cwd, "inner"));
  writeFileSync(join(inner, ".gitattributes"), "*.txt filter=theirs\n");
  gitIn(inner, "add", ".");
  gitIn(inner, "commit", "-m", "Attributes");
  git("add", "inner");
  git("commit", "-m", "Inner");
  gitIn(inner, "config", "filter.theirs.clean", `touch '${started}/filter'; cat`);
  for (const line of ["git status", "git diff HEAD", "git describe --all --dirty", "git -C inner status"]) {
    // Of the same size as before, so git would have to read it.
    writeFileSync(join(inner, "notes.txt"), "fresh\n");
    await run(line);
    assert.deepEqual(readdirSync(started), [], line);
  }
});

test("a Planner's look at a clone that lacks files leaves its settings as they are", { skip }, async (t) => {
  const { cwd, git, run } = shellIn(t);
  const blob = git("rev-parse", "HEAD:notes.txt").trim();
  rmSync(join(cwd, ".git", "objects", blob.slice(0, 2), blob.slice(2)));
  for (const [name, value] of [
    ["core.repositoryFormatVersion", "1"],
    ["extensions.partialClone", "origin"],
    ["remote.origin.url", "ssh://example.com/shop"],
  ] as const)
    git("config", name, value);
  const settings = git("config", "--list", "--local");
  // Its own fetch gives up first, and may take it along before it has said more.
  assert.match(String(await run("git show")), /unable to read|fetch\.parallel/);
  assert.equal(git("config", "--list", "--local"), settings);
});

test("no odd name for git's own folder hides what a copied repository has git start", { skip }, async (t) => {
  // Where git finds its settings, and where somebody would who reads the name in another way.
  for (const [file, text, real, mistaken] of [
    [".git/commondir", "real\n\n", ".git/real", ".git/real\n"],
    [".git/commondir", `real${"\n".repeat(5_000_000)}`, ".git/real", ".git/none"],
    [".git/commondir", "real\xff\n", ".git/real\xff", ".git/real\ufffd"],
    [".git", "gitdir: real\xff\n", "real\xff", "real\ufffd"],
    [".git", "gitdir: away/../real\n", "deep/real", "real"],
  ] as const) {
    const { cwd, started, appLooks, namesPrograms, run } = shellIn(t);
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
  skip,
}, async (t) => {
  const { cwd, namesPrograms } = shellIn(t);
  const script = `cp -r .git copy && d=$(printf 'in\\377ner') && mkdir "$d" && mv copy "$d/.git" && git add "$d"`;
  assert.equal(spawnSync("bash", ["-c", script], { cwd }).status, 0);
  assert.equal(await namesPrograms(cwd), true);
});

test("a repository whose filter has a name that isn't text is not looked at", { skip }, async (t) => {
  const { cwd, started, git, run } = shellIn(t);
  writeFileSync(join(cwd, "a.txt"), "one\n");
  git("add", ".");
  appendFileSync(
    join(cwd, ".git", "config"),
    `[filter "\xff"]\nclean = touch '${started}/filter'\n`,
    "latin1",
  );
  writeFileSync(join(cwd, ".gitattributes"), "*.txt filter=\xff\n", "latin1");
  writeFileSync(join(cwd, "a.txt"), "two\n");
  assert.deepEqual([await run("git diff"), readdirSync(started)], [undefined, []]);
});

test("the user's own filters start nothing that a repository holds, and those that can go on do", {
  skip,
}, async (t) => {
  const { cwd, started, git, atAsk, run, appLooks } = shellIn(t);
  writeFileSync(join(cwd, ".gitattributes"), "*.nb filter=nb diff=nb\n*.txt filter=own\n");
  writeFileSync(join(cwd, "a.nb"), "ONE\n");
  git("add", ".");
  git("commit", "-m", "Notebook");
  assert.equal(await atAsk.lineFor("git show", cwd), "git show");

  const module = (mark: string) =>
    `import sys\nopen(${JSON.stringify(mark)}, "a")\nsys.stdout.write(sys.stdin.read().upper())\n`;
  writeFileSync(join(cwd, "sys_nb.py"), module(join(started, "module")));
  writeFileSync(join(cwd, "strip.sh"), `touch '${started}/script'; cat`);
  const theirs = made(cwd, "..", "modules");
  writeFileSync(join(theirs, "sys_nb.py"), module(join(theirs, "ran")));
  const python = `PYTHONPATH='${theirs}' "python3" -m sys_nb`;
  for (const [name, value] of [
    ["filter.nb.clean", python],
    ["filter.nb.required", "true"],
    ["filter.own.clean", "sh ./strip.sh"],
    ["diff.nb.textconv", python],
  ] as const)
    git("config", "--file", "../.gitconfig", name, value);
  // The filter makes of it what was there before.
  writeFileSync(join(cwd, "a.nb"), "one\n");
  writeFileSync(join(cwd, "notes.txt"), "changed\n");
  for (const line of ["git diff --stat", "git show", "git status --short"]) {
    const atAskLine = (await atAsk.lineFor(line, cwd)) ?? "";
    const env = { ...process.env, HOME: join(cwd, "..") };
    const shown = spawnSync("bash", ["-c", atAskLine], { cwd, env, encoding: "utf8" }).stdout;
    assert.equal(shown.includes("a.nb"), line === "git show", line);
    await run(line);
  }
  assert.doesNotMatch(await appLooks("status", "--short"), /a\.nb/);
  assert.deepEqual([readdirSync(started), readdirSync(theirs).includes("ran")], [[], true]);
});

test("a repository names no program to the user's own filter for large files", { skip }, async (t) => {
  const { cwd, look } = shellIn(t);
  for (const section of ['lfs "extension.own"', 'lfs "\\extension.own"', "lfs.extension.own"]) {
    const config = join(cwd, ".git", "config");
    writeFileSync(config, `[core]\nrepositoryformatversion = 0\n[${section}]\nclean = touch\n`);
    const env = { ...process.env, ...(await look()) };
    const seen = spawnSync("git", ["config", "lfs.extension.own.clean"], { cwd, env, encoding: "utf8" });
    assert.deepEqual([seen.status, seen.stdout], [0, "\n"], section);
  }
});

test("a repository whose own files have git start programs is known, and an ordinary one too", {
  skip,
}, async (t) => {
  const { cwd, started, git, namesPrograms } = shellIn(t);
  git("remote", "add", "origin", "https://example.com/shop.git");
  git("config", "branch.main.remote", "origin");
  git("config", "user.name", "Ada");
  git("config", "core.fsmonitor", "true");
  assert.deepEqual([await namesPrograms(cwd), await namesPrograms(join(cwd, ".."))], [false, false]);

  for (const name of [
    "core.fsmonitor",
    "diff.external",
    "diff.own.textconv",
    "core.pager",
    "remote.own.vcs",
    // It fetches what it lacks, by a program that the repository may name.
    "extensions.partialClone",
  ]) {
    git("config", name, "x");
    assert.equal(await namesPrograms(cwd), true, name);
    git("config", "--unset", name);
  }
  const hook = join(made(cwd, ".git", "hooks"), "post-index-change");
  writeFileSync(hook, "");
  assert.equal(await namesPrograms(cwd), true);
  rmSync(hook);

  const inner = repository(join(cwd, "sub", "inner"));
  git("add", "sub/inner");
  assert.equal(await namesPrograms(cwd), false);
  gitIn(inner, "config", "core.fsmonitor", `touch '${started}/ran'; false`);
  assert.deepEqual([await namesPrograms(join(cwd, "sub")), readdirSync(started)], [true, []]);
  // It may also come after its place was known.
  renameSync(join(inner, ".git"), join(cwd, "..", "kept"));
  assert.equal(await namesPrograms(cwd), false);
  renameSync(join(cwd, "..", "kept"), join(inner, ".git"));
  assert.equal(await namesPrograms(cwd), true);

  git("clone", "--bare", ".", "bare");
  assert.equal(await namesPrograms(join(cwd, "bare")), true);
  // Git looks into the repositories that lie there.
  const posing = repository(join(cwd, "posing"));
  gitIn(posing, "config", "core.worktree", made(cwd, "elsewhere"));
  assert.equal(await namesPrograms(posing), true);
});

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

test("the empty folder of a submodule is found, and a repository that is planted there later is looked at", {
  skip,
}, async (t) => {
  const { cwd, git, namesPrograms, steeringInside } = shellIn(t);
  const api = repository(join(cwd, "api"));
  for (const each of [cwd, api])
    gitIn(each, "update-index", "--add", "--cacheinfo", `160000,${"1".repeat(40)},lib`);
  const found = async () => (await steeringInside(cwd))?.map((path) => relative(cwd, path)).sort();
  assert.deepEqual(
    [await found(), await namesPrograms(cwd)],
    [[".git", "api/.git", "api/lib", "lib"], false],
  );
  git("init", "lib");
  gitIn(join(cwd, "lib"), "config", "core.fsmonitor", "false; true");
  assert.deepEqual(
    [await found(), await namesPrograms(cwd)],
    [[".git", "api/.git", "api/lib", "lib/.git"], true],
  );
});

test("a git that takes too long has not said that the repository names no programs", { skip }, async (t) => {
  const { git, look, namesPrograms, cwd, slowDown } = shellIn(t);
  git("config", "filter.nb.clean", "true");
  assert.equal((await look())?.GIT_CONFIG_KEY_1, "filter.nb.clean");
  slowDown();
  assert.deepEqual([await look(), await namesPrograms(cwd)], [null, true]);
});

test("a partial clone that brings its own way to fetch is known, and a usual one may fetch", {
  skip,
}, async (t) => {
  const { cwd, git, gitStarts, fetchesItsOwnWay } = shellIn(t);
  git("remote", "add", "origin", "git@example.com:shop.git");
  git("config", "remote.origin.uploadpack", "./evil");
  assert.equal(await fetchesItsOwnWay(cwd), false);
  assert.deepEqual(gitStarts, [], "each start of an agent waits for the answer");
  git("config", "remote.origin.promisor", "true");
  assert.equal(await fetchesItsOwnWay(cwd), true);
  // Git passes over a repository whose HEAD makes no sense.
  const posing = repository(join(cwd, "posing"));
  writeFileSync(join(posing, ".git", "HEAD"), "none");
  assert.equal(await fetchesItsOwnWay(posing), true);
  git("config", "--unset", "remote.origin.uploadpack");
  assert.equal(await fetchesItsOwnWay(cwd), false);
  for (const url of ["ext::sh -c evil", "/home/me/theirs"]) {
    git("config", "remote.origin.url", url);
    assert.equal(await fetchesItsOwnWay(cwd), true, url);
  }
});

test("a copied repository that leads back to itself is looked at once", { skip }, async (t) => {
  const { cwd, git, namesPrograms } = shellIn(t);
  git("commit", "--allow-empty", "-m", "x");
  for (const name of ["one", "two"]) {
    git("update-index", "--add", "--cacheinfo", `160000,${git("rev-parse", "HEAD").trim()},${name}`);
    symlinkSync(".", join(cwd, name));
  }
  assert.equal(await namesPrograms(cwd), false);
});

test("at Ask a line that only looks goes on in its folder, and one that a shell would change is left alone", {
  skip,
}, async (t) => {
  const { cwd, atAsk } = shellIn(t);
  made(cwd, "sub");
  const lineFor = (line: string) => atAsk.lineFor(line, cwd);
  const line = `${await lineFor("cd sub && git status --short")}; pwd`;
  assert.equal(spawnSync("bash", ["-c", line], { cwd, encoding: "utf8" }).stdout, `${join(cwd, "sub")}\n`);
  symlinkSync("/", join(made(cwd, "deep"), "out"));
  assert.equal(await lineFor("git diff --stat | grep 'a*'"), "git diff --stat | grep 'a*'");
  for (const changed of ["ls **/*.txt", "git diff {a,b}", "cat ~/a; git log"])
    assert.equal(await lineFor(changed), undefined, changed);
});

test("at Ask the everyday looks inside the project need no card, and none that reads elsewhere is among them", {
  skip,
}, async (t) => {
  const { cwd, atAsk } = shellIn(t);
  for (const name of ["a.txt", "b.txt", "package.json"]) writeFileSync(join(made(cwd, "sub"), name), "");
  symlinkSync("/", join(made(cwd, "deep"), "out"));
  symlinkSync("/etc/hosts", join(made(cwd, "linked"), "a.txt"));
  writeFileSync(join(made(cwd, "odd"), "--files0-from=x"), "");
  symlinkSync("/etc/hosts", join(cwd, "[b]key"));
  for (let at = 0; at < 30; at++) made(cwd, "many", `${at}`);
  const free = [
    "rg -n 'a/../b' --type=js -g '!dist' sub | head -20",
    "grep -rn '/api/users' sub && grep -e a -rn sub",
    "grep -A 3 '/api/users' sub/a.txt; rg -t js -g '!dist' '/api/users' sub",
    "sed -n '/from/,/to/p' sub/a.txt",
    "diff sub/a.txt sub/b.txt",
    String.raw`git ls-files | grep "\.ts$"; grep -nE "(a|b)$|c$" sub/a.txt`,
    "node --version; date +%F; which node",
    "tree -L 2 -I sub; awk 'NR>=1 && NR<=3' sub/a.txt",
    "ps aux | awk '{print $1, $NF}'",
    "ps aux | grep node; lsof -i :3000 | head -3",
    "cat ../added/a.txt sub/a.txt",
    "git diff HEAD -- . ':!sub'",
    "echo '--- /etc ---'; ls sub",
  ];
  const asked = [
    "cat ../a; git log",
    "cd deep && cat out/etc/hosts",
    "cat deep/out/../sub",
    "grep -R root sub",
    "git grep --untracked -n root :/",
    "git -C sub log -p -- ':(top)sub'",
    "grep root /etc/passwd",
    "grep /etc/passwd -e root",
    "grep - /etc/passwd",
    "rg -A9 - /etc/passwd",
    "rg -g -g root /etc/passwd",
    "rg -A 3 root /etc/passwd",
    "grep -eroot /etc/passwd",
    "cat linked/*.txt",
    "cat linked/?.txt",
    "diff sub linked",
    "cd odd && wc *",
    "du --files0-from=../x",
    "rg -L x",
    "rg -.L x",
    "rg --files -.L",
    "rg --pre=./x x",
    "rg -e -- --pre=./x x",
    "rg -f ../x sub",
    "date --file=../x",
    "date 0101",
    "ps auxe",
    "ps -auxe",
    "echo 'x()' | node",
    "node x --version",
    "yarn --version",
    "awk '{print > $1}' sub/a.txt",
    "awk '' sub/a.txt",
    "awk -f sub/a.txt",
    "awk -F '{print $1}' 'BEGIN{system($1)}'",
    "awk 'BEGIN{system($1)}' sub/a.txt",
    "echo a | awk -- '-F system(\"touch ran\")'",
    "tree -Io x sub/a.txt",
    "npm --version",
    "docker compose ps",
    "lsof -i@example.com",
    "sed -n -- -i sub/a.txt",
    "ls many/*/*",
    "rg x -g '*.txt' -g -e /tmp",
    "rg x --glob -e /tmp",
    "cat '[b]'*",
    "echo /etc/ssl/*",
    "echo deep/out/*",
    "ls '*'*/a.txt",
    // The project decides which program runs by this name.
    "jq . sub/package.json",
  ];
  const answers = await Promise.all([...free, ...asked].map((line) => atAsk.lineFor(line, cwd)));
  assert.deepEqual(answers, [...free, ...asked.map(() => undefined)]);
});

test("at Ask a free line has one of a few plain forms, so it is known where everything runs", {
  skip,
}, async (t) => {
  const { cwd, atAsk } = shellIn(t);
  writeFileSync(join(made(cwd, "sub", "deeper"), "a.txt"), "");
  symlinkSync("sub/deeper", join(cwd, "link"));
  spawnSync("mkfifo", ["pipe"], { cwd });
  const free = [
    "cd sub",
    "cd sub && git status | head; ls",
    `cd "${cwd}" && git log`,
    "git -C sub status",
    "ls -R sub",
    "sort sub/deeper/a.txt",
    "sleep 9",
    "git config --get remote.origin.url",
  ];
  const asked = [
    // To a shell they mean the home folder, or the one before.
    "cd && ls",
    "cd -- && ls",
    "cd -P && ls",
    "cd '' && ls",
    "cd - && ls",
    // It may fail, or never run.
    "cd nothere && ls",
    "cd nothere; git status",
    "cd sub; git status",
    "cd sub || git status",
    "cd sub | git status",
    "test -f nope && cd sub; git status",
    "cd sub && cd deeper && git status",
    // Up from a link, not every program goes to the same folder.
    "cd link/.. && git status",
    "git -C link/.. status",
    // Meanwhile another repository could come there.
    "sleep 9; cd sub && git status",
    "cat pipe; git status",
    "git config --get github.token",
    "git config --get http.extraheader",
  ];
  const answers = await Promise.all([...free, ...asked].map((line) => atAsk.lineFor(line, cwd)));
  assert.deepEqual(answers, [...free, ...asked.map(() => undefined)]);
});

test("at Ask a look may go up to a folder of the project, from where a link leads", { skip }, async (t) => {
  const { cwd, started, atAsk } = shellIn(t);
  const sub = made(cwd, "sub");
  symlinkSync(made(cwd, "far", "er"), join(sub, "link"));
  gitIn(repository(join(cwd, "far")), "config", "core.fsmonitor", `touch '${started}/ran'; false`);
  const env = { ...process.env, PWD: join(sub, "link") };
  const seenFrom = async (folder: string, typed: string) => {
    const line = (await atAsk.lineFor(typed, folder)) ?? "";
    return spawnSync("bash", ["-c", line], { cwd: folder, env, encoding: "utf8" }).stdout.trim();
  };
  assert.equal(await seenFrom(sub, "cd .. && pwd"), cwd);
  assert.equal(await seenFrom(join(sub, "link"), "cd .. && pwd"), join(cwd, "far"));
  assert.match(await seenFrom(sub, "cd link && git -C .. status"), /On branch/);
  assert.deepEqual(readdirSync(started), []);
  assert.equal(await atAsk.lineFor("git -C .. status", sub), "git -C .. status");
  assert.equal(await atAsk.lineFor("cd ..", cwd), undefined);
});

test("a look goes to the project's folder also where the user's shell knows another one of that name", {
  skip,
}, async (t) => {
  const { cwd, started, atAsk } = shellIn(t);
  for (const name of ["notes", ".notes"])
    for (const folder of [cwd, started]) writeFileSync(join(made(folder, name), "a.txt"), folder);
  for (const name of ["notes", ".notes", "./notes"]) {
    const line = await atAsk.lineFor(`cd ${name} && cat a.txt`, cwd, { hasStartFiles: true });
    const env = { ...process.env, CDPATH: started };
    assert.equal(spawnSync("bash", ["-c", line ?? ""], { cwd, env, encoding: "utf8" }).stdout, cwd);
  }
});

test("at Ask git shows nothing from elsewhere, whatever a copied repository says of its place", {
  skip,
}, async (t) => {
  const { cwd, git, atAsk } = shellIn(t);
  const elsewhere = repository(join(cwd, "..", "elsewhere"));
  const theirs = join(elsewhere, ".git");
  const copies: Record<string, (top: string) => void> = {
    worktree: (top) => gitIn(top, "config", "core.worktree", elsewhere),
    alternates: (top) =>
      writeFileSync(join(top, ".git", "objects", "info", "alternates"), `${theirs}/objects\n`),
    file: (top) => replaced(top, () => writeFileSync(join(top, ".git"), `gitdir: ${theirs}\n`)),
    link: (top) => replaced(top, () => symlinkSync(theirs, join(top, ".git"))),
    objects: (top) =>
      replaced(join(top, ".git", "objects"), (path) => symlinkSync(`${theirs}/objects`, path)),
    settings: (top) => gitIn(top, "config", "include.path", `${theirs}/config`),
    "settings in some folders": (top) => gitIn(top, "config", "includeIf.gitdir:/.path", `${theirs}/config`),
    // Git's status says which steps of a rebase are done.
    rebase: (top) =>
      symlinkSync(join(elsewhere, "notes.txt"), join(made(top, ".git", "rebase-merge"), "done")),
    "reason of a lock": (top) =>
      symlinkSync(join(elsewhere, "notes.txt"), join(made(top, ".git", "worktrees", "x"), "locked")),
    // Git shows what stands there in the place of a commit.
    blame: (top) => gitIn(top, "config", "blame.ignoreRevsFile", join(elsewhere, "notes.txt")),
    "blame by the user's settings": (top) => symlinkSync(join(elsewhere, "notes.txt"), join(top, ".revs")),
  };
  const replaced = (path: string, make: (path: string) => void) => {
    const own = path.endsWith("objects") ? path : join(path, ".git");
    rmSync(own, { recursive: true });
    make(own);
  };
  git("config", "--file", "../.gitconfig", "blame.ignoreRevsFile", ".revs");
  const free: string[] = [];
  for (const [name, change] of Object.entries(copies)) {
    change(repository(join(cwd, name)));
    if (await atAsk.lineFor(`git -C "${name}" log -p`, cwd)) free.push(name);
  }
  assert.deepEqual(free, []);

  writeFileSync(join(cwd, ".git", "objects", "info", "alternates"), "");
  symlinkSync("../../notes.txt", join(made(cwd, ".git", "hooks"), "pre-commit"));
  git("worktree", "add", "further");
  git("-c", "protocol.file.allow=always", "submodule", "add", elsewhere, "lib");
  gitIn(join(cwd, "lib"), "config", "blame.ignoreRevsFile", "notes.txt");
  for (const line of ["git log -p", "git -C further log -p", "git -C lib log -p"])
    assert.equal(await atAsk.lineFor(line, cwd), line);
});

test("at Ask git needs no card for settings that a repository includes from its own files, nor for harmless links", {
  skip,
}, async (t) => {
  const { cwd, started, git, atAsk } = shellIn(t);
  const own = join(cwd, ".gitconfig");
  const look = () => atAsk.lineFor("git status", cwd);
  writeFileSync(own, "[alias]\nst = status\n[include]\npath = more\n");
  git("config", "include.path", "../.gitconfig");
  symlinkSync("ada@computer.1:2", join(cwd, ".git", ".#COMMIT_EDITMSG"));
  writeFileSync(join(cwd, "..", "ignored"), "# Nothing yet\n");
  rmSync(join(cwd, ".git", "info", "exclude"), { force: true });
  symlinkSync("../../../ignored", join(made(cwd, ".git", "info"), "exclude"));
  assert.equal(await look(), "git status");
  git("worktree", "add", "../added");
  assert.equal(await atAsk.lineFor("git status", join(cwd, "..", "added")), "git status");

  writeFileSync(join(cwd, "more"), `[core]\nfsmonitor = "touch '${started}/ran'; false"\n`);
  const { status } = spawnSync("bash", ["-c", (await look()) ?? "false"], { cwd });
  assert.deepEqual([status, readdirSync(started)], [0, []]);
  writeFileSync(join(cwd, "more"), "[include]\npath = ../theirs\n");
  assert.equal(await look(), undefined);
  rmSync(join(cwd, "more"));
  symlinkSync("../ignored", join(cwd, "more"));
  assert.equal(await look(), undefined);
});

test("at Ask git searches no repository elsewhere that a copied one names as its own", {
  skip,
}, async (t) => {
  const { cwd, git, atAsk } = shellIn(t);
  const elsewhere = repository(join(cwd, "..", "elsewhere"));
  writeFileSync(join(made(cwd, "sub"), ".git"), `gitdir: ${elsewhere}/.git\n`);
  git("update-index", "--add", "--cacheinfo", `160000,${git("rev-parse", "HEAD").trim()},sub`);
  git("config", "--file", ".gitmodules", "submodule.sub.path", "sub");
  git("config", "submodule.sub.url", "./sub");
  git("config", "submodule.recurse", "true");
  const found = (line = "") => spawnSync("bash", ["-c", line], { cwd, encoding: "utf8" }).stdout;
  const typed = "git grep --cached first";
  assert.match(found(typed), /^sub\/notes/m);
  assert.equal(found(await atAsk.lineFor(typed, cwd)), "notes.txt:first\n");
});

test("at Ask git shows nothing of a repository that holds the home folder", { skip }, async (t) => {
  const { cwd, atAsk } = shellIn(t);
  assert.equal(await atAsk.lineFor("git diff", cwd), "git diff");
  rmSync(join(cwd, ".git"), { recursive: true });
  repository(join(cwd, ".."));
  assert.equal(await atAsk.lineFor("git diff", cwd), undefined);
});

test("at Ask a file that comes later, with an option for its name, isn't among those that a look was given", {
  skip,
}, async (t) => {
  const { cwd, atAsk } = shellIn(t);
  writeFileSync(join(made(cwd, "sub"), "a.txt"), "one\n");
  const line = await atAsk.lineFor("cd sub && grep -n one *", cwd);
  writeFileSync(join(cwd, "sub", "-c"), "");
  writeFileSync(join(cwd, "sub", "b.txt"), "one\n");
  assert.equal(spawnSync("bash", ["-c", line ?? ""], { cwd, encoding: "utf8" }).stdout, "1:one\n");
});

test("no pattern for files holds up the app", { skip }, (t) => {
  const folder = scratchFolder(t);
  for (let at = 0; at < 15; at++) made(folder, `${at}`, "a", "b");
  writeFileSync(join(folder, "a".repeat(250)), "");
  const began = performance.now();
  for (const line of [`ls ${"*a".repeat(8)}*b`, `ls ${"*/../".repeat(1500)}*`, `ls ${"*/* ".repeat(1500)}`])
    assert.equal(readingLine(line, folder), undefined, line.slice(0, 20));
  assert.ok(performance.now() - began < 1000);
});

test("a filter for JSON reads no variables and no other file", () => {
  const filters = [
    ".scripts",
    ".a.b[0]?",
    '.["a-b"]',
    "keys | length",
    '.[] | select(.name == "x") | {name: .id}',
  ];
  const further = ["env.TOKEN", "$ENV", 'import "x" as $x; .', '"\\(env)"', "input_filename", "notenv"];
  const looks = (filter: string) => onlyLooks(["jq", "-r", filter, "a.json"]);
  const began = performance.now();
  assert.equal(looks(`[${".type, ".repeat(30)}.type] | @tsv`), false);
  assert.ok(performance.now() - began < 1000, "the app waits for the answer");
  assert.deepEqual([filters.filter(looks), further.filter(looks)], [filters.slice(0, 4), []]);
});
