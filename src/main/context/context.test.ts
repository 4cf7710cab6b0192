import assert from "node:assert/strict";
import { appendFileSync, existsSync, mkdirSync, readFileSync, renameSync } from "node:fs";
import { dirname, join } from "node:path";
import { type TestContext, test } from "node:test";
import { until } from "../../../test/until.ts";
import { REDACTED_MARK } from "../../common/rules/chats/redacted-mark.ts";
import type { AgentEvent } from "../engine/index.ts";
import { agentsFor, CODEX, given, OPUS, type Script, untilStopped } from "../turns/agents.fixture.ts";
import { parseClaudeContextMarkdown } from "./claude-figures.ts";
import { createContext } from "./index.ts";

async function open(t: TestContext, fields = {}) {
  const app = agentsFor(t);
  const context = createContext(app.host, app);
  context.operations?.(app.registry);
  app.turns.setParticipants([
    ...Object.values(app.turns.participants),
    ...Object.values(context.participants),
  ]);
  const chat = await app.newChat(fields);
  const { usual } = app.engine;
  const writer = { play: ((agent) => agent.tell({ kind: "text", text: "## Goal\nShip it." })) as Script };
  app.engine.usual = (agent) => (agent.options.lean ? writer.play(agent) : usual(agent));
  return {
    ...app,
    context,
    chat,
    writer,
    saved: () => app.chats.readChat(chat)!,
    writers: () => app.engine.agents.filter(({ options }) => options.lean),
    lastTurn: () => app.engine.agents.findLast(({ options }) => !options.lean)!,
    async say(...texts: string[]) {
      for (const text of texts) {
        given(await app.zp.chatSend({ ...chat, text }));
        await until(() => !app.turns.isWorking(chat.chatId));
      }
    },
    compact: async () => given(await app.zp.chatCompactNow(chat)).status,
    fill: (tokens: number) => app.chats.setContext(chat, { tokens, window: 200_000, measured: true }),
    addRows(count: number) {
      for (let at = 0; at < count; at++)
        app.chats.appendMessage(chat, {
          role: "assistant",
          kind: "text",
          text: `<${at}>`.padEnd(1900, "x"),
        });
    },
  };
}

/** A writer that answers when the test lets it. */
function slowWriter() {
  const go = Promise.withResolvers<void>();
  const play: Script = (agent) => go.promise.then(() => agent.tell({ kind: "text", text: "## Goal\nLate." }));
  return { play, finish: go.resolve };
}

test("a full chat moves to a fresh thread with its note and its last exchanges, and keeps every message", async (t) => {
  const app = await open(t);
  await app.say("Use tabs");
  app.fill(119_999);
  await app.say("Second");
  assert.equal(app.writers().length, 0);
  app.fill(120_000);
  await app.say("Third");
  await until(() => app.saved().contextSeedPending);
  assert.match(app.writers()[0]!.prompt, /Use tabs/);
  assert.doesNotMatch(app.writers()[0]!.prompt, /Second/);
  assert.ok(app.engine.released.includes("thread-1"));
  const summary = given(await app.zp.chatContextSummary(app.chat));
  assert.deepEqual([summary.fresh, summary.used, summary.compactAt], [true, 0, 120_000]);

  await app.say("Fourth");
  assert.equal(app.lastTurn().options.sessionId, "");
  assert.match(app.lastTurn().prompt, /Ship it\..*Second.*Third.*Now:\nFourth$/s);
  assert.doesNotMatch(app.lastTurn().prompt, /Use tabs/);
  assert.equal(app.saved().messages.length, 12);
  const page = readFileSync(given(await app.zp.chatContextFile(app.chat)).path, "utf8");
  assert.match(page, /covers your first 1 of 4 messages.*your last 3 messages.*Ship it/s);
});

test("in a small window, a full thread is left to its CLI", async (t) => {
  const app = await open(t);
  await app.say("First", "Second");
  app.chats.setContext(app.chat, { tokens: 12_000, window: 16_384, measured: true });
  await app.say("Third");
  const summary = given(await app.zp.chatContextSummary(app.chat));
  assert.deepEqual([app.writers().length, summary.compactAt], [0, 0]);
});

