import assert from "node:assert/strict";
import { symlinkSync } from "node:fs";
import { join } from "node:path";
import { test } from "node:test";
import { git, made, repository } from "../../../test/git.ts";
import { given, onDisk, untilStopped } from "../turns/agents.fixture.ts";
import { changesFor, LINUX } from "./changes.fixture.ts";

test("a moved chat works in its new place, and is told so until a turn goes through", async (t) => {
  const app = changesFor(t);
  const repoPath = repository(app.repoPath);
  const row = await app.worktreeOf(repoPath, "fix");
  const chat = await app.newChat({ cwd: repoPath });
  const move = async (cwd: string) =>
    given(await app.zp.chatMove({ ...chat, worktreeId: "r", cwd, branchSlug: "" })).chat;
  async function send(text: string) {
    await app.zp.chatSend({ ...chat, text });
    return app.engine.agents.findLast(({ options }) => options.keptFor === chat.chatId)!;
  }
  await send("One");
  const { sessionId, updatedAt } = await app.open(chat);

  await move(made(repoPath, "docs"));
  assert.partialDeepStrictEqual(await move(row.path), { cwd: row.path, branchSlug: "fix", updatedAt });

  assert.ok(app.engine.released.includes(sessionId));
  app.engine.next.push(() => ({ ok: false, error: "No." }));
  const note = `[Tamsel: the user moved this chat. You now work in ${row.path}. Earlier turns ran in ${repoPath}; paths from there may not apply here.]\n\n`;
  assert.equal((await send("Two")).prompt, `${note}Two`);
  const { prompt, options } = await send("Three");
  assert.ok(prompt.startsWith(note) && prompt.endsWith("Now:\nThree"), prompt);
  assert.deepEqual([options.cwd, options.sessionId], [row.path, sessionId]);
  await move(repoPath);
  await move(row.path);
  assert.equal((await send("Four")).prompt, "Four");
});

test("a chat whose worktree was removed after the merge says how it goes on, and does", async (t) => {
  const app = changesFor(t);
  const repoPath = repository(app.repoPath);
  const { path } = await app.worktreeOf(repoPath, "fix");
  const chat = await app.newChat({ cwd: path, worktreeId: "fix" });
  given(await app.zp.chatSend({ ...chat, text: "Merge this and clean up" }));
  git(repoPath, "worktree", "remove", "--force", path);
  const refused = await app.zp.chatSend({ ...chat, text: "Thanks. And now?" });
  assert.match(refused.error ?? "", /is gone: .*choose Move to/);
  given(await app.zp.chatMove({ ...chat, worktreeId: "", cwd: repoPath, branchSlug: "" }));
  given(await app.zp.chatSend({ ...chat, text: "Thanks. And now?" }));
});

test("a chat works in a further folder of its project, also when no chat was started there", async (t) => {
  const app = changesFor(t);
  const chat = await app.newChat({ cwd: app.repoPath });
  const cwd = made(app.folder, "library");
  given(await app.zp.chatMove({ ...chat, worktreeId: "folder-1", cwd, branchSlug: "" }));
  await app.zp.chatSend({ ...chat, text: "Hi" });
  assert.equal(
    app.engine.agents.findLast(({ options }) => options.keptFor === chat.chatId)?.options.cwd,
    cwd,
  );
});

test("a thread that can't follow is dropped, and the conversation is handed over", async (t) => {
  const app = changesFor(t);
  const chat = await app.newChat({ cwd: app.repoPath, branchSlug: "kept" });
  await app.zp.chatSend({ ...chat, text: "One" });
  const threads = { "agy|default": "a", "codex|default": "c" };
  app.chats.updateChat(chat, { coderChoiceId: "agy:x", sessionId: "a", threads });

  given(await app.zp.chatMove({ ...chat, worktreeId: "r", cwd: made(app.repoPath, "docs"), branchSlug: "" }));

  const saved = onDisk(chat);
  assert.deepEqual(
    [saved.sessionId, saved.handoverPending, saved.threads, saved.branchSlug],
    ["", true, { "codex|default": "c" }, "kept"],
  );
});

test(
  "a chat is moved neither out of its project, nor under a turn that began meanwhile",
  LINUX,
  async (t) => {
    const app = changesFor(t);
    const chat = await app.newChat({ cwd: app.repoPath });
    const move = (cwd: string) => app.zp.chatMove({ ...chat, worktreeId: "r", cwd, branchSlug: "" });
    symlinkSync(app.folder, join(app.repoPath, "out"));

    assert.deepEqual(await move(join(app.repoPath, "out")), {
      ok: false,
      error: "Choose a folder inside project.",
    });
    assert.deepEqual(await move(join(app.repoPath, "gone")), { ok: false, error: "That folder is gone." });
    app.engine.next.push(untilStopped);
    app.projects.git.currentBranch = async () => {
      void app.zp.chatSend({ ...chat, text: "Work" });
      return "";
    };
    assert.partialDeepStrictEqual(await move(made(app.repoPath, "docs")), { ok: false, busy: true });
    assert.equal((await app.open(chat)).cwd, app.repoPath);
  },
);
