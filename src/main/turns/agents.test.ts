/** The whole domain with the real engine, and a stand-in for the CLI. */
import assert from "node:assert/strict";
import { existsSync } from "node:fs";
import { type TestContext, test } from "node:test";
import type { AgentScript } from "../../../stand-ins/agent-cli/script.ts";
import { openStage } from "../../../stand-ins/stage.ts";
import { until } from "../../../test/until.ts";
import { MASK } from "../clis/variables/index.ts";
import { helpersBeside } from "../helpers/helpers.fixture.ts";
import { agentsFor, given, OPUS, onDisk, openAgents, rowsOf } from "./agents.fixture.ts";

function onStage(t: TestContext, claude: AgentScript) {
  const stage = openStage();
  const env = { ...process.env, ...stage.env };
  const app = agentsFor(t, { env });
  t.after(() => stage.close());
  stage.play({ claude });
  return { app, stage, env };
}

test("a new chat is answered, named, and goes on in its thread after a restart", async (t) => {
  const { app, stage, env } = onStage(t, {
    replies: { Hello: [{ say: "Hello." }] },
    turns: [[{ run: "npm test" }, { say: "All green." }], [{ say: "Yes." }]],
  });
  const fields = { repoPath: app.repoPath, agentName: "Untitled", coderChoiceId: OPUS };
  const session = given(await app.zp.prepareAgent({ ...fields, useWorktree: false }));
  const chat = await app.newChat({ ...fields, cwd: session.cwd, env: session.env });
  await app.zp.chatSend({ ...(await app.newChat()), text: "Hello" });
  await app.zp.chatPrewarm(chat);
  await until(() => app.log.some((line) => line.startsWith("[agent-prewarm] started")));

  await app.zp.chatSend({ ...chat, text: "Run the tests" });
  await until(() => app.events.some(({ kind }) => kind === "renamed"));
  await app.close();

  assert.deepEqual(rowsOf(onDisk(chat)), [
    "user: Run the tests",
    "tool: npm test",
    "text: All green.",
    "meta",
  ]);
  assert.equal(
    stage.calls("claude").length,
    3,
    "the other chat's process, the one that was started ahead, and the one that named the chat",
  );
  const restarted = openAgents(app.folder, { env });
  await restarted.zp.chatSend({ ...chat, text: "Sure?" });
  await restarted.close();
  assert.deepEqual(rowsOf(onDisk(chat)).slice(4), ["user: Sure?", "text: Yes.", "meta"]);
  assert.ok(stage.calls("claude")[3]?.arguments.includes(onDisk(chat).sessionId));
  assert.deepEqual([...app.faults, ...restarted.faults], []);
});

test("a message that is sent while the chat's agent still gets ready is known to the agent that gets the next", async (t) => {
  const { app, stage, env } = onStage(t, {});
  const chat = await app.newChat();
  await app.zp.chatSend({ ...chat, text: "One" });
  await app.close();

  const restarted = openAgents(app.folder, { env });
  const update = Promise.withResolvers<void>();
  const asked = t.mock.method(restarted.shell, "updateOf", () => update.promise).mock;
  await restarted.zp.chatPrewarm(chat);
  await until(() => asked.callCount() === 1);
  const sending = restarted.zp.chatSend({ ...chat, text: "Two" });
  await until(() => asked.callCount() === 2);
  update.resolve();
  await sending;
  await restarted.zp.chatSend({ ...chat, text: "Three" });
  await restarted.close();
  assert.deepEqual(
    stage.calls("claude").map(({ input }) => input.filter((line) => line.includes('"user"')).length),
    [1, 2],
  );
});

test("a login that is removed while its agent works leaves no sign-in behind", async (t) => {
  const signsInAgain = 'mkdir -p "$CLAUDE_CONFIG_DIR" && touch "$CLAUDE_CONFIG_DIR/.credentials.json"';
  const { app, stage } = onStage(t, {
    turns: [[{ run: "npm test" }, { until: "removed" }, { shell: signsInAgain }]],
  });
  const { profile } = given(await app.zp.profileAdd({ cli: "claude", label: "Work" }));
  given(await app.zp.profileSetActive(profile));
  const chat = await app.newChat();
  const sending = app.zp.chatSend({ ...chat, text: "Hello" });
  // Before this row, the CLI may still be writing the session's first record into that folder.
  await until(async () => rowsOf(await app.open(chat)).includes("tool: npm test"));
  given(await app.zp.profileRemove(profile));
  stage.release("removed");
  given(await sending);
  assert.equal(existsSync(profile.dir), true);
  await app.close();
  assert.equal(existsSync(profile.dir), false);
});

