import assert from "node:assert/strict";
import { mkdirSync, readFileSync, rmSync } from "node:fs";
import { join } from "node:path";
import { test } from "node:test";
import { setImmediate } from "node:timers/promises";
import { until } from "../../../test/until.ts";
import type { ChatAddress } from "../../common/contract/records/chat.ts";
import type { ChatMessage } from "../../common/contract/records/chat-message.ts";
import { watchedDisk } from "../chats/chats.fixture.ts";
import { chatPath, handoverTranscript } from "../chats/index.ts";
import { MASK } from "../clis/variables/index.ts";
import type { AgentEvent } from "../engine/index.ts";
import {
  agentsFor,
  CODEX,
  given,
  HAIKU,
  OPUS,
  type OpenAgents,
  onDisk,
  openAgents,
  rowsOf,
  untilStopped,
} from "./agents.fixture.ts";

const OPENCODE = "opencode:fake/m1";

const usage = (input: number, more = {}): AgentEvent => ({
  kind: "usage",
  input,
  output: 20,
  cacheRead: 0,
  cacheWrite: 0,
  costUsd: 0.5,
  ...more,
});

function saved<Kind extends ChatMessage["kind"]>(address: ChatAddress, kind: Kind) {
  return onDisk(address).messages.filter(
    (row): row is Extract<ChatMessage, { kind: Kind }> => row.kind === kind,
  );
}

test("a turn is heard live, its words and its end only once they are on disk", async (t) => {
  const heard: string[] = [];
  const app = agentsFor(t, {
    onEvent(event) {
      const isPromise =
        event.kind === "turn-end" || (event.kind === "message" && event.message?.kind === "text");
      if (!isPromise) return void heard.push(event.kind);
      // The writer thread may be ahead, so rows after the one that is told don't count.
      const ids = onDisk(chat).messages.map(({ id }) => id);
      const count = event.kind === "message" ? ids.indexOf(event.message!.id) + 1 : ids.length;
      heard.push(`${event.kind} with ${count} on disk`);
    },
  });
  const chat = await app.newChat({ effort: "high" });
  app.engine.next.push((agent) =>
    agent.tell(
      { kind: "session", sessionId: "thread-1" },
      { kind: "delta", channel: "text", text: "All " },
      { kind: "tool", name: "Bash", detail: "npm test" },
      { kind: "context", tokens: 900 },
      { kind: "text", text: "All green. Shall I push?" },
      usage(100),
      usage(50),
    ),
  );

  const outcome = await app.zp.chatSend({
    ...chat,
    text: "/tmp/a.png\nFix the build",
    display: "Fix the build",
  });

  assert.deepEqual(outcome, { ok: true, stopped: false, error: "" });
  assert.deepEqual(heard, [
    "message with 1 on disk",
    "titled",
    "activity",
    "delta",
    "message",
    "context",
    "message with 3 on disk",
    "message",
    "turn-end with 4 on disk",
    "activity",
  ]);
  assert.equal(app.engine.last.prompt, "/tmp/a.png\nFix the build");
  assert.deepEqual(rowsOf(onDisk(chat)), [
    "user: Fix the build",
    "tool: npm test",
    "text: All green. Shall I push?",
    "meta",
  ]);
  const [closing] = saved(chat, "meta");
  assert.deepEqual(closing?.model, {
    choiceId: OPUS,
    label: "Opus 5 (1M)",
    cli: "Claude Code",
    effort: "high",
  });
  assert.deepEqual([closing?.login, closing?.contextTokens], [{ cli: "claude", id: "default" }, 900]);
  const [row] = await app.list();
  assert.deepEqual(
    [row?.title, row?.category, row?.question, row?.totals],
    ["Fix the build", "fix", "All green. Shall I push?", { input: 150, output: 40, costUsd: 1, turns: 1 }],
  );
  assert.doesNotMatch(app.log.join("\n"), /Fix the build|All green/);
});