test("a thread that was summed up is measured anew, by its next request", async (t) => {
  const app = await open(t);
  const read = (tokens: number): AgentEvent => ({ kind: "context", tokens });
  for (const [text, used, ...events] of [
    ["Read the cart", 90_000, read(90_000)],
    ["/compact", 0, { kind: "summed-up" }],
    ["Add the tax", 30_000, read(30_000)],
    // The thread's window was full.
    ["Add the rest", 40_000, read(110_000), { kind: "summed-up" }, read(40_000)],
  ] as [string, number, ...AgentEvent[]][]) {
    app.engine.next.push((agent) => agent.tell(...events, { kind: "text", text: "Done." }));
    await app.say(text);
    const summary = given(await app.zp.chatContextSummary(app.chat));
    const split = summary.rows.reduce((sum, { tokens }) => sum + tokens, 0);
    assert.deepEqual([text, summary.used, split], [text, used, used]);
  }
});

test("after /compact, /context calls no part of the window free until that is measured", async (t) => {
  const app = await open(t);
  app.fill(90_000);
  app.engine.next.push((agent) => agent.tell({ kind: "summed-up" }, { kind: "text", text: "Done." }));
  await app.say("/compact");
  t.mock.method(app.turns, "readClaudeContext", async () => ({ ok: false, error: "" }));
  await app.say("/context");
  const { text } = app.saved().messages.at(-1)!;
  assert.match(text, /Nothing measured yet/);
  assert.doesNotMatch(text, /Free space/);
});

test("a chat whose tab was closed is not made ready for a next message", async (t) => {
  const app = await open(t);
  await app.say("First", "Second");
  app.fill(120_000);
  app.engine.next.push(async () => {
    given(await app.zp.chatStop({ ...app.chat, closeTab: true }));
    return undefined;
  });
  await app.say("Third");
  assert.deepEqual([app.writers().length, app.saved().messages.at(-1)!.kind], [0, "meta"]);
});

test("the user's edit wins over a writer at work, and the thread hears it once", async (t) => {
  const app = await open(t);
  await app.say("One", "Two");
  const slow = slowWriter();
  app.writer.play = slow.play;
  const compacting = app.compact();
  await until(() => app.writers().length === 1);
  assert.equal(await app.compact(), "busy");
  assert.deepEqual(await app.zp.chatPrewarm(app.chat), { ok: false, skipped: "note-writing" });
  assert.equal(
    (await app.zp.chatContextNoteSave({ ...app.chat, text: "x".repeat(12_001), basedOnThrough: 0 })).ok,
    false,
  );
  given(await app.zp.chatContextNoteSave({ ...app.chat, text: "Mine\r\n", basedOnThrough: 9 }));
  slow.finish();
  assert.equal(await compacting, "stopped");
  assert.deepEqual([app.saved().contextNote, app.saved().contextNoteThrough], ["Mine", 0]);
  // A turn that the CLI begins by itself is told nothing.
  app.engine.adoptable.add(app.chat.chatId);
  const report = { text: "A helper has finished.", origin: "agents", adopt: true } as const;
  given(await app.turns.send({ ...app.chat, ...report }, "background_continuation"));
  await app.say("Three");
  assert.match(app.lastTurn().prompt, /^The user edited.*Mine.*Three$/s);
  await app.say("Four");
  assert.equal(app.lastTurn().prompt, "Four");
});

test("a note that lands during an answer waits for its end, and one after a switch leaves the new thread alone", async (t) => {
  const app = await open(t);
  await app.say("One", "Two");
  app.engine.next.push(untilStopped);
  const turn = app.zp.chatSend({ ...app.chat, text: "Three" });
  await until(() => app.lastTurn().prompt === "Three");
  assert.equal(await app.compact(), "waiting");
  assert.equal(app.saved().sessionId, "thread-1");
  await app.turns.stop(app.chat);
  await turn;
  await until(() => app.saved().sessionId === "");

  await app.say("Four", "Five");
  const slow = slowWriter();
  app.writer.play = slow.play;
  const compacting = app.compact();
  await until(() => app.writers().length === 2);
  given(await app.zp.chatSend({ ...app.chat, text: "Six", settings: { coderChoiceId: CODEX } }));
  slow.finish();
  assert.equal(await compacting, "moved");
  assert.notEqual(app.saved().sessionId, "");
});

