/** What a chat's threads are told and charged as the chat moves between agents and ways of running. */
import assert from "node:assert/strict";
import { appendFileSync, mkdirSync, readFileSync, rmSync, truncateSync, writeFileSync } from "node:fs";
import { dirname, join } from "node:path";
import { test } from "node:test";
import type { AgentEvent } from "../engine/index.ts";
import { agentsFor, CODEX, given, OPUS, onDisk, type Script } from "./agents.fixture.ts";

test("a thread that the chat comes back to hears what it missed, until it has answered", async (t) => {
  const { engine, zp, newChat } = agentsFor(t);
  const chat = await newChat();
  async function promptFor(text: string, coderChoiceId: string): Promise<string> {
    await zp.chatSend({ ...chat, text, settings: { coderChoiceId } });
    return engine.last.prompt;
  }
  await promptFor("First", OPUS);
  await promptFor("Meanwhile", CODEX);
  engine.next.push(() => ({ ok: false, error: "It broke." }));
  assert.match(await promptFor("Back", OPUS), /Meanwhile/);
  const again = await promptFor("Again", OPUS);
  assert.deepEqual([/Meanwhile/.test(again), /First/.test(again)], [true, false]);
  assert.equal(await promptFor("Next", OPUS), "Next");
});

test("a message that is sent again after a mere failure goes on in the thread, which hears nothing else twice", async (t) => {
  const { engine, zp, newChat } = agentsFor(t);
  const fails = { ok: false, error: "It broke." };
  const thinks: Script = (agent) => agent.tell({ kind: "thinking", text: "Hm." }) ?? fails;
  const answers: Script = (agent) => agent.tell({ kind: "text", text: "First, the" }) ?? fails;
  for (const [name, failures, isSentAgain, goesOn] of [
    ["at once", [() => fails], true, true],
    ["after a thought", [thinks], true, true],
    ["after the first words", [answers], true, false],
    ["with other words", [() => fails], false, false],
    ["with a later message gone too", [() => fails, () => fails], true, false],
  ] as const) {
    const chat = await newChat();
    const rewind = async (at: number) =>
      given(await zp.chatRewind({ ...chat, messageId: onDisk(chat).messages[at]!.id, isSentAgain }));
    engine.next.push((agent) => agent.tell({ kind: "session", sessionId: "failed" }) ?? fails);
    await zp.chatSend({ ...chat, text: "Read the cart" });
    await rewind(0);
    given(await zp.chatSend({ ...chat, text: "Read the cart" }));
    assert.equal(engine.last.options.sessionId, "", "a thread that has read nothing else");

    const { sessionId, messages } = onDisk(chat);
    engine.next.push(...failures);
    for (const _ of failures) await zp.chatSend({ ...chat, text: "Add the tax" });
    await rewind(messages.length);
    given(await zp.chatSend({ ...chat, text: "Add the tax" }));
    const { options, prompt } = engine.last;
    assert.deepEqual(
      [options.sessionId, prompt === "Add the tax", engine.released.includes(sessionId)],
      [goesOn ? sessionId : "", goesOn, !goesOn],
      name,
    );
  }
});

test("a message that fails again in its thread gets a new one, unless a limit, the login or an outage is why", async (t) => {
  const { engine, zp, newChat } = agentsFor(t);
  for (const [error, goesOn] of [
    ["Nobody has seen these words yet.", false],
    ["529 overloaded_error", true],
    ["Please run /login", true],
    ["API Error: Connection refused (ECONNREFUSED)", true],
    ["We're currently experiencing high demand, which may cause temporary errors.", true],
  ] as const) {
    const chat = await newChat();
    given(await zp.chatSend({ ...chat, text: "Read the cart" }));
    const { sessionId, messages } = onDisk(chat);
    const tries: boolean[] = [];
    for (let press = 0; press < 3; press++) {
      engine.next.push(() => ({ ok: false, error }));
      await zp.chatSend({ ...chat, text: "Add the tax" });
      tries.push(engine.last.options.sessionId === sessionId);
      const messageId = onDisk(chat).messages[messages.length]!.id;
      given(await zp.chatRewind({ ...chat, messageId, isSentAgain: true }));
    }
    assert.deepEqual(tries, [true, true, goesOn], error);
  }
});