test("news waits behind words that are not on disk yet, also those of a joined message", async (t) => {
  const disk = watchedDisk();
  let slow = Promise.resolve();
  const app = agentsFor(t, { writer: (request) => slow.then(() => disk.writer(request)) });
  const chat = await app.newChat();
  app.engine.next.push(untilStopped);
  const sending = app.zp.chatSend({ ...chat, text: "Go" });
  const agent = await until(() => app.engine.agents[0]);
  await app.zp.chatJoin({ ...chat, id: "q", text: "Also" });
  const { promise, resolve } = Promise.withResolvers<void>();
  slow = promise;
  app.events.length = 0;

  agent.tell({ kind: "tool", name: "Read", detail: "a" }, { kind: "joined", id: "q" });
  agent.tell({ kind: "delta", channel: "text", text: "On" }, { kind: "text", text: "On it." });
  await app.zp.chatStop(chat);
  await setImmediate();
  const early = app.events.length;
  resolve();
  await sending;

  assert.equal(early, 1);
  assert.deepEqual(
    app.events.map((event) => (event.kind === "message" ? event.message?.text : event.kind)),
    ["a", "Also", "delta", "On it.", "", "turn-end", "activity"],
  );
});

test("a refused message leaves the chat as it was", async (t) => {
  const app = agentsFor(t);
  const away = join(app.folder, "away");
  mkdirSync(away);
  const [chat, homeless] = [await app.newChat(), await app.newChat({ cwd: away })];
  rmSync(away, { recursive: true });
  const before = readFileSync(chatPath(chat), "utf8");

  for (const [request, error] of [
    [{ text: " \n " }, "Nothing to send."],
    [{ chatId: "chat-none" }, "That chat is gone."],
    [{ chatId: `../${chat.chatId}` }, "That chat is gone."],
    [{ chatId: "index" }, "That chat is gone."],
    [{ origin: "agents", adopt: true }, "There is no background agent report to show."],
    [
      homeless,
      `The folder this chat works in is gone: ${away}. Right-click the chat's tab and choose Move to.`,
    ],
  ] as const)
    assert.deepEqual(await app.zp.chatSend({ ...chat, text: "Go", ...request }), {
      ok: false,
      refused: true,
      error,
    });
  await app.chats.saveAll();
  assert.equal(readFileSync(chatPath(chat), "utf8"), before);

  const [first, second] = await Promise.all(["One", "Two"].map((text) => app.zp.chatSend({ ...chat, text })));
  assert.deepEqual([first?.ok, second?.refused, second?.busy], [true, true, true]);
  assert.deepEqual(rowsOf(onDisk(chat)), ["user: One", "text: Done.", "meta"]);
});

test("Stop works at every moment, and no agent starts after it", async (t) => {
  let waitsForContext = false;
  let asked = false;
  function brief(): Promise<string> {
    asked = true;
    return waitsForContext ? new Promise(() => {}) : Promise.resolve("");
  }
  const app = agentsFor(t, { participants: [{ name: "memory", begin: () => ({ brief }) }] });
  app.engine.usual = untilStopped;

  for (const [moment, reached, rows] of [
    ["while the message is written", () => true, ["user: Go", "meta"]],
    ["while its context is gathered", () => asked, ["user: Go", "meta"]],
    ["while the agent works", () => app.engine.agents.length > 0, ["user: Go", "meta"]],
  ] as const) {
    const chat = await app.newChat();
    [asked, waitsForContext] = [false, moment.includes("context")];
    const sending = app.zp.chatSend({ ...chat, text: "Go" });
    if (!reached()) await until(reached);

    assert.deepEqual(await app.zp.chatStop(chat), { ok: true, stopped: true, cancelling: 0 }, moment);
    assert.deepEqual(await sending, { ok: false, stopped: true, error: "" }, moment);
    assert.equal(app.engine.agents.length, moment.includes("agent") ? 1 : 0, moment);
    assert.deepEqual(rowsOf(onDisk(chat)), rows, moment);
    const ends = app.events.filter((event) => event.kind === "turn-end" && event.chatId === chat.chatId);
    assert.deepEqual(ends, [{ chatId: chat.chatId, kind: "turn-end", ok: false, stopped: true }], moment);
    assert.deepEqual(await app.zp.chatStop(chat), { ok: true, stopped: false, cancelling: 0 }, moment);
  }
});