test("complaints are no notes: every writer is tried, the one that answered first, the thread stays, and the next turn doesn't ask again", async (t) => {
  const app = await open(t);
  app.writer.play = (agent) => agent.tell({ kind: "text", text: "Not logged in · Please run /login" });
  await app.say("One", "Two");
  app.fill(150_000);
  // The user has chosen this agent for the next message, and has not sent it yet.
  app.chats.updateChat(app.chat, { coderChoiceId: CODEX });
  assert.equal(await app.compact(), "failed");
  app.chats.updateChat(app.chat, { coderChoiceId: OPUS });
  await app.say("Three");
  assert.deepEqual(
    app.writers().map(({ options }) => options.choiceId?.split(":")[0]),
    ["claude", "codex", "agy", "kimi"],
  );
  assert.deepEqual([app.saved().sessionId, app.saved().contextNote], ["thread-1", ""]);
});

test("a long chat is read whole, in several runs, before another agent takes it over", async (t) => {
  const app = await open(t);
  await app.say("One");
  app.addRows(100);
  given(await app.zp.chatSend({ ...app.chat, text: "Go on", settings: { coderChoiceId: CODEX } }));
  const [first = "", second = ""] = app.writers().map(({ prompt }) => prompt);
  assert.equal((first + second).match(/<\d+>/g)?.length, 100);
  assert.match(second, /<notes>\n## Goal/);
  assert.match(app.lastTurn().prompt, /^This conversation has been going.*Ship it\.\n\n---\n\nNow:\nGo on$/s);
  assert.ok(
    app.events.some((event) => event.kind === "working" && /handover note for Codex/.test(event.text)),
  );
});

test("Stop ends the note inside a send, and a cut ends one in the background", async (t) => {
  const app = await open(t);
  app.writer.play = untilStopped;
  await app.say("One", "Two");
  const compacting = app.compact();
  await until(() => app.writers().length === 1);
  given(await app.zp.chatRewind({ ...app.chat, messageId: app.saved().messages[3]!.id }));
  assert.equal(await compacting, "stopped");

  app.addRows(10);
  const turn = app.zp.chatSend({ ...app.chat, text: "Three" });
  await until(() => app.writers().length === 2);
  await app.turns.stop(app.chat);
  assert.equal((await turn).stopped, true);
  assert.deepEqual(
    [app.writers().length, app.lastTurn().prompt, app.saved().handoverPending],
    [2, "Two", true],
  );
});

test("no note is written on for a project that has moved, and a deleted chat leaves no summary behind", async (t) => {
  const app = await open(t);
  await app.say("One", "Two");
  app.writer.play = untilStopped;
  const compacting = app.compact();
  await until(() => app.writers().length === 1);
  app.context.folderUser.moved?.({ source: app.chat.repoPath, destination: "/elsewhere" });
  assert.equal(await compacting, "stopped");

  const { path } = given(await app.zp.chatContextFile(app.chat));
  renameSync(app.chat.repoPath, `${app.chat.repoPath}-moved`);
  assert.equal((await app.zp.chatContextFile(app.chat)).ok, false);
  assert.equal(existsSync(app.chat.repoPath), false);
  renameSync(`${app.chat.repoPath}-moved`, app.chat.repoPath);
  given(await app.zp.chatDelete(app.chat));
  assert.equal(existsSync(path), false);
});

test("no secret reaches a writer, a note, its page or the report", async (t) => {
  const app = await open(t);
  const { chat, zp } = app;
  const secret = "sk-0123456789abcdef";
  // The chat's rows hold this value as it is, because it became a secret only afterwards.
  await app.say(`Sign in with ${secret}`, "Two", "Three");
  given(
    await zp.envSet({ worktreeId: "", repoPath: chat.repoPath, name: "KEY", value: secret, secret: true }),
  );
  const isMasked = (text: string) => assert.ok(text.includes(REDACTED_MARK) && !text.includes(secret), text);

  t.mock.method(app.turns, "readClaudeContext", async () => ({ ok: false, error: `Bad key ${secret}` }));
  await app.say("/context");
  isMasked(JSON.stringify(app.saved().messages.at(-1)));

  app.writer.play = (agent) => agent.tell({ kind: "text", text: `## Key facts\n${secret}` });
  assert.equal(await app.compact(), "swapped");
  isMasked(app.writers()[0]!.prompt);
  isMasked(app.saved().contextNote);

  const { path } = given(
    await zp.chatContextNoteSave({ ...chat, text: `Mine: ${secret}`, basedOnThrough: 0 }),
  );
  isMasked(app.saved().contextNote);
  isMasked(readFileSync(path, "utf8"));
});

for (const { sizes, tools, used, expected } of [
  {
    sizes: [
      [600, 800],
      [830, 950],
    ],
    tools: 0,
    used: 950,
    expected: "~500 130 ~240 80",
  },
  {
    sizes: [
      [0, 900],
      [0, 960],
    ],
    tools: 2,
    used: 960,
    expected: "~300 ~110 ~240 ~310",
  },
  {
    sizes: [
      [600, 8000],
      [500, 700],
    ],
    tools: 0,
    used: 700,
    expected: "~490 10 ~40 160",
  },
  {
    sizes: [
      [0, 0],
      [0, 0],
    ],
    tools: 0,
    used: 0,
    expected: "~110 ~240 ~0",
  },
])
  test(`/context runs no agent, and splits ${used} tokens as ${expected}`, async (t) => {
    const app = await open(t, { coderChoiceId: CODEX });
    const { chats } = app;
    for (const [at, [contextFirst, contextTokens]] of sizes.entries()) {
      chats.appendMessage(app.chat, { role: "user", kind: "text", text: "u".repeat(at ? 40 : 400) });
      for (let left = at ? 0 : tools; left > 0; left--)
        chats.appendMessage(app.chat, { role: "assistant", kind: "tool", name: "Bash", text: "ls" });
      chats.appendMessage(app.chat, { role: "assistant", kind: "text", text: "a".repeat(at ? 160 : 800) });
      chats.appendMessage(app.chat, {
        role: "assistant",
        kind: "meta",
        text: "",
        contextFirst,
        contextTokens,
      });
    }
    app.fill(used);
    assert.deepEqual(await app.zp.chatSend({ ...app.chat, text: " /CONTEXT" }), {
      ok: true,
      command: "context",
    });
    const card = app.saved().messages.at(-1);
    assert.ok(card?.kind === "context");
    assert.equal(
      card.report.rows.map(({ tokens, exact }) => `${exact ? "" : "~"}${tokens}`).join(" "),
      expected,
    );
    assert.equal(app.engine.agents.length, 0);
  });

test("Codex, which tells its size only in its log, is shown no tool results where no tool ran", async (t) => {
  const app = await open(t, { coderChoiceId: CODEX });
  const log = join(app.folder, ".codex", "sessions", "rollout-thread-1.jsonl");
  mkdirSync(dirname(log), { recursive: true });
  for (const input_tokens of [14_000, 14_500, 15_200]) {
    const payload = { thread_id: "thread-1", usage: { input_tokens, output_tokens: 0 } };
    appendFileSync(log, `${JSON.stringify({ type: "token_usage_record", payload })}\n`);
    await app.say("Go on");
  }
  await app.say("/context");
  const card = app.saved().messages.at(-1);
  assert.ok(card?.kind === "context");
  const { baseline, tools } = Object.fromEntries(card.report.rows.map(({ key, tokens }) => [key, tokens]));
  assert.ok(baseline! > 13_900 && tools! < 1300, `${baseline} ${tools}`);
});

test("a Claude that is signed out is named in the app's words, beside the app's own figures", async (t) => {
  const app = await open(t);
  await app.say("One");
  const error = "Not logged in · Please run /login";
  t.mock.method(app.turns, "readClaudeContext", async () => ({ ok: false, error }));
  await app.say("/context");
  const card = app.saved().messages.at(-1);
  assert.ok(card?.kind === "context");
  assert.equal(card.report.nativeError, "Claude Code is signed out. Sign in under Settings, Agents.");
});

test("of Claude's screen only the table of categories is read", () => {
  const screen = `## Context Usage\n**Model:** opus\n**Tokens:** 29.5k / 1m (3%)
### Estimated usage by category
| Category | Tokens | Percentage |\n|---|---|---|\n| System prompt | 1,234 | 50% |\n| Skills | < 20 | - |\n| Odd | 5kb | 0% |
### MCP Tools\n| Tool | 9 | 1% |`;
  assert.deepEqual(parseClaudeContextMarkdown(screen), {
    model: "opus",
    used: 29_500,
    window: 1e6,
    rows: [
      { label: "System prompt", tokens: 1234, share: 0.5 },
      { label: "Skills", tokens: 20, share: 0 },
      { label: "Odd", tokens: 0, share: 0 },
    ],
  });
  assert.equal(parseClaudeContextMarkdown("Unknown command"), null);
});