test("a process that has the login from before a sign-out serves no further message", async (t) => {
  const { app, stage } = onStage(t, { turns: [[], [{ run: "npm test" }, { until: "signed out" }]] });
  const chat = await app.newChat();
  const signOut = async () => given(await app.zp.authLogout({ cli: "claude", profileId: "" }));
  given(await app.zp.chatSend({ ...chat, text: "One" }));
  await signOut();
  const sending = app.zp.chatSend({ ...chat, text: "Two" });
  await until(async () => rowsOf(await app.open(chat)).includes("tool: npm test"));
  await signOut();
  stage.release("signed out");
  given(await sending);
  given(await app.zp.chatSend({ ...chat, text: "Three" }));
  assert.equal(stage.calls("claude").length, 3);
});

test("an approval is answered once, a message joins, and Stop ends the turn", async (t) => {
  const { app } = onStage(t, { turns: [[{ run: "rm -r dist" }, { say: "Removed." }, { hang: true }]] });
  app.switches.agentApprovalPicker = true;
  const chat = await app.newChat({ approvalLevel: "ask" });
  const sending = app.zp.chatSend({ ...chat, text: "Clean up" });
  const card = await until(async () =>
    (await app.open(chat)).messages.find((row) => row.kind === "approval"),
  );
  const answer = () =>
    app.zp.chatApproval({ ...chat, requestId: card.approval.requestId, decision: "allow" });

  given(await app.zp.chatJoin({ ...chat, id: "q-1", text: "And the cache" }));
  given(await answer());
  assert.deepEqual(await answer(), { ok: false, error: "This request was already answered or has closed." });
  await until(async () => rowsOf(await app.open(chat)).includes("text: Removed."));
  await app.zp.chatStop(chat);

  assert.deepEqual(await sending, { ok: false, stopped: true, error: "" });
  assert.deepEqual(await answer(), { ok: false, error: "The agent stopped before this was answered." });
  assert.equal(onDisk(chat).messages.find((row) => row.kind === "approval")?.approval.state, "allow");
  const settled = app.events.filter((event) => event.kind === "join-returned" || "joinId" in event);
  assert.equal(settled.length, 1);
});

test("no part of a secret is saved, though a limit, a line break or JSON's escapes would cut it up", async (t) => {
  const token = 'sk-live-"4711"-abcdef';
  const key = "BEGIN PRIVATE KEY\nsk-live-MIIEvQIBADAN\nEND PRIVATE KEY";
  const across = (limit: number) => "x".repeat(limit - 9) + token;
  const { app } = onStage(t, {
    turns: [
      [
        { run: across(8000) },
        { tool: "WebFetch", input: { url: across(200) } },
        { tool: "Deploy", input: { id: token }, ask: true },
        { write: "a.env", content: `${across(299)}\n${key}\n` },
        { edit: "a.env", old: key, new: across(299) },
        { helper: across(1000 - "Please take care of this: ".length), steps: [{ run: across(8000) }] },
        { exit: 1, stderr: `Bad key: ${key}` },
      ],
    ],
  });
  helpersBeside(app);
  app.switches.agentApprovalPicker = true;
  const chat = await app.newChat({ approvalLevel: "auto" });
  given(await app.zp.envSet({ ...chat, name: "API_TOKEN", value: token }));
  given(await app.zp.envSet({ ...chat, name: "SIGNING_KEY", value: key }));
  const sending = app.zp.chatSend({ ...chat, text: "Deploy" });
  const card = await until(async () =>
    (await app.open(chat)).messages.find((row) => row.kind === "approval"),
  );
  given(await app.zp.chatApproval({ ...chat, requestId: card.approval.requestId, decision: "allow" }));
  assert.equal((await sending).ok, false);

  const { messages } = await app.open(chat);
  const leaks = messages.filter((row) => JSON.stringify(row).includes("sk-live"));
  assert.deepEqual(rowsOf({ ...onDisk(chat), messages: leaks }), []);
  assert.equal(messages.filter((row) => JSON.stringify(row).includes(MASK)).length, 8);
  assert.doesNotMatch(JSON.stringify(app.events), /sk-live/);
});

test("Stop ends a turn whose CLI is still starting", async (t) => {
  const { app } = onStage(t, { startDelayMs: 600_000 });
  const chat = await app.newChat();
  const sending = app.zp.chatSend({ ...chat, text: "Go" });
  await until(() => app.events.some(({ kind }) => kind === "activity"));
  await app.zp.chatStop(chat);
  assert.deepEqual(await sending, { ok: false, stopped: true, error: "" });
});