test("quitting stops the turns, saves their last rows and lets no new one start", async (t) => {
  const app = agentsFor(t);
  const chat = await app.newChat();
  app.engine.next.push((agent) => agent.tell({ kind: "text", text: "Looking." }) ?? untilStopped(agent));
  void app.zp.chatSend({ ...chat, text: "Go" });
  await until(() => app.engine.agents.length);
  assert.deepEqual(app.turns.running(), { agents: 1 });
  assert.ok((await app.list())[0]?.activeStartedAt);

  await app.turns.stopAll();

  assert.deepEqual(rowsOf(onDisk(chat)), ["user: Go", "text: Looking.", "meta"]);
  assert.equal(saved(chat, "meta")[0]?.byQuit, true);
  assert.equal((await app.zp.chatSend({ ...chat, text: "More" })).refused, true);
});

test("a chat that a kill or a quit cut off is listed as that, and one that still works isn't", async (t) => {
  const app = agentsFor(t);
  const chat = await app.newChat();
  const listed = async ({ list }: Pick<OpenAgents, "list"> = app) => {
    const [row] = await list();
    return [row?.lastKind, row?.lastLine];
  };
  const cutOff = ["error", "Tamsel closed before the agent had finished."];
  app.engine.next.push((agent) => agent.tell({ kind: "text", text: "Looking." }) ?? untilStopped(agent));
  void app.zp.chatSend({ ...chat, text: "Go" });
  await until(() => app.engine.agents.length);
  assert.deepEqual(await listed(), ["text", "Looking."]);

  // What a kill at this moment leaves is what another copy finds.
  await app.chats.saveAll();
  assert.deepEqual(await listed(openAgents(app.folder)), cutOff);
  await app.turns.stopAll();
  const restarted = openAgents(app.folder);
  assert.deepEqual(await listed(restarted), cutOff);
  given(await restarted.turns.report({ ...chat, origin: "job", text: "The build has ended." }, []));
  assert.deepEqual(await listed(restarted), cutOff);
  given(await restarted.zp.chatSend({ ...chat, text: "Go on" }));
  assert.deepEqual(await listed(restarted), ["text", "Done."]);
});

test("a secret reaches the agent and nothing else, however deep it lies or wherever it is cut", async (t) => {
  const secret = "sk-live-4711-abcdef";
  const app = agentsFor(t);
  const chat = await app.newChat();
  await app.zp.envSet({ repoPath: app.repoPath, worktreeId: "", name: "API_TOKEN", value: secret });
  await app.zp.envSet({ ...chat, name: "PASSWORD", value: "thinking" });
  const card = {
    kind: "command",
    title: "Run",
    canSession: true,
    denyEnds: false,
    reasonReaches: true,
  } as const;
  const hunks = [{ oldStart: 0, newStart: 1, lines: [`+KEY=${secret}`] }];
  app.engine.next.push((agent) => {
    for (const text of `The key is ${secret}, see?`) agent.tell({ kind: "delta", channel: "text", text });
    agent.tell(
      { kind: "thinking", text: secret },
      { kind: "tool", name: secret, detail: secret, toolUseId: "t" },
      {
        kind: "tool-edit",
        toolUseId: "t",
        edit: { files: [{ path: ".env", kind: "add", added: 1, removed: 0, more: 0, hunks }], moreFiles: 0 },
      },
      {
        kind: "approval",
        approval: {
          ...card,
          cli: "claude",
          requestId: "r",
          detail: secret,
          diffs: [{ path: "a", new: secret }],
        },
      },
      { kind: "approval-closed", requestId: "r", outcome: "deny", message: secret },
      { kind: "error", message: `Bad key ${secret}` },
    );
    return { ok: false, error: `Bad key ${secret}` };
  });

  const outcome = await app.zp.chatSend({ ...chat, text: `Use ${secret}` });

  assert.equal(app.engine.last.prompt, `Use ${secret}`);
  assert.equal(app.engine.last.options.env?.API_TOKEN, secret);
  const streamed = app.events.map((event) => (event.kind === "delta" ? event.text : "")).join("");
  assert.equal(streamed, `The key is ${MASK}, see?`);
  assert.doesNotMatch(
    JSON.stringify([outcome, app.events, app.log, onDisk(chat), await app.list()]),
    /sk-live/,
  );
  const kinds = onDisk(chat).messages.map(({ kind }) => kind);
  assert.deepEqual(kinds, ["text", "thinking", "tool", "approval", "error", "text", "meta"]);
  assert.deepEqual(saved(chat, "tool")[0]?.edit?.files[0]?.hunks[0]?.lines, [`+KEY=${MASK}`]);
  assert.equal(saved(chat, "approval")[0]?.approval.state, "deny");
});

