import assert from "node:assert/strict";
import fs, {
  cpSync,
  existsSync,
  readdirSync,
  readFileSync,
  realpathSync,
  renameSync,
  rmdirSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from "node:fs";
import { syncBuiltinESMExports } from "node:module";
import { join } from "node:path";
import { test } from "node:test";
import { turnedClock } from "../../../test/clock.ts";
import { lacksBirthTimes } from "../../../test/folders.ts";
import { git, made, repository } from "../../../test/git.ts";
import { until } from "../../../test/until.ts";
import { writeChatFile } from "../chats/disk/chat-file-write.ts";
import type { ChatWriter } from "../chats/index.ts";
import { given, onDisk, openAgents, rowsOf, untilStopped } from "../turns/agents.fixture.ts";
import { changesBeside, changesFor, LINUX, ODD_NAME } from "./changes.fixture.ts";
import { failureText } from "./move-project.ts";

const topOf = (folder: string) => git(folder, "rev-parse", "--show-toplevel").slice(0, -1);

test("a project moves with its worktrees, chats and variables, whatever its name holds", LINUX, async (t) => {
  const app = changesFor(t);
  const path = repository(join(app.folder, ODD_NAME));
  const [row, gone] = [await app.worktreeOf(path, "fix"), await app.worktreeOf(path, "gone")];
  const [outside, unlisted] = [join(app.folder, "outside"), join(path, "unlisted")];
  for (const folder of [outside, unlisted]) git(path, "worktree", "add", "--detach", folder);
  git(path, "checkout", "--detach");
  rmSync(gone.path, { recursive: true });
  const young = repository(join(path, "young"), { commit: false });
  const chat = await app.newChat({
    repoPath: path,
    cwd: row.path,
    worktreeId: "fix",
    extraDirs: [young, outside],
  });
  const nested = await app.newChat({ repoPath: young, cwd: young });
  const attachments = [{ name: "notes.txt", path: join(path, "notes.txt") }];
  await app.zp.chatSend({ ...chat, text: `Look in ${path}.`, attachments });
  await app.zp.envSet({ repoPath: path, worktreeId: "", name: "PORT", value: "80" });
  await app.chats.saveAll();
  const { updatedAt } = onDisk(chat);

  const moved = given(
    await app.move({ id: "p", path, workspaces: [row, gone] }, app.repoPath, [{ id: "n", path: young }]),
  );

  const now = (old: string) => old.replace(path, () => join(app.repoPath, ODD_NAME));
  assert.deepEqual(
    [moved.path, moved.chatIds, existsSync(path)],
    [now(path), [chat.chatId, nested.chatId], false],
  );
  assert.deepEqual(moved.projects[0]?.workspaces?.[0], {
    ...row,
    path: now(row.path),
    repos: [{ name: ODD_NAME, path: now(row.path) }],
  });
  for (const folder of [row.path, unlisted, outside].map(now)) assert.equal(topOf(folder), folder);
  assert.ok(git(moved.path, "worktree", "list", "--porcelain", "-z").includes(`worktree ${now(row.path)}\0`));
  const saved = onDisk({ ...chat, repoPath: moved.path });
  assert.equal(saved.updatedAt, updatedAt);
  assert.partialDeepStrictEqual(saved.messages[0], {
    text: `Look in ${path}.`,
    attachments: [{ path: now(attachments[0]!.path) }],
  });
  assert.equal(onDisk({ ...nested, repoPath: now(young) }).cwd, now(young));

  await app.zp.chatSend({ ...chat, repoPath: moved.path, text: "Again" });
  const { cwd, extraDirs, env } = app.engine.agents.findLast(({ prompt }) =>
    prompt.endsWith("Again"),
  )!.options;
  assert.deepEqual([cwd, extraDirs, env?.PORT], [now(row.path), [now(young), outside], "80"]);
  assert.ok(app.engine.released.includes(saved.sessionId));
});

test("the worktrees and links of a folder of repositories hold after a move", LINUX, async (t) => {
  const app = changesFor(t);
  const path = made(app.folder, "services");
  for (const name of ["api", "web"]) repository(join(path, name));
  writeFileSync(join(path, "AGENTS.md"), "Be brief.");
  const row = await app.worktreeOf(path, "fix");

  const { projects } = given(await app.move({ id: "p", path, workspaces: [row] }, app.repoPath));

  const root = join(app.repoPath, "services", ".worktrees", "fix");
  assert.deepEqual(
    projects[0]?.workspaces?.[0]?.repos.map((repo) => topOf(repo.path)),
    [join(root, "api"), join(root, "web")],
  );
  assert.equal(readFileSync(join(root, "AGENTS.md"), "utf8"), "Be brief.");
});

test("moving the copy of a repository leaves the original its worktrees", LINUX, async (t) => {
  const app = changesFor(t);
  const original = repository(join(app.folder, "shop"));
  const theirs = await app.worktreeOf(original, "theirs");
  const path = join(app.folder, "copy");
  cpSync(original, path, { recursive: true });
  const own = await app.worktreeOf(path, "own");

  const moved = given(await app.move({ id: "p", path, workspaces: [own] }, app.repoPath));

  const ownerOf = (folder: string) => git(folder, "rev-parse", "--git-common-dir").trim();
  assert.deepEqual(
    [ownerOf(theirs.path), ownerOf(join(moved.path, ".worktrees", "own"))],
    [join(original, ".git"), join(moved.path, ".git")],
  );
});

test("a worktree that can't be linked again takes the move back, and the others hold", LINUX, async (t) => {
  const app = changesFor(t);
  const path = repository(join(app.folder, "shop"));
  const rows = [await app.worktreeOf(path, "one"), await app.worktreeOf(path, "two")];
  // Git finds this worktree's repository only at the old place.
  writeFileSync(join(path, ".git", "worktrees", "one", "commondir"), join(path, ".git"));

  const answer = await app.move({ id: "p", path, workspaces: rows }, app.repoPath);

  assert.match(answer.ok || "moved" in answer ? "" : answer.error, /^Could not move the project: /);
  assert.deepEqual(readdirSync(app.repoPath), []);
  for (const row of rows) assert.equal(topOf(row.path), row.path);
  assert.ok(!git(path, "worktree", "list", "--porcelain").includes("prunable"));
});

test("a move that makes no sense is refused, and nothing moves", LINUX, async (t) => {
  const app = changesFor(t);
  const path = made(app.folder, "shop");
  const link = join(app.folder, "link");
  symlinkSync(path, link);
  const taken = made(app.folder, "taken");
  symlinkSync("nowhere", join(taken, "shop"));

  for (const [source, target, nested, expected] of [
    [join(app.folder, "gone"), app.repoPath, [], /folders is gone/],
    [path, made(path, "inner"), [], /inside itself/],
    [path, link, [], /inside itself/],
    [path, taken, [], /taken\/shop already exists\.$/],
    [link, app.repoPath, [], /folder is a link/],
    [path, app.repoPath, [{ id: "n", path: taken }], /does not match/],
  ] as const) {
    const answer = await app.move({ id: "p", path: source }, target, [...nested]);
    assert.match(answer.ok ? "" : answer.error, expected);
  }
  assert.deepEqual([readdirSync(path), readdirSync(app.repoPath)], [["inner"], []]);
});

test("nothing moves under a turn, work after one, another project's agent or a server", async (t) => {
  const after = Promise.withResolvers<void>();
  const app = changesFor(t, {
    participants: [{ name: "slow", begin: () => ({ inBackground: () => after.promise }) }],
  });
  const path = made(app.folder, "shop");
  const own = await app.newChat({ repoPath: path });
  const other = await app.newChat({ repoPath: made(path, "unlisted") });
  const isBusy = async () => "busy" in (await app.move({ id: "p", path }, app.repoPath));

  await app.zp.chatSend({ ...own, text: "Hi" });
  assert.equal(await isBusy(), true);
  after.resolve();
  await until(() => !app.turns.isWorking(own.chatId));
  for (const chat of [own, other]) {
    app.engine.next.push(untilStopped);
    const turn = app.zp.chatSend({ ...chat, text: "Work" });
    await until(() => app.engine.next.length === 0);
    assert.equal(await isBusy(), true);
    await Promise.all([app.zp.chatStop(chat), turn]);
    await until(() => !app.turns.isWorking(chat.chatId));
  }
  app.user.worksIn = () => "server";
  assert.deepEqual([await isBusy(), existsSync(path)], [true, true]);
});

test("no turn starts while the folder moves", async (t) => {
  const app = changesFor(t);
  const path = made(app.folder, "shop");
  const chat = await app.newChat({ repoPath: path });
  const send = () => app.zp.chatSend({ ...chat, repoPath: join(app.repoPath, "shop"), text: "Hi" });
  let meanwhile: unknown;
  app.user.moved = async () => (meanwhile = await send());

  given(await app.move({ id: "p", path }, app.repoPath));

  assert.partialDeepStrictEqual(meanwhile, { ok: false, refused: true });
  assert.equal((await send()).ok, true);
});

test(
  "after a failure half way the folder is where the answer says, and all still works there",
  LINUX,
  async (t) => {
    let onWrite = (_file: string): boolean => true;
    const writer: ChatWriter = async (request) =>
      onWrite(request.file) ? writeChatFile(request) : { file: request.file, error: "Full", code: "ENOSPC" };
    const app = changesFor(t, { writer });
    const path = repository(join(app.folder, "shop"));
    const destination = join(app.repoPath, "shop");
    const row = await app.worktreeOf(path, "fix");
    const chat = await app.newChat({ repoPath: path, cwd: row.path, worktreeId: "fix" });
    await app.zp.envSet({ repoPath: path, worktreeId: "", name: "PORT", value: "80" });
    const move = () => app.move({ id: "p", path, workspaces: [row] }, app.repoPath);
    async function assertWorksAt(repoPath: string): Promise<void> {
      const worktree = join(repoPath, ".worktrees", "fix");
      await app.chats.saveAll();
      assert.deepEqual([topOf(worktree), onDisk({ ...chat, repoPath }).cwd], [worktree, worktree]);
      assert.equal(given(await app.zp.envList({ repoPath, worktreeId: "" })).vars.length, 1);
    }

    onWrite = (file) => !file.startsWith(destination);
    assert.deepEqual(await move(), {
      ok: false,
      error: "Could not move the project: Its chats could not be saved.",
    });
    onWrite = () => true;
    await assertWorksAt(path);
    assert.deepEqual(readdirSync(app.repoPath), []);

    // Something has taken the old place, so there is no way back.
    onWrite = (file) => !(file.startsWith(destination) && made(path));
    assert.partialDeepStrictEqual(await move(), { ok: false, moved: true, path: destination });
    onWrite = () => true;
    await assertWorksAt(destination);
  },
);

test("a refused rename is told in the words of its system", () => {
  for (const [code, os, expected] of [
    ["EXDEV", "linux", /different disks/],
    ["EBUSY", "win32", /^Windows did not allow/],
    ["EPERM", "darwin", /^macOS did not allow/],
    ["EACCES", "linux", /^This computer did not allow/],
    ["EBUSY", "linux", /^Could not move the project: No\.$/],
  ] as const)
    assert.match(failureText(Object.assign(new Error("No."), { code }), os), expected);
});

test("variables and schedules follow a folder that was renamed outside the app, also when the app is killed on the way", {
  skip: lacksBirthTimes(),
}, async (t) => {
  const app = changesFor(t);
  const { repoPath } = app;
  const moves: unknown[] = [];
  const hear = (move: unknown) => moves.push(move);
  app.user.moved = hear;
  given(await app.zp.envSet({ repoPath, worktreeId: "", name: "PORT", value: "80", secret: false }));
  await app.projectsListed([repoPath]);

  const renamed = join(app.folder, "renamed");
  cpSync(repoPath, join(app.folder, "copy"), { recursive: true });
  await app.projectsListed([repoPath, join(app.folder, "copy")]);
  assert.deepEqual(moves, []);
  renameSync(repoPath, renamed);
  const former = [renamed, join(app.folder, "copy")].map((folder) => app.zp.formerProjectFolder(folder));
  assert.deepEqual(await Promise.all(former), [
    { ok: true, path: repoPath },
    { ok: true, path: "" },
  ]);
  app.user.moved = () => new Promise(() => {});
  void app.projectsListed([repoPath, renamed]);

  const restarted = changesBeside({ ...app, ...openAgents(app.folder) });
  restarted.user.moved = hear;
  // The fixture has made the old folder anew.
  rmdirSync(repoPath);
  await restarted.projectsListed([repoPath, renamed]);
  const { vars } = given(await restarted.zp.envList({ repoPath: renamed, worktreeId: "" }));
  assert.deepEqual(
    vars.map(({ value }) => value),
    ["80"],
  );
  assert.deepEqual(moves, [{ source: repoPath, destination: renamed }]);
});

test("a renamed project is followed at once, also while the disk of another one gives no answer", async (t) => {
  const clock = turnedClock();
  const app = changesFor(t, { clock });
  const { repoPath } = app;
  const [away, renamed] = [made(app.folder, "away"), join(app.folder, "renamed")];
  const moves: unknown[] = [];
  app.user.moved = (move) => moves.push(move);
  const listed = app.projectsListed([away, repoPath]);
  await clock.turn(0);
  await listed;
  renameSync(repoPath, renamed);

  t.mock.method(fs.promises, "stat", () => new Promise(() => {}));
  const blocking = t.mock.method(fs, "statSync").mock;
  syncBuiltinESMExports();
  t.after(() => {
    t.mock.reset();
    syncBuiltinESMExports();
  });
  const listedAgain = app.projectsListed([away, renamed]);
  if (!lacksBirthTimes()) await until(() => moves.length > 0);
  await clock.turn(3000);
  await listedAgain;
  assert.ok(!blocking.calls.some(({ arguments: [path] }) => path === away));
});

test("a folder that was moved during an answer is no project again before that has ended", async (t) => {
  for (const move of [
    renameSync,
    (from: string, to: string) => {
      cpSync(from, to, { recursive: true });
      rmSync(from, { recursive: true });
    },
  ]) {
    const app = changesFor(t);
    const chat = await app.newChat();
    await app.projectsListed([app.repoPath]);
    app.engine.next.push(untilStopped);
    const sending = app.zp.chatSend({ ...chat, text: "Go" });
    await until(() => app.engine.agents[0]);
    const copy = join(app.folder, "copy");
    cpSync(app.repoPath, copy, { recursive: true });
    assert.equal((await app.zp.formerProjectFolder(copy)).ok, true, "the project is there itself");

    const moved = join(app.folder, "moved");
    move(app.repoPath, moved);
    assert.match(JSON.stringify(await app.zp.formerProjectFolder(moved)), /An agent still works/);
    given(await app.zp.chatStop(chat));
    await sending;
    await until(async () => (await app.zp.formerProjectFolder(moved)).ok);
    await app.projectsListed([moved]);
    await app.list(moved);
    const { messages } = await app.open({ ...chat, repoPath: moved });
    assert.deepEqual(rowsOf({ messages }), ["user: Go", "meta"]);
  }
});

test(
  "a project behind a linked folder moves into another one there, with its worktree and chat",
  LINUX,
  async (t) => {
    const app = changesFor(t);
    const code = join(app.folder, "code");
    symlinkSync(made(app.folder, "disk"), code);
    const [path, target] = [repository(join(code, "shop")), made(code, "work")];
    const row = await app.worktreeOf(path, "fix");
    const chat = await app.newChat({ repoPath: path, cwd: row.path, worktreeId: "fix" });
    await app.zp.chatSend({ ...chat, text: "Hi" });

    const moved = given(await app.move({ id: "p", path, workspaces: [row] }, target));

    const place = join(target, "shop");
    const worktree = join(place, ".worktrees", "fix");
    assert.deepEqual([moved.path, moved.projects[0]?.workspaces?.[0]?.path], [place, worktree]);
    assert.equal(topOf(worktree), realpathSync(worktree));
    assert.equal((await app.open({ ...chat, repoPath: place })).cwd, worktree);
    assert.equal(existsSync(path), false);
  },
);
