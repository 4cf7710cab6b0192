import assert from "node:assert/strict";
import {
  existsSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from "node:fs";
import { join } from "node:path";
import { test } from "node:test";
import { git, made, repository } from "../../../test/git.ts";
import { until } from "../../../test/until.ts";
import type { FolderDeletion } from "../projects/index.ts";
import { given, untilStopped } from "../turns/agents.fixture.ts";
import { changesFor, LINUX, ODD_NAME } from "./changes.fixture.ts";

test(
  "a project goes to the Trash whole, with a note of where it was, and never comes back",
  LINUX,
  async (t) => {
    const app = changesFor(t);
    const path = join(app.folder, ODD_NAME);
    const told: FolderDeletion[] = [];
    app.user.deleted = (deletion) => told.push(deletion);

    for (const [commit, name] of [
      [false, ODD_NAME],
      [true, `${ODD_NAME}.2`],
    ] as const) {
      repository(path, { commit });
      if (commit) git(path, "checkout", "--detach");
      symlinkSync(app.repoPath, join(path, "leads-out"));
      const chat = await app.newChat({ repoPath: path });
      await app.zp.chatRename({ ...chat, agentName: "Not saved yet" });

      assert.deepEqual(await app.remove({ id: "p", path }), {
        ok: true,
        chatIds: [chat.chatId],
        folderTrashed: true,
      });

      await app.chats.saveAll();
      assert.deepEqual([existsSync(path), existsSync(app.repoPath)], [false, true]);
      assert.match(
        readFileSync(join(app.trash, "files", name, ".tamsel/chats", `${chat.chatId}.json`), "utf8"),
        /Not saved yet/,
      );
      const note = readFileSync(join(app.trash, "info", `${name}.trashinfo`), "utf8");
      assert.equal(decodeURIComponent(/^Path=(.*)$/m.exec(note)?.[1] ?? ""), path);
    }
    assert.partialDeepStrictEqual(told[0], { repoPaths: [path], projectIds: ["p"], worktreeId: "" });
  },
);

test(
  "a deleted project or row takes its variables along, and the chats that had vanished before",
  LINUX,
  async (t) => {
    const app = changesFor(t);
    const path = repository(app.repoPath);
    const row = await app.worktreeOf(path, "fix");
    const secrets = () => app.clis.variables.everySecretValue().sort();
    const keep = (scope: { worktreeId: string } | { chatId: string }, value: string) =>
      app.zp.envSet({ repoPath: path, ...scope, name: "KEY", value, secret: true });
    for (const worktreeId of ["", "fix"]) {
      const chat = await app.newChat({ worktreeId });
      await app.zp.chatSend({ ...chat, text: "Remember my key" });
      await keep({ worktreeId }, `of row ${worktreeId}`);
      await keep({ chatId: chat.chatId }, `of chat in ${worktreeId}`);
    }
    const deleted = await app.newChat();
    await keep({ chatId: deleted.chatId }, "of a chat");
    given(await app.zp.chatDelete(deleted));
    assert.deepEqual(secrets(), ["of chat in ", "of chat in fix", "of row ", "of row fix"]);
    await app.chats.saveAll();
    rmSync(join(path, ".tamsel"), { recursive: true });
    const lost = async () => given(await app.zp.chatTrouble({ repoPath: path })).lost.length;
    assert.equal(await lost(), 2);

    const project = { id: "p", path, workspaces: [row] };
    given(await app.remove(project, { worktreeId: "fix" }));
    assert.deepEqual([await lost(), secrets()], [1, ["of chat in ", "of row "]]);
    given(await app.remove(project, { deleteFolder: false }));
    assert.deepEqual([await lost(), secrets()], [0, []]);
  },
);

test("the last words of a project whose folder was away come home after its row was deleted", async (t) => {
  const app = changesFor(t);
  const [path, moved] = [made(app.folder, "shop"), join(app.folder, "moved")];
  const chat = await app.newChat({ repoPath: path });
  const isAway = Promise.withResolvers<void>();
  app.engine.next.push(async (turn) => {
    turn.tell({ kind: "text", text: "First half" });
    await isAway.promise;
    turn.tell({ kind: "text", text: "Second half" });
  });
  const sent = app.zp.chatSend({ ...chat, text: "Go" });
  await until(() => app.engine.next.length === 0);
  await app.chats.saveAll();
  renameSync(path, moved);
  isAway.resolve();
  await sent;
  await until(() => !app.turns.isWorking(chat.chatId));

  given(await app.remove({ id: "p", path }, { deleteFolder: false }));
  await app.list(moved);
  const { messages } = await app.open({ ...chat, repoPath: moved });
  assert.match(messages.map(({ text }) => text).join(), /First half.*Second half/s);
});

test("what runs in another project's folder goes on when the project around it is taken off the list", async (t) => {
  const app = changesFor(t);
  const shop = app.repoPath;
  const [api, row, blog] = ["api", ".worktrees/fix", "blog"].map((name) => made(shop, name)) as string[];
  const fix = { id: "fix", name: "fix", path: row!, branchSlug: "fix", repos: [] };
  let covers: FolderDeletion["covers"] | undefined;
  app.user.deleted = (deletion) => {
    ({ covers } = deletion);
  };
  const folders = [shop, join(shop, "src"), row!, join(api!, "src"), blog!, `${shop}-2`];
  const stopped = () => folders.filter((folder) => covers?.(folder));
  const project = { id: "p", path: shop, workspaces: [fix] };

  given(
    await app.remove(project, { deleteFolder: false, worktreeId: "fix", keptPaths: [shop, api!, blog!] }),
  );
  assert.deepEqual(stopped(), [row]);
  given(await app.remove(project, { deleteFolder: false, keptPaths: [api!, blog!] }));
  assert.deepEqual(stopped(), [shop, join(shop, "src"), row]);
});

test(
  "a row takes only its own chats and folder, and a folder that is gone is no obstacle",
  LINUX,
  async (t) => {
    const app = changesFor(t);
    const path = repository(app.repoPath);
    const workspaces = [await app.worktreeOf(path, "fix"), await app.worktreeOf(path, "gone")];
    const [own, fix, gone] = await Promise.all(
      ["", "fix", "gone"].map((worktreeId) => app.newChat({ worktreeId })),
    );
    rmSync(workspaces[1]!.path, { recursive: true });
    const project = { id: "p", path, workspaces };

    assert.deepEqual(await app.remove(project, { worktreeId: "fix" }), {
      ok: true,
      chatIds: [fix?.chatId],
      folderTrashed: true,
    });
    assert.deepEqual(await app.remove(project, { worktreeId: "gone" }), {
      ok: true,
      chatIds: [gone?.chatId],
      folderTrashed: false,
    });

    assert.deepEqual(readdirSync(join(path, ".tamsel/chats")), [`${own?.chatId}.json`, "index.json"]);
    assert.deepEqual([readdirSync(join(app.trash, "files")), git(path, "status", "--short")], [["fix"], ""]);
    given(await app.remove(project, { deleteFolder: false }));
    assert.deepEqual([await app.list(), existsSync(join(path, "notes.txt"))], [[], true]);
    rmSync(path, { recursive: true });
    assert.deepEqual(
      [await app.remove(project), existsSync(path)],
      [{ ok: true, chatIds: [], folderTrashed: false }, false],
    );
  },
);

test(
  "the branch of a worktree in the Trash is free, and the worktree still works when it is put back",
  LINUX,
  async (t) => {
    const app = changesFor(t);
    const path = repository(app.repoPath);
    const row = await app.worktreeOf(path, "fix");
    writeFileSync(join(row.path, "notes.txt"), "second\n");
    git(row.path, "commit", "-am", "Second");
    writeFileSync(join(row.path, "notes.txt"), "third\n");

    given(await app.remove({ id: "p", path, workspaces: [row] }, { worktreeId: "fix" }));
    git(path, "merge", "fix");
    git(path, "branch", "-d", "fix");

    renameSync(join(app.trash, "files", "fix"), row.path);
    assert.deepEqual(
      [git(row.path, "status", "--short"), git(row.path, "diff", "main").includes("-second\n+third")],
      [" M notes.txt\n", true],
    );
  },
);

test("a folder that is shared, protected or a link stays, and so do its chats", LINUX, async (t) => {
  const app = changesFor(t);
  const path = app.repoPath;
  await app.newChat();
  const link = join(app.folder, "link");
  symlinkSync(path, link);
  symlinkSync(made(app.folder, "elsewhere"), join(path, "out"));
  // A link to itself, which leads nowhere.
  const loop = join(app.folder, "loop");
  symlinkSync(loop, loop);
  const workspaces = [{ id: "same", name: "Same", path, branchSlug: "", repos: [] }];

  for (const [folder, more, expected] of [
    [app.folder, {}, /shared/],
    ["/", {}, /shared/],
    [made(app.folder, "installed"), {}, /shared/],
    [made(app.folder, "Documents"), {}, /shared/],
    [path, { keptPaths: [join(link, "missing")] }, /shared/],
    [path, { keptPaths: [join(path, "out")] }, /shared/],
    [path, { keptPaths: [join(loop, "other")] }, /Could not delete this row/],
    [path, { worktreeId: "same" }, /shared/],
    [link, {}, /is a link/],
    [`${link}/`, {}, /is a link/],
    [path, { worktreeId: "other" }, /no longer in this project/],
    ["project", {}, /Choose a saved project/],
    ["", {}, /no folder to delete/],
  ] as const) {
    const answer = await app.remove({ id: "p", path: folder, workspaces }, structuredClone(more) as object);
    assert.match(answer.ok ? "" : answer.error, expected, `${folder} ${JSON.stringify(more)}`);
  }
  assert.deepEqual([(await app.list()).length, existsSync(app.trash)], [1, false]);
});

test("a working agent, a terminal or a Trash that refuses leaves everything as it was", LINUX, async (t) => {
  const app = changesFor(t);
  const project = { id: "p", path: app.repoPath };
  const chat = await app.newChat();
  const errorOf = async (deleteFolder: boolean) => {
    const answer = await app.remove(project, { deleteFolder });
    return answer.ok ? "" : answer.error;
  };

  app.engine.next.push(untilStopped);
  const turn = app.zp.chatSend({ ...chat, text: "Work" });
  await until(() => app.engine.next.length === 0);
  assert.match(await errorOf(false), /^Stop the agents and jobs/);
  await Promise.all([app.zp.chatStop(chat), turn]);
  await until(() => !app.turns.isWorking(chat.chatId));
  writeFileSync(join(made(app.folder, ".local", "share"), "Trash"), "");
  assert.match(await errorOf(true), /^Could not delete this row: /);
  app.user.worksIn = () => "terminal";
  assert.match(await errorOf(true), /^Close the terminals/);

  assert.equal((await app.zp.chatSend({ ...chat, text: "Still here" })).ok, true);
  await until(() => !app.turns.isWorking(chat.chatId));
  assert.equal(await errorOf(false), "");
});

test(
  "work in a folder is seen under the path that it was given, which may lead through a link",
  LINUX,
  async (t) => {
    const app = changesFor(t);
    symlinkSync(made(app.folder, "disk"), join(app.folder, "code"));
    const path = made(app.folder, "code", "shop");
    const workspaces = [{ id: "api", name: "api", path: made(path, "api"), branchSlug: "", repos: [] }];
    const trashRow = () => app.remove({ id: "p", path, workspaces }, { worktreeId: "api" });

    app.user.worksIn = (folder) => (folder === join(path, "api") ? "terminal" : undefined);
    assert.partialDeepStrictEqual(await trashRow(), {
      error: "Close the terminals using this folder before deleting it.",
    });

    app.user.worksIn = undefined;
    const chat = await app.newChat({ repoPath: path, cwd: join(path, "api") });
    app.engine.next.push(untilStopped);
    const turn = app.zp.chatSend({ ...chat, text: "Work" });
    await until(() => app.engine.next.length === 0);
    const answer = await trashRow();
    await Promise.all([app.zp.chatStop(chat), turn]);
    assert.deepEqual([answer.ok, existsSync(join(path, "api"))], [false, true]);
  },
);