test("a chat whose agent waits at a card is listed so until the card is answered", async (t) => {
  const app = agentsFor(t);
  const chat = await app.newChat();
  const asks: boolean[] = [];
  const note = () => asks.push(app.turns.asksUser(chat.chatId));
  const ask = { kind: "command", title: "Run", detail: "rm a", canSession: false, denyEnds: false } as const;
  app.engine.next.push(async (agent) => {
    agent.tell({
      kind: "approval",
      approval: { ...ask, cli: "claude", requestId: "r", reasonReaches: true },
    });
    note();
    agent.tell({ kind: "approval-closed", requestId: "r", outcome: "allow", message: "" });
    note();
    return agent.tell({ kind: "text", text: "Done." });
  });
  await app.zp.chatSend({ ...chat, text: "Clean up" });
  const told = app.events.flatMap((event) => (event.kind === "asks-user" ? event.waiting : []));
  assert.deepEqual(
    [asks, told],
    [
      [true, false],
      [true, false],
    ],
  );
});

test("the window hears which tool calls are under way, and when each is over", async (t) => {
  const app = agentsFor(t);
  const chat = await app.newChat();
  app.engine.next.push((agent) =>
    agent.tell(
      { kind: "tool", name: "Bash", detail: "npm test", toolUseId: "a" },
      { kind: "tool", name: "Bash", detail: "npm run lint", toolUseId: "b" },
      { kind: "tool-result", toolUseId: "b", text: "ok", usage: null, launched: false },
      { kind: "tool-refused", toolUseId: "a" },
      // Without an id, nothing could say when this call ends.
      { kind: "tool", name: "Bash", detail: "ls" },
    ),
  );
  await app.zp.chatSend({ ...chat, text: "Test it" });
  const commands = new Map(saved(chat, "tool").map(({ id, text }) => [id, text]));
  const heard = app.events.filter((event) => event.kind === "tool-runs");
  assert.deepEqual(
    heard.map(({ messageId, running }) => [commands.get(messageId), running]),
    [
      ["npm test", true],
      ["npm run lint", true],
      ["npm run lint", false],
      ["npm test", false],
    ],
  );
});

test("a step that nobody saw end is told as such, once, whoever takes the work up", async (t) => {
  const app = agentsFor(t);
  for (const coderChoiceId of [OPUS, CODEX]) {
    const chat = await app.newChat({ coderChoiceId: OPUS });
    app.engine.next.push((agent) => {
      agent.tell(
        { kind: "session", sessionId: "thread" },
        { kind: "tool", name: "Bash", detail: "mail Ada", toolUseId: "a" },
        { kind: "tool-result", toolUseId: "a", text: "ok", usage: null, launched: false },
        { kind: "tool", name: "Bash", detail: "mail Bob", toolUseId: "b" },
      );
      return { ok: false, error: "Killed" };
    });
    await app.zp.chatSend({ ...chat, text: "Mail both" });
    const ask = async (text: string) => {
      await app.zp.chatSend({ ...chat, text, settings: { coderChoiceId } });
      return app.engine.last.prompt.match(/.*may not have finished.*/g);
    };
    assert.deepEqual(await ask("Go on"), ["- [tool] Bash (may not have finished): mail Bob"]);
    assert.equal(await ask("And now?"), null);
  }
});

