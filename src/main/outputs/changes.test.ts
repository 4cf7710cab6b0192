import assert from "node:assert/strict";
import {
  appendFileSync,
  chownSync,
  existsSync,
  globSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from "node:fs";
import promises from "node:fs/promises";
import { syncBuiltinESMExports } from "node:module";
import { dirname, join } from "node:path";
import { type TestContext, test } from "node:test";
import { git, made, repository } from "../../../test/git.ts";
import { PATIENCE_MS } from "../../../test/patience.ts";
import { until } from "../../../test/until.ts";
import type { TurnFile } from "../../common/contract/records/outputs.ts";
import { fromCodexChanges } from "../../common/rules/chats/agent-edit-diff.ts";
import { type Clock, systemClock } from "../base/clock.ts";
import { failedRun } from "../base/programs/run-program.ts";
import { changesDir } from "../chats/index.ts";
import { given } from "../turns/agents.fixture.ts";
import type { TurnParticipant, Work } from "../turns/index.ts";
import { snapshotWithin } from "./changes/collect.ts";
import { outputsFor, reportEdit } from "./outputs.fixture.ts";

const numbers = (count: number) => Array.from({ length: count }, (_, at) => `line ${at + 1}\n`).join("");
const brief = ({ path, status, added, removed }: TurnFile) => `${status} ${path} +${added} -${removed}`;
const update = (path: string, diff: string) => fromCodexChanges([{ path, kind: "update", diff }]);

function put(folder: string, files: Record<string, string | Buffer>): void {
  for (const [path, content] of Object.entries(files)) {
    made(dirname(join(folder, path)));
    writeFileSync(join(folder, path), content);
  }
}

function commit(folder: string, files: Record<string, string | Buffer>): void {
  put(folder, files);
  git(folder, "--literal-pathspecs", "add", "--", ...Object.keys(files));
  git(folder, "commit", "-m", "More");
}

test("a turn's record is what git says changed in it, and the user's index stays as it was", async (t) => {
  const { repoPath, newChat, send, changesOf } = outputsFor(t);
  const odd = ["[id].tsx", ":colon.txt", 'sp ace "ü".txt', "-dash.txt"];
  const huge = `${"x".repeat(1000)}\n`.repeat(9000);
  repository(repoPath);
  commit(repoPath, {
    "dirty.txt": "a\n",
    "left.txt": "a\n",
    "old/name.txt": "moved\n",
    "i.tsx": "a\n",
    "huge.log": huge,
  });
  commit(repoPath, {
    ...Object.fromEntries(odd.map((name) => [name, "a\n"])),
    "logo.png": Buffer.from([0, 1]),
    "back.txt": "a\n",
  });
  put(repoPath, { "dirty.txt": "a\nearlier\n", "left.txt": "a\nearlier\n" });
  const nested = repository(join(repoPath, "services", "api"));
  const address = await newChat();
  let index = Buffer.alloc(0);

  await send(address, (agent) => {
    commit(repoPath, { "committed.txt": "new\n" });
    git(repoPath, "mv", "old/name.txt", "name.txt");
    rmSync(join(repoPath, "old"), { recursive: true, force: true });
    const edits = {
      ...Object.fromEntries(odd.map((name) => [name, "b\n"])),
      "dirty.txt": "a\nearlier\nnow\n",
      "logo.png": Buffer.from([0, 2]),
      "back.txt": "a\n",
      "huge.log": `${huge}more\n`,
      "generated.txt": numbers(200_000),
      "services/api/notes.txt": "second\n",
    };
    put(repoPath, { ...edits, "i.tsx": "by a command\n" });
    for (const path of [...Object.keys(edits), "left.txt", "committed.txt", "old/name.txt", "name.txt"])
      reportEdit(agent, path);
    index = readFileSync(join(repoPath, ".git", "index"));
  });

  const [turn] = await changesOf(address);
  assert.equal(turn!.source, "git");
  assert.deepEqual(turn!.files.map(brief), [
    "modified -dash.txt +1 -1",
    "modified :colon.txt +1 -1",
    "modified [id].tsx +1 -1",
    "added committed.txt +1 -0",
    "modified dirty.txt +1 -0",
    "added generated.txt +200000 -0",
    "modified huge.log +1 -0",
    "modified logo.png +0 -0",
    "added name.txt +1 -0",
    "deleted old/name.txt +0 -1",
    'modified sp ace "ü".txt +1 -1',
    "modified services/api/notes.txt +1 -1",
  ]);
  const file = (path: string) => turn!.files.find((one) => one.path === path)!;
  assert.deepEqual(
    [file("logo.png").binary, file("generated.txt").cut, file("generated.txt").diff],
    [true, true, ""],
  );
  assert.equal(file("dirty.txt").diff, "@@ -1,2 +1,3 @@\n a\n earlier\n+now");
  assert.ok(readFileSync(join(repoPath, ".git", "index")).equals(index));
  assert.ok(git(nested, "diff").endsWith(`${file("services/api/notes.txt").diff}\n`));
});

test("a project that is renamed while its agent changes a file stays one project", async (t) => {
  const { repoPath, newChat, send, turns, zp } = outputsFor(t);
  repository(repoPath);
  const address = await newChat();
  await send(address, (agent) => {
    put(repoPath, { "a.txt": "new\n" });
    reportEdit(agent, "a.txt", update("a.txt", "@@ -0,0 +1 @@\n+new"));
    renameSync(repoPath, `${repoPath}-2027`);
  });
  await until(() => !turns.isWorking(address.chatId));
  assert.equal((await zp.chatSend({ ...address, text: "And now?" })).ok, false);
  assert.equal(existsSync(repoPath), false);
});

test("a quit waits for the record of what its last turn changed", async (t) => {
  const { repoPath, newChat, send, outputs, chats } = outputsFor(t);
  repository(repoPath);
  const address = await newChat();
  await send(address, (agent) => {
    put(repoPath, { "notes.txt": "new\n" });
    reportEdit(agent, "notes.txt");
  });
  await outputs.quitSteps?.release?.["last changes"]?.();
  const closing = chats.readChat(address)?.messages.at(-1);
  assert.equal(closing?.kind === "meta" && closing.changes?.count, 1);
});

test("a repository that came with its own settings and hooks starts no program, and is still compared", async (t) => {
  const { repoPath, folder, newChat, send, changesOf, zp } = outputsFor(t);
  const unpacked = repository(join(repoPath, "unpacked"));
  commit(unpacked, {
    "a.txt": "a\n",
    "b.md": "b\n",
    ".gitattributes": "*.txt filter=a=b diff=own\n*.md filter=long\n",
  });
  const started = made(folder, "started");
  const settings = [
    "core.fsmonitor",
    "filter.a=b.clean",
    "filter.long.process",
    "diff.own.textconv",
    "diff.external",
  ];
  for (const name of settings) git(unpacked, "config", name, `touch '${started}/${name}'; false`);
  put(unpacked, { "begun.md": "a\n" });
  // An agent in a sandbox can make a repository of the temporary folder.
  const temporary = repository(made(folder, "tmp"));
  git(temporary, "config", "filter.any.clean", `touch '${started}/temporary'; cat`);
  put(temporary, { ".git/info/attributes": "* filter=any\n" });
  const { TMPDIR } = process.env;
  process.env.TMPDIR = temporary;
  t.after(() => {
    if (TMPDIR === undefined) delete process.env.TMPDIR;
    else process.env.TMPDIR = TMPDIR;
  });
  git(unpacked, "config", "filter.long.required", "true");
  writeFileSync(
    join(made(unpacked, ".git", "hooks"), "post-index-change"),
    `#!/bin/sh\ntouch '${started}/hook'`,
    { mode: 0o755 },
  );
  const address = await newChat();

  await send(address, (agent) => {
    put(unpacked, { "a.txt": "c\n", "b.md": "d\n", "begun.md": "b\n" });
    for (const name of ["a.txt", "b.md", "begun.md"]) reportEdit(agent, `unpacked/${name}`);
  });
  const [turn] = await changesOf(address);
  given(await zp.fileSummary({ id: "", cwd: repoPath }));
  given(await zp.chatArtifacts(address));
  assert.deepEqual(readdirSync(started), []);
  const changed = ["a.txt", "b.md", "begun.md"].map((name) => `modified unpacked/${name} +1 -1`);
  assert.deepEqual(turn!.files.map(brief), changed);
});

/** The looks at files from now on. Each one calls `onLook` first. */
function looksOf(t: TestContext, onLook = () => {}) {
  const { lstat } = promises;
  const { mock } = t.mock.method(promises, "lstat", (path: string) => {
    onLook();
    return lstat(path);
  });
  syncBuiltinESMExports();
  t.after(() => {
    t.mock.reset();
    syncBuiltinESMExports();
  });
  return mock;
}

test("a repository that is too slow for a snapshot is still compared by git", async (t) => {
  const { repoPath, newChat, send, changesOf } = outputsFor(t, { timesOut: true });
  // The clock stands still from before the commit, which must be older than the turn.
  process.env.GIT_COMMITTER_DATE = "2026-01-01T00:00:00Z";
  t.after(() => delete process.env.GIT_COMMITTER_DATE);
  commit(repository(repoPath), { "a.txt": "a\n" });
  put(repoPath, { "unsaid.txt": "a\n" });
  const looks = looksOf(t);
  const chat = await newChat();
  await send(chat, (agent) => {
    put(repoPath, { "a.txt": "b\n" });
    reportEdit(agent, "a.txt");
  });
  const [turn] = await changesOf(chat);
  assert.deepEqual([turn?.source, turn?.files.map(brief)], ["git", ["modified a.txt +1 -1"]]);
  const isRead = (name: string) => looks.calls.some(({ arguments: [path] }) => path === join(repoPath, name));
  // With a hundred thousand files that no agent has written, it would take a minute to read them all.
  assert.deepEqual(["a.txt", "unsaid.txt"].map(isRead), [true, false]);
});

test("no file is read any more for a snapshot whose time is over", async (t) => {
  const { repoPath, folder: home, rooms } = outputsFor(t);
  const files = Array.from({ length: 160 }, (_, at) => [`${at}.txt`, "a\n"]);
  put(repository(repoPath), Object.fromEntries(files));
  const limits: (() => void)[] = [];
  const after: Clock["after"] = (_, run) => {
    limits.push(run);
    return () => {};
  };
  const looks = looksOf(t, () => {
    for (const end of limits) end();
  });
  const take = (clock: Clock) =>
    snapshotWithin({ git: rooms.projects.git, clock, home }, repoPath, { outside: [], limitMs: PATIENCE_MS });
  await take({ ...systemClock, after });
  // By the end of this one, the first would have read all files too.
  const whole = await take(systemClock);
  assert.equal(whole?.repos.get(repoPath)?.files.size, files.length);
  assert.ok(looks.callCount() < 2 * files.length, `${looks.callCount()} looks`);
});

test("a file that git is too slow to compare is listed as its agent has reported it", async (t) => {
  const { repoPath, rooms, newChat, send, changesOf } = outputsFor(t);
  commit(repository(repoPath), { "a.txt": "a\n", "b.txt": "a\n" });
  const { git } = rooms.projects;
  const { runWith } = git;
  t.mock.method(git, "runWith", (...asked: Parameters<typeof runWith>) =>
    asked[1].includes("diff-files") && asked[1].includes("a.txt") ? failedRun("") : runWith(...asked),
  );
  const chat = await newChat();
  await send(chat, (agent) => {
    put(repoPath, { "a.txt": "b\n", "b.txt": "b\n" });
    for (const path of ["a.txt", "b.txt"]) reportEdit(agent, path, update(path, "@@ -1 +1 @@\n-a\n+b"));
  });
  const [turn] = await changesOf(chat);
  assert.deepEqual(
    turn?.files.map((file) => [brief(file), file.partial]),
    [
      ["modified a.txt +1 -1", true],
      ["modified b.txt +1 -1", false],
    ],
  );
});

test("what an agent writes before its files were looked at is its own", async (t) => {
  const { repoPath, newChat, engine, changesOf, zp } = outputsFor(t);
  commit(repository(repoPath), { "a.txt": "a\n" });
  const chat = await newChat();
  engine.next.push((agent) => {
    put(repoPath, { "a.txt": "b\n", "new.txt": "b\n" });
    for (const path of ["a.txt", "new.txt"]) reportEdit(agent, path);
    return undefined;
  });
  given(await zp.chatSend({ ...chat, text: "Change it" }));
  const [turn] = await changesOf(chat);
  assert.deepEqual(
    [turn?.source, turn?.files.map(brief)],
    ["git", ["modified a.txt +1 -1", "added new.txt +1 -0"]],
  );
});

test("a file that was marked in git's index as unchanged is compared all the same, and only with what the turn found", async (t) => {
  const { repoPath, newChat, send, changesOf } = outputsFor(t);
  const names = ["assumed.js", "skipped.js", "before.js"];
  commit(repository(repoPath), Object.fromEntries(names.map((name) => [name, "allow = false\n"])));
  put(repoPath, { "before.js": "allow = false\nport = 1\n" });
  git(repoPath, "update-index", "--assume-unchanged", "before.js");
  const chat = await newChat();
  await send(chat, (agent) => {
    git(repoPath, "update-index", "--assume-unchanged", "assumed.js");
    git(repoPath, "update-index", "--skip-worktree", "skipped.js");
    for (const name of names) {
      appendFileSync(join(repoPath, name), "allow = true\n");
      reportEdit(agent, name);
    }
  });
  assert.deepEqual(
    (await changesOf(chat))[0]?.files.map(brief),
    ["assumed.js", "before.js", "skipped.js"].map((name) => `modified ${name} +1 -0`),
  );
});

test("long and overlapping edits keep git's diff, and a file that another chat wrote too shows only the answer's own", async (t) => {
  const { repoPath, newChat, send, changesOf } = outputsFor(t);
  commit(repository(repoPath), { "twice.txt": "\ta\n", "shared.txt": numbers(20) });
  const [mine, other] = [await newChat(), await newChat()];
  const many = Array.from({ length: 11 }, (_, at) => ({
    path: `many/${at}.txt`,
    kind: "add",
    diff: numbers(100),
  }));

  await send(mine, async (agent) => {
    put(repoPath, {
      ...Object.fromEntries(many.map(({ path, diff }) => [path, diff])),
      "twice.txt": "\tc\n",
    });
    reportEdit(agent, "many/0.txt", fromCodexChanges(many));
    reportEdit(agent, "twice.txt", update("twice.txt", "@@ -1 +1 @@\n-  a\n+  b"));
    reportEdit(agent, "twice.txt", update("twice.txt", "@@ -1 +1 @@\n-  b\n+  c"));
    appendFileSync(join(repoPath, "shared.txt"), "mine\n");
    reportEdit(agent, "shared.txt", update("shared.txt", "@@ -20 +20,2 @@\n line 20\n+mine"));
    await send(other, (second) => {
      put(repoPath, { "theirs.txt": "x\n" });
      appendFileSync(join(repoPath, "shared.txt"), "theirs\n");
      for (const path of ["theirs.txt", "shared.txt"]) reportEdit(second, path);
    });
  });

  const { files } = (await changesOf(mine))[0]!;
  assert.equal(files.filter(({ added, partial }) => added === 100 && !partial).length, 11);
  assert.deepEqual(
    files.slice(11).map((file) => [brief(file), file.partial]),
    [
      ["modified shared.txt +1 -0", true],
      ["modified twice.txt +1 -1", false],
    ],
  );
  assert.deepEqual((await changesOf(other))[0]!.files.map(brief), [
    "modified shared.txt +1 -0",
    "added theirs.txt +1 -0",
  ]);
});

test("a file that a hook formats at the agent's commit is shown whole", async (t) => {
  const { repoPath, newChat, send, changesOf } = outputsFor(t);
  repository(repoPath);
  const format = "tr , '\\n' < list.txt > .git/list; cp .git/list list.txt; git add list.txt";
  const hook = join(made(repoPath, ".git", "hooks"), "pre-commit");
  writeFileSync(hook, `#!/bin/sh\n${format}\n`, { mode: 0o755 });
  const diff = "one,two\n".repeat(50);
  const chat = await newChat();
  await send(chat, (agent) => {
    commit(repoPath, { "list.txt": diff });
    reportEdit(agent, "list.txt", fromCodexChanges([{ path: "list.txt", kind: "add", diff }]));
  });
  const [file] = (await changesOf(chat))[0]!.files;
  assert.deepEqual([brief(file!), file!.diff.split("\n").length], ["added list.txt +100 -0", 101]);
});

test("a message that follows at once is not counted in the turn before, whose lines can then no longer be revealed", async (t) => {
  const { repoPath, newChat, send, changesOf, zp } = outputsFor(t);
  commit(repository(repoPath), { "a.txt": numbers(30) });
  const address = await newChat();
  for (const line of ["one\n", "two\n"])
    await send(address, (agent) => {
      appendFileSync(join(repoPath, "a.txt"), line);
      reportEdit(agent, "a.txt:3-4 · appended");
    });

  const turns = await changesOf(address);
  assert.deepEqual(
    turns.map(({ files }) => files[0]!.diff.split("\n").filter((line) => line[0] === "+")),
    [["+one"], ["+two"]],
  );
  const lines = turns.map(({ metaId }) =>
    zp.turnChangesLines({ ...address, metaId, path: "a.txt", from: 2, to: 3 }),
  );
  assert.deepEqual(await Promise.all(lines), [
    { ok: false, moved: true },
    { ok: true, from: 2, lines: ["line 2", "line 3"] },
  ]);
});

test("a turn that the CLI began by itself is compared with what the last one left", async (t) => {
  const { repoPath, newChat, send, changesOf, engine, turns, outputs } = outputsFor(t);
  commit(repository(repoPath), { "a.txt": numbers(30) });
  const address = await newChat();
  let work: Work | undefined;
  const helpers: TurnParticipant = {
    name: "helpers",
    begin({ errands }) {
      work ??= turns.work.begin({ chatId: address.chatId, kind: "agent", errands });
      return undefined;
    },
  };
  turns.setParticipants([...Object.values(turns.participants), helpers, outputs.participant]);
  await send(address, () => {});
  await until(() => !turns.isAnswering(address.chatId));
  appendFileSync(join(repoPath, "a.txt"), "By the agent, before the app knew\n");
  engine.adoptable.add(address.chatId);
  engine.next.push((agent) => void reportEdit(agent, "a.txt"));
  const report = { text: "A helper has finished.", origin: "agents", adopt: true } as const;
  given(await turns.report({ ...address, ...report }, work!.errands));
  turns.work.close(work!, { isTold: true });
  assert.deepEqual(
    (await changesOf(address)).flatMap(({ files }) => files.map(brief)),
    ["modified a.txt +1 -0"],
  );
});

test("a secret is masked in the diff and in the lines revealed beside it, also one of several lines", async (t) => {
  const { repoPath, newChat, send, changesOf, zp } = outputsFor(t);
  const secret = "first-line-of-the-key\nsecond-line-of-the-key";
  commit(repository(repoPath), { "keys.txt": `${secret}\n${numbers(20)}` });
  const address = await newChat();
  given(await zp.envSet({ ...address, name: "KEY", value: secret, secret: true }));
  await send(address, (agent) => {
    appendFileSync(join(repoPath, "keys.txt"), `${secret}\n`);
    reportEdit(agent, "keys.txt");
  });

  const [turn] = await changesOf(address);
  const revealed = given(
    await zp.turnChangesLines({ ...address, metaId: turn!.metaId, path: "keys.txt", from: 1, to: 3 }),
  );
  assert.equal(revealed.lines.at(-1), "line 1");
  assert.doesNotMatch(JSON.stringify([turn, revealed]), /of-the-key/);
});

test("a checkout beside the folder and a worktree in a hidden one are read too, and each file is named once, from the folder", async (t) => {
  const { repoPath, folder, newChat, send, changesOf } = outputsFor(t);
  // Commits are dated to the second, and these must lie before the turn.
  process.env.GIT_COMMITTER_DATE = "2020-01-01T00:00:00Z";
  t.after(() => delete process.env.GIT_COMMITTER_DATE);
  repository(repoPath);
  git(repoPath, "worktree", "add", "-b", "fix", ".worktrees/fix");
  const sibling = repository(join(folder, "api"));
  const link = join(folder, "link");
  symlinkSync(repoPath, link);
  const address = await newChat();
  await send(address, (agent) => {
    put(sibling, { "notes.txt": "changed\n" });
    put(repoPath, { "notes.txt": "changed\n", ".worktrees/fix/notes.txt": "changed\n" });
    reportEdit(agent, join(link, "notes.txt"));
    reportEdit(agent, "../api/notes.txt");
    reportEdit(agent, ".worktrees/fix/notes.txt");
  });
  assert.deepEqual((await changesOf(address))[0]!.files.map(brief), [
    "modified notes.txt +1 -1",
    "modified .worktrees/fix/notes.txt +1 -1",
    "modified ../api/notes.txt +1 -1",
  ]);

  const inWorktree = await newChat({ cwd: join(repoPath, ".worktrees/fix") });
  await send(inWorktree, (agent) => {
    put(repoPath, { "notes.txt": "changed again\n" });
    reportEdit(agent, join(repoPath, "notes.txt"));
  });
  assert.deepEqual((await changesOf(inWorktree))[0]?.files.map(brief), ["modified ../../notes.txt +1 -1"]);
});

test("without git the reported edits count; with the switch off, or a link in the record's place, nothing is recorded", async (t) => {
  const { folder, newChat, send, changesOf, switches, log } = outputsFor(t);
  const edit = (agent: Parameters<typeof reportEdit>[0]) =>
    reportEdit(agent, "a.txt", update("a.txt", "@@ -1 +1 @@\n-a\n+b"));
  const [plain, linked, off] = [await newChat(), await newChat(), await newChat()];
  await send(plain, edit);
  const [turn] = await changesOf(plain);
  assert.deepEqual(
    [turn!.source, turn!.files.map(brief), turn!.files[0]!.partial],
    ["edits", ["modified a.txt +1 -1"], true],
  );

  symlinkSync(made(folder, "elsewhere"), changesDir(linked));
  await send(linked, edit);
  assert.deepEqual([await changesOf(linked), readdirSync(join(folder, "elsewhere"))], [[], []]);
  assert.ok(log.includes(`[agent] turn changes not recorded for ${linked.chatId}`));

  Object.assign(switches, { agentCodeChanges: false });
  await send(off, edit);
  assert.deepEqual(await changesOf(off), []);
});

test("in a repository of another user the reported edits count, and the user is told what is in git's way", {
  skip: process.getuid?.() !== 0 && "only root can give a folder away",
}, async (t) => {
  const { repoPath, newChat, send, changesOf, open } = outputsFor(t);
  repository(repoPath);
  for (const path of [repoPath, join(repoPath, ".git")]) chownSync(path, 12_345, 12_345);
  const address = await newChat();
  await send(address, (agent) => reportEdit(agent, "a.txt", update("a.txt", "@@ -1 +1 @@\n-a\n+b")));
  const [turn] = await changesOf(address);
  assert.equal(turn!.source, "edits");
  assert.match(
    turn!.refusal ?? "",
    /^This repository belongs to another user.* git config .*safe\.directory/,
  );
  const closing = (await open(address)).messages.at(-1);
  assert.ok(closing?.kind === "meta" && closing.changes?.refused);
});

test("after its project was moved, a turn's files are found at their new place", async (t) => {
  const { repoPath, folder, newChat, send, changesOf, chats, zp } = outputsFor(t);
  repository(repoPath);
  const address = await newChat();
  await send(address, (agent) => {
    put(repoPath, { "a.txt": "one\ntwo\n" });
    reportEdit(agent, "a.txt");
  });
  await changesOf(address);
  await chats.flushProject(repoPath);

  const moved = { ...address, repoPath: join(folder, "moved") };
  renameSync(repoPath, moved.repoPath);
  const [turn] = await changesOf(moved);
  assert.equal(turn!.files[0]!.full, join(moved.repoPath, "a.txt"));
  const lines = await zp.turnChangesLines({ ...moved, metaId: turn!.metaId, path: "a.txt", from: 2, to: 2 });
  assert.deepEqual(lines, { ok: true, from: 2, lines: ["two"] });
});

test("a chat that was cleaned away comes back with what its turns changed", async (t) => {
  const { repoPath, folder, newChat, send, changesOf, chats, zp } = outputsFor(t);
  repository(repoPath);
  const address = await newChat();
  await send(address, (agent) => {
    put(repoPath, { "a.txt": "one\n" });
    reportEdit(agent, "a.txt");
  });
  const before = await changesOf(address);
  await chats.saveAll();

  rmSync(join(repoPath, ".tamsel"), { recursive: true });
  given(await zp.bringChatsBack({ repoPath, chatIds: [address.chatId] }));
  assert.deepEqual([before.length, await changesOf(address)], [1, before]);

  given(await zp.chatDelete(address));
  await chats.saveAll();
  const copies = globSync(join(folder, "data", "chat-copies", "*", "*.changes"));
  assert.deepEqual([existsSync(changesDir(address)), copies], [false, []]);
});

test("a summary from an older release shows only the files that its answer wrote", async (t) => {
  const { repoPath, newChat, send, changesOf, chats, open } = outputsFor(t);
  repository(repoPath);
  const address = await newChat();
  await send(address, (agent) => {
    put(repoPath, { "src/a.ts": "a\n" });
    reportEdit(agent, join(repoPath, "src/a.ts"));
  });
  const { metaId } = (await changesOf(address))[0]!;
  const files = ["src/a.ts", "src/data.ts"].map((path) => ({
    path,
    status: "added" as const,
    added: 1,
    removed: 0,
  }));
  const older = { source: "git" as const, added: 2, removed: 0, count: 2, files };
  chats.updateMessage(address, metaId, { changes: older });

  const shown = (await open(address)).messages.find((row) => row.kind === "meta")!;
  assert.deepEqual(shown.changes, { ...older, added: 1, count: 1, files: files.slice(0, 1) });
  assert.deepEqual((await changesOf(address))[0]!.files.map(brief), ["added src/a.ts +1 -0"]);
});

test("the summary of a folder lists what can be opened in all its repositories, and a missing folder is an error", async (t) => {
  const { repoPath, folder, zp } = outputsFor(t);
  commit(repository(repoPath), { "gone.txt": "a\n" });
  rmSync(join(repoPath, "gone.txt"));
  repository(join(repoPath, "api"));
  put(repoPath, { "new/a.txt": "a\n", "api/notes.txt": "b\n" });
  const { title, files } = given(await zp.fileSummary({ cwd: repoPath }));
  assert.deepEqual(
    [title, ...files.map(({ path }) => path)],
    ["2 files changed (1 new, 1 updated)", "api/notes.txt", "new/a.txt"],
  );

  const bare = made(folder, "bare");
  git(folder, "clone", "--bare", repoPath, join(bare, ".git"));
  git(bare, "worktree", "add", "main");
  put(bare, { "main/b.txt": "b\n" });
  const beside = given(await zp.fileSummary({ cwd: bare }));
  assert.deepEqual(
    beside.files.map(({ path }) => path),
    ["main/b.txt"],
  );

  assert.deepEqual(await zp.fileSummary({ cwd: join(repoPath, "missing") }), {
    ok: false,
    error: "That file or folder is gone.",
  });
});

test("a chat that came with a copied or renamed project is compared where it works now", async (t) => {
  const { repoPath, folder, newChat, send, changesOf, open, chats } = outputsFor(t);
  commit(repository(repoPath), { "a.txt": "a\n" });
  const chat = await newChat();
  chats.updateChat(chat, { cwd: join(folder, "old-name") });
  await send(chat, (agent) => {
    put(repoPath, { "a.txt": "b\n" });
    reportEdit(agent, "a.txt");
  });
  const [turn] = await changesOf(chat);
  assert.deepEqual([turn?.source, turn?.files.map(brief)], ["git", ["modified a.txt +1 -1"]]);
  assert.equal((await open(chat)).cwd, repoPath);
});