test("a message that another agent answers after a failure costs the first one nothing that it has read", async (t) => {
  const { engine, zp, newChat } = agentsFor(t);
  const chat = await newChat();
  given(await zp.chatSend({ ...chat, text: "Read the cart" }));
  const { sessionId, messages } = onDisk(chat);
  engine.next.push(
    (agent) => agent.tell({ kind: "thinking", text: "Hm." }) ?? { ok: false, error: "Limit." },
  );
  await zp.chatSend({ ...chat, text: "Add the tax" });
  given(await zp.chatSetModels({ ...chat, coderChoiceId: CODEX }));
  const messageId = onDisk(chat).messages[messages.length]!.id;
  given(await zp.chatRewind({ ...chat, messageId, isSentAgain: true }));
  given(await zp.chatSend({ ...chat, text: "Add the tax" }));
  given(await zp.chatSend({ ...chat, text: "And now?", settings: { coderChoiceId: OPUS } }));
  assert.equal(engine.last.options.sessionId, sessionId);
  assert.match(engine.last.prompt, /Add the tax.*Done\..*And now\?$/s);
  assert.doesNotMatch(engine.last.prompt, /Read the cart/);
});

test("a thread that was summed up is told the app's instructions anew, and the conversation not", async (t) => {
  const { engine, zp, newChat } = agentsFor(t);
  const chat = await newChat();
  given(await zp.chatSend({ ...chat, text: "Read the cart" }));
  for (const [standingSent, ...events] of [
    [true, { kind: "command" }],
    [false, { kind: "command" }, { kind: "summed-up" }],
    // The thread's window was full.
    [false, { kind: "text", text: "I read" }, { kind: "summed-up" }],
  ] as [boolean, ...AgentEvent[]][]) {
    engine.next.push((agent) => agent.tell(...events, { kind: "text", text: "Done." }) ?? { ok: true });
    given(await zp.chatSend({ ...chat, text: "Go on" }));
    given(await zp.chatSend({ ...chat, text: "Add the tax" }));
    assert.deepEqual([engine.last.options.standingSent, engine.last.prompt], [standingSent, "Add the tax"]);
  }
});

test("three agents that answer in turn have each read every message once, and every answer but their own", async (t) => {
  const { engine, zp, newChat } = agentsFor(t);
  const chat = await newChat();
  const read = new Map<string, string>();
  for (const [at, text] of ["Ash", "Beech", "Cedar", "Date", "Elm", "Fir", "Gum"].entries()) {
    const coderChoiceId = [OPUS, CODEX, "grok:grok-4.7"][at % 3]!;
    engine.next.push((agent) =>
      agent.tell(
        { kind: "session", sessionId: agent.options.sessionId || coderChoiceId },
        { kind: "text", text: `${text} it is.` },
      ),
    );
    await zp.chatSend({ ...chat, text, settings: { coderChoiceId } });
    read.set(coderChoiceId, `${read.get(coderChoiceId) ?? ""}\n${engine.last.prompt}`);
  }
  const words = read.get(OPUS)!.match(/\b[A-Z][a-z]{2,4}\b(?: it is)?/g);
  const trees = words?.filter((word) => /^(Ash|Beech|Cedar|Date|Elm|Fir|Gum)/.test(word));
  assert.deepEqual(trees, [
    "Ash",
    "Beech",
    "Beech it is",
    "Cedar",
    "Cedar it is",
    "Date",
    "Elm",
    "Elm it is",
    "Fir",
    "Fir it is",
    "Gum",
  ]);
});

test("a turn with other rights than the work in the background runs in a thread of its own, until that has ended", async (t) => {
  const { engine, zp, newChat } = agentsFor(t);
  const chat = await newChat();
  const say = async (text: string, mode: string) => {
    await zp.chatSend({ ...chat, text, settings: { mode } });
    return engine.last.options.sessionId;
  };
  await say("Start the server", "build");
  engine.heldOtherwise.add(chat.chatId);
  engine.next.push(
    (agent) => agent.tell({ kind: "session", sessionId: "failed" }) ?? { ok: false, error: "Limit." },
  );
  await say("What next?", "planner");
  const messageId = onDisk(chat).messages.findLast(({ role }) => role === "user")!.id;
  given(await zp.chatRewind({ ...chat, messageId, isSentAgain: true }));
  const asked = [await say("What next?", "planner")];
  assert.deepEqual([engine.last.options.copyOf, engine.last.prompt], ["thread-1", "What next?"]);
  asked.push(await say("And then?", "planner"));
  engine.heldOtherwise.clear();
  const back = await say("Do it", "build");
  assert.deepEqual([...asked, back], ["", "thread-3", "thread-1"]);
  assert.match(engine.last.prompt, /What next\?.*And then\?.*Do it$/s);
  assert.doesNotMatch(engine.last.prompt, /Start the server/);
});