test("where a no ends the turn, the next message tells its reason once, unless the message is that reason", async (t) => {
  const app = agentsFor(t);
  const approval = {
    ...({ requestId: "r", cli: "opencode", kind: "command" } as const),
    ...{ title: "Run a command", detail: "rm -r build\nls" },
    ...{ canSession: false, denyEnds: true, reasonReaches: false },
  };
  const why = `Keep it, ${"please ".repeat(100)}`.trim();
  const sentence = 'The user denied "Run a command: rm -r build" and said: Keep it';
  const cases: [reason: string, next: string, coderChoiceId: string, told: string[]][] = [
    ["Keep it", "Go on", OPENCODE, [sentence]],
    ["Keep it", "Go on", CODEX, [sentence]],
    ["", "Go on", OPENCODE, []],
    [why, why, OPENCODE, []],
  ];
  for (const [message, next, coderChoiceId, told] of cases) {
    const chat = await app.newChat({ coderChoiceId: OPENCODE });
    app.engine.next.push((agent) => {
      agent.tell(
        { kind: "session", sessionId: "thread" },
        { kind: "tool", name: "bash", detail: "rm -r build", toolUseId: "a" },
        { kind: "approval", approval },
        { kind: "approval-closed", requestId: "r", outcome: "deny", message },
      );
      return { ok: false, outcome: "stopped" };
    });
    await app.zp.chatSend({ ...chat, text: "Clean up" });
    const toldWith = async (text: string) => {
      await app.zp.chatSend({ ...chat, text, settings: { coderChoiceId } });
      return app.engine.last.prompt.match(/^The user denied .*/gm) ?? [];
    };
    assert.deepEqual([await toldWith(next), await toldWith("And now?")], [told, []], next);
  }
});

test("an agent is told once of the half answer that its thread lacks", async (t) => {
  const app = agentsFor(t);
  const half = `${"Once upon a time. ".repeat(200)}Then the`;
  for (const [coderChoiceId, cut, times] of [
    [CODEX, "stop", 1],
    [CODEX, "error", 1],
    [OPUS, "stop", 0],
    [OPUS, "error", 1],
  ] as const) {
    const chat = await app.newChat({ coderChoiceId });
    app.engine.next.push((agent) => {
      agent.tell({ kind: "session", sessionId: "thread" }, { kind: "delta", channel: "text", text: half });
      return cut === "stop" ? untilStopped(agent) : { ok: false, error: "The connection broke off." };
    });
    const turn = app.zp.chatSend({ ...chat, text: "Tell the tale" });
    await until(() => app.events.some((event) => event.kind === "delta" && event.chatId === chat.chatId));
    if (cut === "stop") await app.zp.chatStop(chat);
    await turn;
    const ask = async (text: string) => {
      await app.zp.chatSend({ ...chat, text });
      return app.engine.last.prompt.split("Then the").length - 1;
    };
    assert.deepEqual([await ask("Go on"), await ask("And now?")], [times, 0], `${coderChoiceId}, ${cut}`);
  }
});

test("a step that Stop or a quit cut off is told to the next agent as such, though its call was answered", async (t) => {
  for (const end of ["stop", "quit"]) {
    const app = agentsFor(t);
    const chat = await app.newChat({ coderChoiceId: OPUS });
    app.engine.next.push((agent) => {
      const stop = agent.stop.bind(agent);
      agent.stop = () => {
        agent.tell({ kind: "tool-result", toolUseId: "b", text: "Cut off", usage: null, launched: false });
        return stop();
      };
      agent.tell(
        { kind: "tool", name: "Bash", detail: "mail Ada", toolUseId: "a" },
        { kind: "tool-result", toolUseId: "a", text: "ok", usage: null, launched: false },
        { kind: "tool", name: "Bash", detail: "mail Bob", toolUseId: "b" },
      );
      return untilStopped(agent);
    });
    void app.zp.chatSend({ ...chat, text: "Mail both" });
    await until(() => saved(chat, "tool").length === 2);
    await (end === "stop" ? app.zp.chatStop(chat) : app.turns.stopAll());
    const { text } = handoverTranscript(onDisk(chat), 1000);
    assert.match(text, /Bash: mail Ada\n.*Bash \(may not have finished\): mail Bob/s, end);
  }
});

test("a dozen retries leave one row, which a turn that comes through resolves", async (t) => {
  const app = agentsFor(t);
  const chat = await app.newChat();
  app.engine.next.push((agent) => {
    agent.tell({ kind: "retry", message: "Got past it", recovered: true });
    for (let attempt = 1; attempt <= 12; attempt++)
      agent.tell({ kind: "retry", message: `Attempt ${attempt}` });
    return { ok: true };
  });
  await app.zp.chatSend({ ...chat, text: "Go" });
  assert.deepEqual(
    saved(chat, "error").map(({ text, resolved }) => [text, resolved]),
    [["Attempt 12", true]],
  );
  assert.ok(app.log.some((line) => line.endsWith("cli=claude recovered=true Got past it")));
});

