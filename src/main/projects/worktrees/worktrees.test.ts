import assert from "node:assert/strict";
import {
  cpSync,
  existsSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from "node:fs";
import { join, relative } from "node:path";
import { test } from "node:test";
import { openStage } from "../../../../stand-ins/stage.ts";
import { git, made, repository } from "../../../../test/git.ts";
import { until } from "../../../../test/until.ts";
import { agentsFor, given, onDisk } from "../../turns/agents.fixture.ts";

const POSIX = { skip: process.platform === "win32" };
const errorOf = (answer: { ok: boolean; error?: string }) => answer.error ?? "";

test(
  "two agents edit one file in two worktrees at once, and each sees only its own change",
  POSIX,
  async (t) => {
    const stage = openStage();
    const app = agentsFor(t, { env: { ...process.env, ...stage.env } });
    t.after(() => stage.close());
    const repoPath = repository(app.repoPath);
    const names = ["Left", "Right"];
    const edit = (name: string) => [
      { edit: "notes.txt", old: "first", new: name },
      { until: "both" },
      { shell: "cat notes.txt" },
    ];
    stage.play({ claude: { replies: Object.fromEntries(names.map((name) => [`Go ${name}`, edit(name)])) } });

    // With one name and at one moment, so that both would claim the same branch.
    const rows = (
      await Promise.all(names.map(() => app.zp.createProjectWorktree({ repoPath, name: "Fix" })))
    ).map(given);
    const chats = await Promise.all(rows.map(({ path }) => app.newChat({ cwd: path, worktreeId: path })));
    const turns = chats.map((chat, index) => app.zp.chatSend({ ...chat, text: `Go ${names[index]}` }));
    await until(() => rows.every(({ path }) => git(path, "status", "--short") === " M notes.txt\n"));
    stage.release("both");
    await Promise.all(turns);

    const seen = chats.map((chat) => onDisk(chat).messages.findLast(({ kind }) => kind === "text")?.text);
    assert.deepEqual(seen, names);
    assert.deepEqual(
      [git(repoPath, "status", "--short"), readFileSync(join(repoPath, "notes.txt"), "utf8")],
      ["", "first\n"],
    );
    assert.equal(rows[1]?.notes[0], '"fix" was taken, so this worktree is fix-2.');
  },
);

test("a folder of repositories gets one worktree of each, and links to the rest", POSIX, async (t) => {
  const { zp, repoPath } = agentsFor(t);
  for (const name of ["api", "web"]) repository(join(repoPath, name));
  repository(join(repoPath, "young"), { commit: false });
  writeFileSync(join(repoPath, "AGENTS.md"), "Be brief.");
  made(repoPath, ".tamsel");

  const row = given(await zp.createProjectWorktree({ repoPath, name: "Fix", takenSlugs: ["", "FIX"] }));

  assert.deepEqual([row.path, row.name], [join(repoPath, ".worktrees", "fix-2"), "fix-2"]);
  assert.deepEqual(readdirSync(row.path), ["AGENTS.md", "api", "web"]);
  assert.equal(readFileSync(join(row.path, "AGENTS.md"), "utf8"), "Be brief.");
  assert.deepEqual(
    row.repos.map(({ path }) => git(path, "branch", "--show-current")),
    ["fix-2\n", "fix-2\n"],
  );
  assert.match(
    row.notes.join(" "),
    /taken.* 2 repositories: api, web\. Files at the top.* Skipped: young: This repository has no commits/,
  );
});

test(
  "a worktree whose post-checkout hook fails is used, and one that git could not fill is not",
  POSIX,
  async (t) => {
    const { zp, repoPath } = agentsFor(t);
    repository(repoPath);
    const hook = join(repoPath, ".git", "hooks", "post-checkout");
    const create = (name: string) => zp.createProjectWorktree({ repoPath, name });
    for (const [name, script, note] of [
      ["Loud", "echo installing; echo no npm here; exit 3", /hook failed: no npm here$/],
      ["Silent", "exit 3", /hook failed\.$/],
    ] as const) {
      writeFileSync(hook, `#!/bin/sh\n${script}\n`, { mode: 0o755 });
      const row = given(await create(name));
      assert.match(row.notes.join(" "), note);
      assert.equal(git(row.path, "status", "--short"), "");
    }
    assert.equal(git(repoPath, "status", "--short"), "");

    writeFileSync(join(repoPath, ".gitattributes"), "*.txt filter=broken\n");
    writeFileSync(join(repoPath, ".gitmodules"), "");
    git(repoPath, "add", ".gitattributes", ".gitmodules");
    git(repoPath, "commit", "-m", "With a filter");
    git(repoPath, "config", "filter.broken.smudge", "false");
    git(repoPath, "config", "filter.broken.required", "true");
    assert.match(errorOf(await create("Unfilled")), /^Could not create the worktree: .*broken/s);
    assert.deepEqual(readdirSync(join(repoPath, ".worktrees")), ["loud", "silent"]);

    git(repoPath, "config", "filter.broken.smudge", "cat");
    rmSync(hook);
    assert.match(given(await create("Filled")).notes.join(" "), /Submodules are empty/);
  },
);

test("what can't be a worktree is refused, and nothing is made outside the project", POSIX, async (t) => {
  const { zp, folder } = agentsFor(t);
  const good = repository(join(folder, "good"));
  const young = repository(join(folder, "young"), { commit: false });
  const several = made(folder, "several");
  for (const name of ["a", "b"]) repository(join(several, name), { commit: false });
  const linked = repository(join(folder, "linked"));
  symlinkSync(made(folder, "elsewhere"), join(linked, ".worktrees"));

  for (const [repoPath, name, expected] of [
    [join(folder, "gone"), "Fix", /^That project folder is gone\.$/],
    [good, "!!!", /no letters or digits/],
    [good, "a..b", /^Could not create the worktree: .*not a valid branch name/],
    [made(folder, "plain"), "Fix", /^plain is not a git repository and holds none/],
    [young, "Fix", /^Could not create the worktree: This repository has no commits yet/],
    [several, "Fix", /^No worktree could be created\. a: This repository .* \(and 1 more\)$/],
    [linked, "Fix", /is a link/],
  ] as const)
    assert.match(errorOf(await zp.createProjectWorktree({ repoPath, name })), expected);
  for (const request of [{ branch: "../../out" }, { branch: "fix", commitish: "--detach" }, { branch: "-" }])
    assert.equal((await zp.createWorktree({ repoPath: good, ...request })).ok, false);

  assert.deepEqual([readdirSync(join(folder, "elsewhere")), existsSync(join(folder, "out"))], [[], false]);
  const inspected = [good, young, join(folder, "plain")].map((repoPath) =>
    zp.inspectWorktreeFolder({ repoPath }),
  );
  assert.deepEqual(
    (await Promise.all(inspected))
      .map(given)
      .map((facts) => [facts.hasRepositories, facts.canCreateWorktree]),
    [
      [true, true],
      [true, false],
      [false, false],
    ],
  );
});

test("a repository of another user is told as one, with what makes git work in it", POSIX, async (t) => {
  const env = { ...process.env, GIT_TEST_ASSUME_DIFFERENT_OWNER: "1", GIT_CONFIG_GLOBAL: "/dev/null" };
  const { zp, folder } = agentsFor(t, { env });
  const shared = repository(join(folder, "shared"));
  const refusal = errorOf(await zp.inspectWorktreeFolder({ repoPath: shared }));
  assert.match(refusal, /^This repository belongs to another user.* git config .*safe\.directory .*shared/);
  // A second repository inside would split it.
  assert.equal((await zp.initProjectGit({ folder: made(shared, "web") })).reason, "already-git");
});

test("a session's worktree takes a free name, an old branch is checked out, and one that stands is reused", async (t) => {
  const { zp, repoPath } = agentsFor(t);
  git(repository(repoPath), "branch", "old");
  const prepare = async (agentName: string) =>
    given(await zp.prepareAgent({ repoPath, agentName, coderChoiceId: "" }));

  const [main, old] = [await prepare("Main"), await prepare("Old")];

  assert.deepEqual([main.branchSlug, old.branchSlug], ["main-2", "old"]);
  assert.match(main.notes.join(" "), /branches from HEAD/);
  assert.equal(old.notes[0], "The branch old was there already, so the worktree shows it as it stands.");
  assert.deepEqual(
    [old.worktreePath, old.worktrees],
    [old.cwd, [{ name: "", path: join(repoPath, ".worktrees", "old") }]],
  );
  assert.equal(given(await zp.createWorktree({ repoPath, branch: "Old" })).worktree.reused, true);
  git(old.cwd, "checkout", "--detach");
  const { worktrees } = given(await zp.listWorktrees(old.cwd));
  assert.deepEqual(
    worktrees.map(({ branch, isMain }) => `${branch} ${isMain}`),
    ["main false", "main-2 false", "(detached) true"],
  );
});

test("a worktree that is named as a branch shows it, also if only a colleague has it", POSIX, async (t) => {
  const { zp, repoPath, folder } = agentsFor(t);
  repository(repoPath);
  for (const [remote, ...branches] of [
    ["origin", "feature/login", "SHOP-12", "shared"],
    ["fork", "shared"],
  ] as const) {
    const theirs = repository(join(folder, remote));
    git(theirs, "commit", "--allow-empty", "-m", "Theirs");
    for (const branch of branches) git(theirs, "branch", branch);
    git(repoPath, "remote", "add", "-f", remote, theirs);
  }
  git(repoPath, "branch", "Mine", "origin/main");
  const pushedTo: string[] = [];

  for (const [name, branch, newest] of [
    ["feature/login", "feature/login", "Theirs"],
    ["SHOP-12", "SHOP-12", "Theirs"],
    ["Mine", "Mine", "Theirs"],
    // Taken by the project's own checkout.
    ["main", "main-2", "First"],
    // Nobody can tell which remote's is meant.
    ["shared", "shared", "First"],
  ] as const) {
    const row = given(await zp.createProjectWorktree({ repoPath, name }));
    const shown = git(row.path, "log", "-1", "--format=%s", branch).trim();
    assert.deepEqual(
      [row.branchSlug, git(row.path, "branch", "--show-current"), shown],
      [branch, `${branch}\n`, newest],
    );
    if (/ pushes go to it\./.test(row.notes.join(" ")))
      pushedTo.push(git(row.path, "rev-parse", "--abbrev-ref", "@{upstream}").trim());
  }
  assert.deepEqual(pushedTo, ["origin/feature/login", "origin/SHOP-12"]);
});

test("the next agent's own worktree begins on today's work, not on an old branch of that name", async (t) => {
  const { zp, repoPath } = agentsFor(t);
  git(repository(repoPath), "branch", "worktree-1");
  git(repoPath, "commit", "--allow-empty", "-m", "Today");
  const row = given(await zp.createProjectWorktree({ repoPath, name: "Worktree 1", isMadeUp: true }));
  assert.deepEqual([row.name, git(row.path, "log", "-1", "--format=%s")], ["worktree-1-2", "Today\n"]);
});

test(
  "status and diff keep odd names, leave the state folder out, and don't touch the index",
  POSIX,
  async (t) => {
    const { zp, repoPath, folder } = agentsFor(t);
    repository(repoPath);
    writeFileSync(join(made(repoPath, ".tamsel"), "chat.json"), "{}");
    for (const name of ["gone.txt", "kept.txt"]) writeFileSync(join(repoPath, name), `${name}\n`);
    git(repoPath, "add", ".");
    git(repoPath, "commit", "-m", "Second");
    git(repoPath, "mv", "notes.txt", "moved.txt");
    rmSync(join(repoPath, "gone.txt"));
    writeFileSync(join(repoPath, "kept.txt"), "one\ntwo\n");
    // The app gives up after two seconds, which a busy computer may take to start git.
    const counted = await until(async () => given(await zp.folderDiffStat({ folder: repoPath })).stat);
    writeFileSync(join(repoPath, "new é\nline"), "brand new\n");
    writeFileSync(join(repoPath, ".tamsel", "chat.json"), "changed");
    const before = git(repoPath, "status", "--short");

    const { status } = given(await zp.getWorktreeStatus(repoPath));
    const { diff } = given(await zp.getWorktreeDiff(repoPath));

    assert.deepEqual(
      status.files.map((file) => `${file.status} ${file.path}`),
      ["deleted gone.txt", "modified kept.txt", "modified moved.txt", "added new é\nline"],
    );
    assert.match(diff, /^\+brand new$/m);
    assert.doesNotMatch(diff + status.diffSummary, /tamsel/);
    assert.equal(git(repoPath, "status", "--short"), before);
    assert.deepEqual(
      [counted, given(await zp.folderDiffStat({ folder })).stat],
      [{ added: 2, removed: 2 }, null],
    );
  },
);

test(
  "a repository inside another one runs none of its own programs when changes are listed",
  POSIX,
  async (t) => {
    const { zp, repoPath, folder } = agentsFor(t);
    repository(repoPath);
    const inner = repository(join(repoPath, "inner"));
    git(repoPath, "add", ".");
    git(repoPath, "commit", "-m", "With another one inside");
    const ran = join(folder, "ran");
    git(inner, "config", "core.fsmonitor", `touch '${ran}'; false`);
    writeFileSync(join(inner, "notes.txt"), "changed");

    given(await zp.getWorktreeStatus(repoPath));
    given(await zp.getWorktreeDiff(repoPath));
    given(await zp.folderDiffStat({ folder: repoPath }));

    assert.equal(existsSync(ran), false);
  },
);

test("chats share the memory of a real branch, and keep their own in a plain folder", async (t) => {
  const app = agentsFor(t);
  const named = repository(join(app.folder, "named"));
  git(named, "worktree", "add", "-b", "untitled", "side");
  for (const [repoPath, branchSlug, worktreeId, expected] of [
    [named, "main", "", "main"],
    [named, "untitled", "", ""],
    [join(named, "side"), "untitled", "", "untitled"],
    [app.repoPath, "helper", "", ""],
    [app.repoPath, "fix", "wt-1", "fix"],
  ] as const) {
    const chat = await app.newChat({ repoPath, cwd: repoPath, branchSlug, worktreeId });
    await app.zp.chatSend({ ...chat, text: "Hi" });
    const run = app.engine.agents.find(({ options }) => options.keptFor === chat.chatId);
    assert.equal(run?.options.env?.TAMSEL_MEMORY_BRANCH, expected || chat.chatId);
  }
});

test(
  "a lost row is found again by its folder, but neither a copied worktree nor one behind a link",
  POSIX,
  async (t) => {
    const { zp, folder, repoPath } = agentsFor(t);
    for (const name of ["api", "web"]) repository(join(repoPath, name));
    const { notes, name, ...row } = given(await zp.createProjectWorktree({ repoPath, name: "Fix" }));
    const look = (path: string) => zp.inspectProjectRow({ repoPath, folder: path });
    const docs = made(repoPath, "docs");
    cpSync(row.path, join(repoPath, ".worktrees", "copy"), { recursive: true, verbatimSymlinks: true });
    symlinkSync(made(folder, "elsewhere"), join(repoPath, "out"));

    assert.deepEqual(await look(row.path), row);
    assert.deepEqual(await look(docs), {
      ok: true,
      path: docs,
      branchSlug: "",
      repos: [],
      isWorktree: false,
    });
    for (const refused of [".worktrees/copy", "out", "gone"])
      assert.equal((await look(join(repoPath, refused))).ok, false, refused);
  },
);

test(
  "worktrees that a renamed project took along work again, and those of a copied one stay the original's",
  POSIX,
  async (t) => {
    const { zp, folder, repoPath } = agentsFor(t);
    for (const name of ["api", "web"]) repository(join(repoPath, name));
    const row = given(await zp.createProjectWorktree({ repoPath, name: "Fix" }));
    const [copy, renamed] = [join(folder, "copy"), join(folder, "renamed")];
    cpSync(repoPath, copy, { recursive: true, verbatimSymlinks: true });
    rmSync(row.path, { recursive: true });
    assert.equal((await zp.inspectProjectRow({ repoPath: copy, folder: row.path })).ok, false);

    rmSync(repoPath, { recursive: true });
    renameSync(copy, renamed);
    // Git knows the real path of a project that the list has behind a link.
    const link = join(folder, "link");
    symlinkSync(folder, link);
    const behindLink = (path: string) => join(link, relative(folder, path));
    const found = given(
      await zp.inspectProjectRow({ repoPath: behindLink(renamed), folder: behindLink(row.path) }),
    );
    assert.deepEqual([found.path, found.branchSlug], [join(behindLink(renamed), ".worktrees", "fix"), "fix"]);
    assert.deepEqual(
      found.repos.map(({ path }) => git(path, "rev-parse", "--abbrev-ref", "HEAD")),
      ["fix\n", "fix\n"],
    );
  },
);