test("a thread that can't be copied is told the conversation instead", async (t) => {
  const { engine, zp, newChat } = agentsFor(t);
  const chat = await newChat();
  await zp.chatSend({ ...chat, text: "Start the server" });
  engine.heldOtherwise.add(chat.chatId);
  engine.next.push(() => ({ ok: false, outcome: "session-lost", error: "It is gone." }));
  await zp.chatSend({ ...chat, text: "What next?", settings: { mode: "planner" } });
  assert.equal(engine.last.options.copyOf, "");
  assert.match(engine.last.prompt, /Start the server.*What next\?$/s);
});

test("a thread that an older copy of the app has begun hears what it missed, and its mode anew", async (t) => {
  const { engine, zp, newChat, chats } = agentsFor(t);
  const chat = await newChat();
  await zp.chatSetNotes({ ...chat, notes: "Roses first" });
  for (const [text, coderChoiceId] of [
    ["First", OPUS],
    ["Meanwhile", CODEX],
  ] as const)
    await zp.chatSend({ ...chat, text, settings: { coderChoiceId } });
  chats.updateChat(chat, { knowledge: undefined });
  await zp.chatSend({ ...chat, text: "Back", settings: { coderChoiceId: OPUS } });
  assert.match(engine.last.prompt, /Meanwhile.*Back$/s);
  assert.doesNotMatch(engine.last.prompt, /First|Roses/);
  assert.equal(engine.last.options.standingSent, false);
});

test("a thread's total is counted on from a turn that told its own share, and past one that told nothing", async (t) => {
  const { engine, zp, newChat } = agentsFor(t);
  const chat = await newChat({ coderChoiceId: CODEX });
  const tokens = (input: number) => ({ input, output: 0, cacheRead: 0, cacheWrite: 0, costUsd: 0 });
  const told = [
    { ...tokens(100), totalAfter: tokens(500) },
    { ...tokens(0), threadTotal: true as const },
    { ...tokens(530), threadTotal: true as const },
  ];
  for (const usage of told) {
    engine.next.push((agent) =>
      agent.tell({ kind: "session", sessionId: "t1" }, { kind: "usage", ...usage }),
    );
    await zp.chatSend({ ...chat, text: "Go" });
  }
  const charged = onDisk(chat).messages.flatMap((row) =>
    row.kind === "meta" ? (row.usage?.input ?? 0) : [],
  );
  assert.deepEqual(charged, [100, 0, 30]);
});

test("a thread of which its CLI has less than it had is begun anew, with the whole conversation", async (t) => {
  const { engine, folder, zp, newChat } = agentsFor(t);
  const now = new Date();
  const codexId = now.getTime().toString(16).padStart(12, "0").replace(/^.{8}/, "$&-");
  const day = [now.getFullYear(), now.getMonth() + 1, now.getDate()].map((part) =>
    `${part}`.padStart(2, "0"),
  );
  const projects = join(folder, "project").replaceAll(/[^a-zA-Z0-9]/g, "-");
  for (const [coderChoiceId, sessionId, file] of [
    [OPUS, "t1", join(folder, ".claude", "projects", projects, "t1.jsonl")],
    [CODEX, codexId, join(folder, ".codex", "sessions", ...day, `rollout-now-${codexId}.jsonl`)],
  ] as const) {
    mkdirSync(dirname(file), { recursive: true });
    engine.usual = (agent) => {
      appendFileSync(file, "a line\n");
      agent.tell({ kind: "session", sessionId }, { kind: "text", text: "Done." });
    };
    const chat = await newChat({ coderChoiceId });
    const say = async (text: string) => {
      given(await zp.chatSend({ ...chat, text }));
      return [engine.last.options.sessionId, engine.last.prompt];
    };
    await say("First");
    assert.deepEqual(await say("Second"), [sessionId, "Second"]);
    truncateSync(file, "a line\n".length);
    const [resumed, prompt] = await say("Third");
    assert.equal(resumed, "");
    assert.match(prompt!, /First.*Second.*Third$/s);
    assert.deepEqual(await say("Fourth"), [sessionId, "Fourth"]);

    // A power cut can also leave the file its size, with null bytes at the end.
    const whole = readFileSync(file);
    writeFileSync(file, whole.fill(0, "a line\n".length));
    assert.match((await say("Fifth"))[1]!, /First.*Fourth.*Fifth$/s);
    assert.deepEqual(await say("Sixth"), [sessionId, "Sixth"]);

    // Where there is no record to be found, only the CLI can tell whether it still has the thread.
    rmSync(file);
    assert.deepEqual(await say("Seventh"), [sessionId, "Seventh"]);
  }
});