test("a turn that fails says why in one row", async (t) => {
  const app = agentsFor(t);
  const notice = "Claude Code is signed out. Sign in under Settings, Agents.";
  const error = (message: string): AgentEvent => ({ kind: "error", message });
  const text = (text: string): AgentEvent => ({ kind: "text", text });
  const cases: [events: AgentEvent[], failure: string, rows: string[], answer: string][] = [
    [[error("Boom")], "Boom", ["error: Boom", "meta"], "Boom"],
    [[], "Unknown model", ["error: Unknown model", "meta"], "Unknown model"],
    [
      [text("Not logged in · Please run /login"), error("Code 1")],
      "Code 1",
      ["meta", `error: ${notice}`],
      notice,
    ],
    [[], "OAuth token revoked", ["meta", `error: ${notice}`], notice],
    // The agent's own words about somebody else's login.
    [[text("The user is not logged in.")], "", ["text: The user is not logged in.", "meta"], ""],
    [
      [text("Not logged in, I see."), text("Fixing."), error("Boom")],
      "Boom",
      ["text: Not logged in, I see.", "text: Fixing.", "error: Boom", "meta"],
      "Boom",
    ],
  ];
  for (const [events, failure, rows, answer] of cases) {
    const chat = await app.newChat();
    app.engine.next.push((agent) => agent.tell(...events) ?? { ok: !failure, error: failure });
    assert.equal((await app.zp.chatSend({ ...chat, text: "Go" })).error, answer);
    assert.deepEqual(rowsOf(onDisk(chat)).slice(1), rows);
    assert.equal(saved(chat, "error").at(-1)?.signedOut, answer === notice ? "claude" : undefined);
  }
});

test("a program that ended without a word is told of once", async (t) => {
  const app = agentsFor(t);
  const chat = await app.newChat({ coderChoiceId: CODEX });
  const error = "Codex stopped unexpectedly.";
  app.engine.next.push(
    (agent) =>
      agent.tell({ kind: "error", message: error }) ?? {
        ok: false,
        outcome: "failed",
        failure: "crash",
        error,
      },
  );
  await app.zp.chatSend({ ...chat, text: "Go" });
  assert.deepEqual(rowsOf(onDisk(chat)).slice(1), [`error: ${error} Send a message to carry on.`, "meta"]);
});

test("a fault of the app's own still ends the turn", async (t) => {
  const app = agentsFor(t);
  const chat = await app.newChat();
  assert.equal((await app.zp.chatSend({ ...chat, text: "One" })).ok, true);

  t.mock.method(app.engine, "createAgent", () => assert.fail("No engine"), { times: 1 });
  const sentence = "Tamsel could not run this message (No engine). Send it again to retry.";
  assert.deepEqual(await app.zp.chatSend({ ...chat, text: "Two" }), {
    ok: false,
    stopped: false,
    error: sentence,
  });
  assert.deepEqual(rowsOf(onDisk(chat)).slice(3), ["user: Two", `error: ${sentence}`]);
  assert.deepEqual(app.events.at(-1), { chatId: chat.chatId, kind: "turn-end", ok: false });
  assert.equal((await app.zp.chatSend({ ...chat, text: "Three" })).ok, true);
});

test("the closing row tells of a refused speed and a backup model", async (t) => {
  const app = agentsFor(t);
  const chat = await app.newChat({ fast: true });
  app.engine.next.push((agent) =>
    agent.tell(
      { kind: "fast-notice", text: "Fast mode off · out of credits" },
      { kind: "model-fallback", asked: "opus", model: "claude-haiku-4-5" },
    ),
  );
  await app.zp.chatSend({ ...chat, text: "Go" });
  const { fast, fastOff, fallback } = saved(chat, "meta")[0]!.model!;
  assert.deepEqual(
    [fast, fastOff, fallback, onDisk(chat).fast],
    [undefined, "out of credits", "Haiku 4.5", true],
  );
  assert.deepEqual(
    app.events.flatMap((event) => (event.kind === "note" ? event.text : [])),
    [
      "Fast mode was off for this answer: out of credits.",
      "Haiku 4.5 answered this one: Opus 5 (1M) was overloaded or unavailable.",
    ],
  );
});

