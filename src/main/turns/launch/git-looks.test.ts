import assert from "node:assert/strict";
import { spawnSync } from "node:child_process";
import { appendFileSync, chmodSync, existsSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { type TestContext, test } from "node:test";
import { scratchFolder } from "../../../../test/folders.ts";
import { git, made, repository } from "../../../../test/git.ts";
import { gitOf } from "../../projects/git.fixture.ts";
import { getWorktreeStatus } from "../../projects/index.ts";
import { shellLooks } from "./shell-looks.ts";

const skip = process.platform === "win32" && "The lines are for a POSIX shell.";

type Settings = Record<string, string>;

function set(folder: string, settings: Settings): void {
  for (const [name, value] of Object.entries(settings)) git(folder, "config", name, value);
}

/** A repository inside, as a submodule is one. */
function inside(top: string, name: string): string {
  const inner = repository(join(top, name));
  git(top, "add", name);
  git(top, "commit", "-m", `Adds ${name}`);
  return inner;
}

/** What an agent in `cwd` may run in the place of the line, by its level. */
async function lineAtEach(home: string, cwd: string, line: string) {
  const lineIn = (mode: string) =>
    shellLooks(gitOf(home), { isChosenByFolder: () => false }, cwd, mode).lineFor(line, cwd);
  return Promise.all(["build", "planner"].map(lineIn));
}

const LFS = { "lfs.https://example.com/shop.git/info/lfs.access": "basic", "lfs.x.locksverify": "true" };
const PARTIAL = {
  "core.repositoryFormatVersion": "1",
  "extensions.partialClone": "origin",
  "remote.origin.url": "ssh://example.com/shop",
  "remote.origin.promisor": "true",
  "remote.origin.partialclonefilter": "blob:none",
};

/** Each changes the repository, and may name another folder for the look. */
const EVERYDAY: Record<string, Settings | ((top: string) => unknown)> = {
  "usual clone": { "remote.origin.url": "git@example.com:shop.git", "branch.main.remote": "origin" },
  "a name with an umlaut": { "user.name": "Jörg" },
  "a login to Git LFS": LFS,
  "git lfs install --local": {
    "filter.lfs.clean": "git-lfs clean -- %f",
    "filter.lfs.smudge": "git-lfs smudge -- %f",
    "filter.lfs.process": "git-lfs filter-process",
    "filter.lfs.required": "true",
  },
  "sparse checkout": (top) => {
    git(top, "sparse-checkout", "set", "sub");
  },
  "sparse checkout with a sparse index": (top) => {
    git(top, "sparse-checkout", "set", "--cone", "--sparse-index", "sub");
  },
  "partial clone": PARTIAL,
  "partial and sparse clone": (top) => {
    git(top, "sparse-checkout", "set", "sub");
    set(top, PARTIAL);
  },
  "signing by SSH": { "gpg.format": "ssh", "user.signingKey": "~/.ssh/id.pub", "commit.gpgSign": "true" },
  "git flow": { "gitflow.branch.master": "main", "gitflow.prefix.feature": "feature/" },
  "ways to merge": {
    "rerere.enabled": "true",
    "diff.algorithm": "histogram",
    "merge.conflictStyle": "zdiff3",
  },
  "git's own watcher": { "core.fsmonitor": "true" },
  worktree: (top) => {
    git(top, "worktree", "add", "further");
    return join(top, "further");
  },
  "worktree with settings of its own": (top) => {
    set(top, { "extensions.worktreeConfig": "true" });
    git(top, "worktree", "add", "further");
    git(join(top, "further"), "config", "--worktree", "user.name", "Ada");
    return join(top, "further");
  },
  "submodule, from above": (top) => {
    inside(top, "lib");
  },
  "submodule, from inside": (top) => inside(top, "lib"),
  husky: { "core.hooksPath": ".husky/_" },
  "hooks of pre-commit": (top) => writeFileSync(join(made(top, ".git", "hooks"), "pre-commit"), ""),
  "a key of its own": { "core.sshCommand": "ssh -i ~/.ssh/work" },
  "login, aliases, editor": { "credential.helper": "store", "alias.st": "status", "core.editor": "vim" },
  "merge drivers and tools": { "merge.ours.driver": "true", "mergetool.x.cmd": "x", "difftool.x.cmd": "x" },
  "blame and maintenance": { "blame.ignoreRevsFile": ".revs", "maintenance.auto": "false" },
  "the team's settings": (top) => {
    writeFileSync(join(top, "team"), "[alias]\nst = status\n");
    set(top, { "include.path": "../team" });
  },
  "split index": (top) => {
    git(top, "update-index", "--split-index");
  },
  "SHA-256": (top) => {
    rmSync(join(top, ".git"), { recursive: true });
    git(top, "init", "--object-format=sha256");
    git(top, "add", ".");
  },
  "just made": (top) => {
    rmSync(join(top, ".git"), { recursive: true });
    git(top, "init");
  },
  subfolder: (top) => made(top, "sub"),
  "no repository": (top) => rmSync(join(top, ".git"), { recursive: true }),
  "marks of editors": { "branch.main.vscode-merge-base": "origin/main", "remote.origin.gh-resolved": "base" },
  "submodule with a login to Git LFS": (top) => set(inside(top, "lib"), LFS),
};

test("in an everyday repository git looks freely, at Ask and in Planner", { skip }, async (t) => {
  const asked: string[] = [];
  // One after the other: making the next would hold up the looks of the one before.
  for (const [name, change] of Object.entries(EVERYDAY)) {
    const home = scratchFolder(t);
    const top = repository(join(home, "shop"));
    const named = typeof change === "function" ? change(top) : set(top, change);
    const cwd = typeof named === "string" ? named : top;
    const [atAsk, inPlanner] = await lineAtEach(home, cwd, "git status");
    if (atAsk !== "git status" || !inPlanner) asked.push(name);
  }
  assert.deepEqual(asked, []);
});

interface Trap {
  top: string;
  /** The program that the repository names. */
  program: string;
}

const FSMONITOR = (folder: string, { program }: Trap) => set(folder, { "core.fsmonitor": program });
/** A filter for a file that was changed since it was added, so git has to read it. */
const FILTER = (name: string, how: string, words = "") => ({
  change({ top, program }: Trap) {
    writeFileSync(join(top, ".gitattributes"), `*.txt filter=${name}\n`);
    set(top, { [`filter.${name}.${how}`]: words + program });
  },
});
const DIFF = (setting: string) => ({
  line: "git diff",
  change({ top, program }: Trap) {
    writeFileSync(join(top, ".gitattributes"), "*.txt diff=own\n");
    set(top, { [setting]: program });
  },
});
/** A hook that runs when git writes its index, as for a file that was only written anew. */
const HOOK = (folder: string, { top, program }: Trap) => {
  writeFileSync(join(top, "same.txt"), "same");
  git(top, "add", "same.txt");
  writeFileSync(join(top, "same.txt"), "same");
  writeFileSync(join(made(folder), "post-index-change"), readFileSync(program));
  chmodSync(join(folder, "post-index-change"), 0o755);
};
const INCLUDED = (setting: string) => ({
  change({ top, program }: Trap) {
    writeFileSync(join(top, "team"), `[core]\nfsmonitor = ${program}\n`);
    set(top, { [setting]: "../team" });
  },
});
/** The repository lacks the file that git has to show, so git would fetch it. */
const FETCH = (setting: string, url: string) => ({
  line: "git diff HEAD",
  change({ top, program }: Trap) {
    const blob = git(top, "rev-parse", "HEAD:notes.txt").trim();
    rmSync(join(top, ".git", "objects", blob.slice(0, 2), blob.slice(2)));
    set(top, { ...PARTIAL, "remote.origin.url": url, [setting]: program });
  },
});

const TRAPS: Record<string, { line?: string; startsNone?: true; change(trap: Trap): void }> = {
  "watcher of its own": { change: (trap) => FSMONITOR(trap.top, trap) },
  "filter that cleans": FILTER("own", "clean"),
  "filter that goes on": FILTER("lfs", "process"),
  "Git LFS with more words": FILTER("lfs", "clean", "git-lfs clean -- %f; "),
  "filter whose name isn't text": {
    change({ top, program }) {
      appendFileSync(join(top, ".git", "config"), `[filter "\xff"]\nclean = ${program}\n`, "latin1");
      writeFileSync(join(top, ".gitattributes"), "*.txt filter=\xff\n", "latin1");
    },
  },
  "program for differences": DIFF("diff.external"),
  "program for some differences": DIFF("diff.own.command"),
  "program that makes text": DIFF("diff.own.textconv"),
  hook: { change: (trap) => HOOK(join(trap.top, ".git", "hooks"), trap) },
  "hook elsewhere": {
    change(trap) {
      HOOK(join(trap.top, "tools"), trap);
      set(trap.top, { "core.hooksPath": "tools" });
    },
  },
  "included settings": INCLUDED("include.path"),
  "settings included on a branch": INCLUDED("includeIf.onbranch:main.path"),
  "settings of a worktree": {
    change({ top, program }) {
      set(top, { "extensions.worktreeConfig": "true" });
      git(top, "config", "--worktree", "core.fsmonitor", program);
    },
  },
  submodule: { change: (trap) => FSMONITOR(inside(trap.top, "lib"), trap) },
  "submodule of a submodule": {
    change(trap) {
      FSMONITOR(inside(inside(trap.top, "lib"), "deep"), trap);
    },
  },
  "submodule, with a split index": {
    change(trap) {
      FSMONITOR(inside(trap.top, "lib"), trap);
      git(trap.top, "update-index", "--split-index");
    },
  },
  "bare repository among the files": {
    line: "cd docs && git status",
    change(trap) {
      git(trap.top, "clone", "--bare", ".", "docs");
      const settings = { "core.bare": "false", "core.worktree": trap.top, "core.fsmonitor": trap.program };
      for (const [name, value] of Object.entries(settings))
        git(trap.top, "config", "--file", "docs/config", name, value);
    },
  },
  "above a folder whose .git is no repository": {
    line: "cd docs && git status",
    change(trap) {
      writeFileSync(join(made(trap.top, "docs", ".git"), "config"), "[core]\n");
      FSMONITOR(trap.top, trap);
    },
  },
  "program for signatures": {
    line: "git log",
    change({ top, program }) {
      const signature = "\ngpgsig -----BEGIN PGP SIGNATURE-----\n\n";
      const commit = git(top, "cat-file", "commit", "HEAD").replace("\n\n", signature);
      writeFileSync(join(top, "signed"), commit);
      git(top, "reset", "--soft", git(top, "hash-object", "-t", "commit", "-w", "signed").trim());
      set(top, { "log.showSignature": "true", "gpg.program": program });
    },
  },
  "program that fetches": FETCH("remote.origin.uploadpack", "/tmp"),
  "program that connects": FETCH("core.sshCommand", "ssh://example.com/shop"),
  "files elsewhere": {
    startsNone: true,
    change: ({ top }) => set(top, { "core.worktree": join(top, "..") }),
  },
  "the home folder's repository": {
    startsNone: true,
    change({ top }) {
      rmSync(join(top, ".git"), { recursive: true });
      repository(join(top, ".."));
    },
  },
};

test("where git would start what a repository names, an agent gets a card, a Planner a no, and the app none of it", {
  skip,
}, async (t) => {
  const seen: [string, object][] = [];
  for (const [name, { line = "git status", startsNone, change }] of Object.entries(TRAPS)) {
    const { home, top, started, program } = trapIn(t);
    change({ top, program });
    writeFileSync(join(top, "notes.txt"), "other\n");
    rmSync(started, { force: true });
    const lines = await lineAtEach(home, top, line);
    await getWorktreeStatus(gitOf(home), line.startsWith("cd") ? join(top, "docs") : top).catch(() => {});
    const byApp = existsSync(started);
    const env = { ...process.env, HOME: home };
    spawnSync("bash", ["-c", line], { cwd: top, env });
    const isTrap = existsSync(started) || startsNone;
    seen.push([name, { isTrap, free: lines.filter(Boolean), byApp }]);
  }
  const held = Object.keys(TRAPS).map((name) => [name, { isTrap: true, free: [], byApp: false }]);
  assert.deepEqual(seen, held);
});

function trapIn(t: TestContext) {
  const home = scratchFolder(t);
  const [started, program] = [join(home, "started"), join(home, "program")];
  writeFileSync(program, `#!/bin/sh\ntouch '${started}'\nfalse\n`);
  chmodSync(program, 0o755);
  return { home, top: repository(join(home, "shop")), started, program };
}