test("running totals count once, and a report carries the user's turn on", async (t) => {
  const app = agentsFor(t);
  const chat = await app.newChat({ coderChoiceId: CODEX });
  for (const [total, origin] of [[1000], [1500, "job"], [300]] as const) {
    const session: AgentEvent = { kind: "session", sessionId: "T" };
    app.engine.next.push((agent) => agent.tell(session, usage(total, { threadTotal: true })));
    await app.zp.chatSend({ ...chat, text: "Go", origin });
  }
  assert.deepEqual(
    saved(chat, "meta").map(({ usage, turn }) => [usage?.input, turn?.usage.input]),
    [
      [1000, undefined],
      [500, 1500],
      [300, undefined],
    ],
  );
});

test("a message's settings decide its turn, and those whose control is hidden erase nothing", async (t) => {
  const app = agentsFor(t);
  const chat = await app.newChat({
    mode: "planner",
    approvalLevel: "ask",
    reviewerEffort: "max",
    reviewerFast: true,
  });
  const hidden = { mode: "build", reviewerChoiceId: "", reviewerEffort: "", reviewerFast: false } as const;
  const ran = () => {
    const { mode, fullPermissions, approval, fast, standingSent } = app.engine.last.options;
    return { mode, fullPermissions, approval, fast, standingSent };
  };

  app.switches.agentModePicker = false;
  await app.zp.chatSend({ ...chat, text: "One", settings: { ...hidden, fast: true } });
  assert.deepEqual(ran(), {
    mode: "build",
    fullPermissions: false,
    approval: "ask",
    fast: true,
    standingSent: false,
  });
  const { mode, reviewerEffort, reviewerFast } = onDisk(chat);
  assert.deepEqual([mode, reviewerEffort, reviewerFast], ["planner", "max", true]);

  await app.zp.chatSend({ ...chat, text: "Two", settings: { coderChoiceId: HAIKU } });
  assert.deepEqual(ran(), {
    mode: "build",
    fullPermissions: false,
    approval: "ask",
    fast: false,
    standingSent: true,
  });

  Object.assign(app.switches, { agentModePicker: true, agentApprovalPicker: true });
  await app.zp.chatSend({ ...chat, text: "Three" });
  assert.deepEqual(ran(), {
    mode: "planner",
    fullPermissions: false,
    approval: "ask",
    fast: false,
    standingSent: false,
  });
});

test("a chat made without full access asks first also while the menu for that is hidden", async (t) => {
  const app = agentsFor(t);
  const chat = await app.newChat({ fullPermissions: false, approvalLevel: "ask" });
  await app.zp.chatSend({ ...chat, text: "One" });
  const { fullPermissions, approval } = app.engine.last.options;
  assert.deepEqual([fullPermissions, approval], [false, "ask"]);
});

test("another agent is handed the conversation once, and the first one's thread waits", async (t) => {
  const app = agentsFor(t);
  const chat = await app.newChat();
  const send = async (text: string, coderChoiceId: string) => {
    await app.zp.chatSend({ ...chat, text, settings: { coderChoiceId } });
    return [
      app.engine.last.options.sessionId,
      app.engine.last.prompt.includes("## You\n\nOne\n\n## Helper\n\nDone."),
    ];
  };

  assert.deepEqual(await send("One", OPUS), ["", false]);
  app.engine.next.push(() => ({ ok: false, error: "Boom" }));
  assert.deepEqual(await send("Two", CODEX), ["", true]);
  assert.ok(app.engine.released.includes("thread-1"));
  assert.deepEqual(await send("Two again", CODEX), ["", true]);
  assert.deepEqual(await send("Three", CODEX), ["thread-3", false]);
  assert.deepEqual(await send("Four", HAIKU), ["thread-1", false]);
});

test("switching agents during a turn keeps the old one's thread and figures off the new one", async (t) => {
  const app = agentsFor(t);
  const chat = await app.newChat();
  await app.zp.chatSend({ ...chat, text: "One" });
  await app.zp.chatSetModels({ ...chat, coderChoiceId: "grok:grok-4.7" });
  app.engine.next.push(async (agent) => {
    await app.zp.chatSetModels({ ...chat, coderChoiceId: CODEX });
    return agent.tell({ kind: "session", sessionId: "groks" }, { kind: "context", tokens: 5000 });
  });
  await app.zp.chatSend({ ...chat, text: "Two" });
  const { sessionId, contextTokens, handoverPending } = onDisk(chat);
  assert.deepEqual([sessionId, contextTokens, handoverPending], ["", 0, true]);
  assert.equal(saved(chat, "meta")[1]?.model?.choiceId, "grok:grok-4.7");
});

test("picked chats go with the first message, and notes with the first after each edit", async (t) => {
  const app = agentsFor(t);
  const [earlier, chat] = [await app.newChat(), await app.newChat()];
  await app.zp.chatSend({ ...earlier, text: "Plan the garden" });
  await app.zp.chatSetContext({ ...chat, contextChatIds: ["chat-gone", earlier.chatId] });
  await app.zp.chatSetNotes({ ...chat, notes: "Roses\r\nfirst" });

  await app.zp.chatSend({ ...chat, text: "Dig" });
  assert.match(
    app.engine.last.prompt,
    /^Here are earlier.*# Plan the garden.*Now:\n.*Roses\nfirst\n=== END OF NOTES ===\n\nDig$/s,
  );
  await app.zp.chatSend({ ...chat, text: "Water" });
  assert.equal(app.engine.last.prompt, "Water");
  await until(async () => Date.now() > (await app.open(chat)).notesAt!);
  await app.zp.chatSetNotes({ ...chat, notes: "" });
  await app.zp.chatSend({ ...chat, text: "Rest" });
  assert.match(app.engine.last.prompt, /^\[Tamsel: the user cleared the notes/);
});

test("a joined message is saved when it is read, and given back when it never is", async (t) => {
  const app = agentsFor(t);
  const chat = await app.newChat();
  const join = (id: string, more = {}) => app.zp.chatJoin({ ...chat, id, text: `Also ${id}`, ...more });
  assert.deepEqual(await join("early"), { ok: false, reason: "no-turn" });
  app.engine.next.push(untilStopped);
  const sending = app.zp.chatSend({
    ...chat,
    id: "own",
    text: "Go",
    connectorConnectionIds: ["a", "b"],
  });
  const agent = await until(() => app.engine.agents[0]);
  const same = { connectorConnectionIds: ["b", "a"], settings: { mode: "gojo" } };

  for (const [more, reason] of [
    [{ text: " " }, "empty"],
    [{ text: "/Context" }, "command"],
    [{ text: "/compact" }, "command"],
    [{ connectorConnectionIds: [] }, "settings"],
    [{ settings: { coderChoiceId: HAIKU } }, "settings"],
    [{ settings: { fast: true } }, "settings"],
  ] as const)
    assert.deepEqual(await join("refused", { ...same, ...more }), { ok: false, reason });
  // "own" was to join the turn before, missed it, and got this one.
  for (const id of ["own", "read", "read", "withdrawn", "unread"]) given(await join(id, same));
  assert.deepEqual(await app.zp.chatJoinCancel({ ...chat, id: "withdrawn" }), { ok: true });
  agent.tell({ kind: "joined", id: "read" });
  assert.deepEqual(await app.zp.chatJoinCancel({ ...chat, id: "read" }), { ok: false, reason: "gone" });
  await app.zp.chatStop(chat);
  await sending;

  assert.equal(agent.joined.length, 3);
  assert.match(agent.joined[0]!.text, /^The user added this.*\n\nAlso read$/);
  assert.deepEqual(rowsOf(onDisk(chat)), ["user: Go", "user: Also read", "meta"]);
  assert.deepEqual(
    app.events.flatMap((event) => {
      if (event.kind === "join-returned") return `${event.id} came back`;
      return event.kind === "message" && event.joinId ? `${event.joinId} was saved` : [];
    }),
    ["read was saved", "unread came back"],
  );
});
