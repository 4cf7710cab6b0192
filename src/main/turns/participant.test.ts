import assert from "node:assert/strict";
import { writeFileSync } from "node:fs";
import { join } from "node:path";
import { test } from "node:test";
import { openStage } from "../../../stand-ins/stage.ts";
import { until } from "../../../test/until.ts";
import type { ChatEvent } from "../../common/contract/records/chat-event.ts";
import type { RunningJob } from "../../common/contract/records/chat-work.ts";
import { MASK } from "../clis/variables/index.ts";
import { agentsFor, CODEX, given, HAIKU, onDisk, rowsOf, untilStopped } from "./agents.fixture.ts";
import type { ChatAgent } from "./launch/chat-agent.ts";
import type { TurnHooks, TurnParticipant } from "./participant.ts";
import type { Turn } from "./turn.ts";

const inTurns = (begin: (turn: Turn) => TurnHooks): TurnParticipant => ({ name: "test", begin });

test("participants add to the prompt and the rows in the list's order, and the turn waits where it must", async (t) => {
  const steps: string[] = [];
  const secondAnswered = Promise.withResolvers<void>();
  const first = inTurns((turn) => ({
    brief: () => secondAnswered.promise.then(() => "Plan. "),
    explain: () => "Of this word: ",
    rowFields: (row) => (row.kind === "tool" ? { planStep: steps.at(-1) } : undefined),
    onEvent: (event) => steps.push(`saw ${event.kind}`),
    beforeClosingRow: () =>
      turn.rows.add({ role: "assistant", kind: "schedule", text: "Card", scheduleId: "s" }),
    told: () => ["digest"],
    ended: ({ closingRow }) => ({ summary: `closed by ${closingRow?.kind}` }),
  }));
  const second = inTurns((turn) => ({
    brief: () => {
      secondAnswered.resolve();
      return "Memory. ";
    },
    chooseModel: async () => ({ coderChoiceId: HAIKU, effort: "" }),
    async beforeSend() {
      await new Promise(setImmediate);
      steps.push(`snapshot before ${app.engine.last.prompt ? "nothing" : "the send"}`);
      return { adopt: true };
    },
    afterClosingRow: () => turn.rows.addError("Afterword"),
  }));
  const app = agentsFor(t, { participants: [first, second] });
  const chat = await app.newChat();
  app.engine.next.push((agent) =>
    agent.tell({ kind: "session", sessionId: "T" }, { kind: "tool", name: "Read", detail: "a.ts" }),
  );

  const outcome = await app.zp.chatSend({ ...chat, text: "Go" });

  assert.deepEqual(outcome, { ok: true, stopped: false, error: "", summary: "closed by meta" });
  assert.deepEqual(steps, ["snapshot before the send", "saw session", "saw tool"]);
  const { prompt, sendOptions, options } = app.engine.last;
  assert.deepEqual([sendOptions.adopt, options.choiceId], [true, HAIKU]);
  // A command of the CLI's goes without the preface.
  assert.deepEqual([prompt, sendOptions.preface], ["Plan. Memory. Of this word: Go", "Plan. Memory. "]);
  const saved = onDisk(chat);
  assert.deepEqual(rowsOf(saved), ["user: Go", "tool: a.ts", "schedule: Card", "meta", "error: Afterword"]);
  assert.partialDeepStrictEqual(saved.messages, [{ planStep: "saw tool" }, { model: { choiceId: HAIKU } }]);
  assert.deepEqual(saved.knowledge?.["claude|default"]?.told.test, ["digest"]);
});

test("a wrapper stands in for the agent: it is sent to, listened to, joined and stopped", async (t) => {
  const calls: string[] = [];
  const jobs = inTurns(() => ({
    wrap: (agent) => ({
      on: (name, listener) => agent.on(name, listener),
      send: async (prompt) => (await agent.send(prompt)) && agent.send("The job is done."),
      join: (message) => {
        calls.push("join");
        return agent.join(message);
      },
      stop: () => {
        calls.push("stop");
        return agent.stop();
      },
      unjoin: (id) => agent.unjoin(id),
      answerApproval: () => false,
    }),
  }));
  const app = agentsFor(t, { participants: [jobs] });
  const chat = await app.newChat();
  app.engine.next.push(app.engine.usual, untilStopped);

  const sending = app.turns.send({ ...chat, text: "Go" }, "phone");
  await until(() => app.engine.agents[0]?.prompt === "The job is done.");
  given(await app.zp.chatJoin({ ...chat, id: "q", text: "Also" }));
  await app.turns.stop(chat);

  assert.equal((await sending).stopped, true);
  assert.deepEqual(calls, ["join", "stop"]);
  assert.deepEqual(rowsOf(onDisk(chat)), ["user: Go", "text: Done.", "meta"]);
});

test("a wrapper that breaks leaves no agent running, and loses no joined message", async (t) => {
  const fail = () => assert.fail("Broken");
  let broken: (agent: ChatAgent) => Partial<ChatAgent> = () => ({});
  const wrap = (agent: ChatAgent): ChatAgent => ({
    on: agent.on.bind(agent),
    send: agent.send.bind(agent),
    stop: agent.stop.bind(agent),
    join: agent.join.bind(agent),
    unjoin: fail,
    answerApproval: fail,
    ...broken(agent),
  });
  const app = agentsFor(t, { participants: [inTurns(() => ({ wrap }))] });
  app.engine.usual = untilStopped;

  await t.test("in the middle of its send", async () => {
    const chat = await app.newChat();
    let inner: Promise<unknown> | undefined;
    broken = (agent) => ({
      async send(prompt) {
        inner = agent.send(prompt);
        app.engine.last.tell({ kind: "delta", channel: "text", text: "One" });
        return fail();
      },
    });
    assert.match((await app.zp.chatSend({ ...chat, text: "Go" })).error ?? "", /could not run/);
    assert.partialDeepStrictEqual(await Promise.race([inner, new Promise(setImmediate)]), {
      outcome: "stopped",
    });
    app.engine.last.tell({ kind: "text", text: "One" });
    assert.equal(rowsOf(await app.open(chat)).filter((row) => row === "text: One").length, 1);
  });

  await t.test("at a join, at its withdrawal and at Stop", async () => {
    const chat = await app.newChat();
    broken = (agent) => ({ stop: fail, join: (sent) => (sent.id === "lost" ? fail() : agent.join(sent)) });
    const sending = app.zp.chatSend({ ...chat, text: "Wait" });
    await until(() => app.engine.last.prompt === "Wait");
    const join = (id: string) => app.zp.chatJoin({ ...chat, id, text: "Also" });
    try {
      assert.deepEqual(await join("lost"), { ok: false, reason: "closed" });
      given(await join("kept"));
      assert.deepEqual(await app.zp.chatJoinCancel({ ...chat, id: "kept" }), { ok: false, reason: "read" });
    } finally {
      await app.zp.chatStop(chat);
    }
    assert.equal((await sending).stopped, true);
    assert.deepEqual(
      app.events.flatMap((event) => (event.kind === "join-returned" ? event.id : [])),
      ["kept"],
    );
  });
});

test("what a participant adds to a launch is the same when started ahead, masked, and kept from passes", async (t) => {
  const connectors: TurnParticipant = {
    name: "connectors",
    launch: async ({ trigger }) => ({
      env: { TAMSEL_CONNECTORS_CAPABILITY: "the-capability", TRIGGER: trigger },
      secrets: ["the-capability"],
      extraDirs: ["/skills"],
    }),
    refusesJoin: (_, { text }) => (text.startsWith("/") ? "skill" : undefined),
  };
  const app = agentsFor(t, { participants: [connectors] });
  const chat = await app.newChat();
  const launched = () => {
    const { env, extraDirs } = app.engine.last.options;
    return [env?.TAMSEL_CONNECTORS_CAPABILITY, env?.TRIGGER, extraDirs];
  };
  app.engine.next.push(async (agent) => {
    const joined = await app.zp.chatJoin({ ...chat, id: "q", text: "/deploy" });
    const text = `${joined.ok || joined.reason} the-capability`;
    return agent.tell({ kind: "session", sessionId: "T" }, { kind: "text", text });
  });

  await app.zp.chatSend({ ...chat, text: "Go" });
  assert.deepEqual(launched(), ["the-capability", "user", ["/skills"]]);
  assert.equal(rowsOf(onDisk(chat))[1], `text: skill ${MASK}`);
  await app.zp.chatPrewarm(chat);
  assert.deepEqual((await until(() => app.engine.agents[1])).options.env, app.engine.agents[0]?.options.env);
  assert.deepEqual(launched(), ["the-capability", "user", ["/skills"]]);
  await app.turns.send({ ...chat, text: "Go" }, "schedule");
  assert.equal(launched()[1], "schedule");
  await app.turns.cheapPass({ kind: "title", on: chat, prompt: "Sum up", timeoutMs: 1000 });
  assert.deepEqual(launched(), [undefined, undefined, undefined]);
});

test("a kept process outlives the grants of its turns, but not a change of its key", async (t) => {
  let key = "first-key";
  let revoked = 0;
  const connectors: TurnParticipant = {
    name: "connectors",
    launch: () => ({ env: { TAMSEL_CONNECTORS_CAPABILITY: key }, secrets: [key] }),
    begin: (turn) => void turn.onDispose(() => revoked++),
  };
  const stage = openStage();
  const app = agentsFor(t, { env: { ...process.env, ...stage.env }, participants: [connectors] });
  t.after(() => stage.close());
  stage.play({ claude: {} });
  const chat = await app.newChat();
  const started = () =>
    stage.calls("claude").filter((call) => call.arguments.includes("--input-format")).length;
  const send = async () => given(await app.zp.chatSend({ ...chat, text: "Go" }));

  await send();
  await send();
  assert.deepEqual([started(), revoked], [1, 2]);
  key = "second-key";
  given(await app.zp.chatPrewarm(chat));
  await until(() => app.log.some((line) => line.startsWith("[agent-prewarm] started")));
  await send();
  assert.deepEqual([started(), revoked], [2, 3]);
});

test("a participant that fails in every hook costs the turn and the others nothing", async (t) => {
  const fail = () => assert.fail("Broken");
  const reject = async () => fail();
  const hooks: Required<TurnHooks> = {
    intercept: reject,
    rowFields: fail,
    prepare: reject,
    brief: reject,
    explain: reject,
    chooseModel: fail,
    objection: fail,
    wrap: fail,
    beforeSend: reject,
    onEvent: reject,
    beforeClosingRow: fail,
    told: fail,
    afterClosingRow: fail,
    ended: fail,
    afterTurn: reject,
    inBackground: fail,
  };
  const broken: Required<TurnParticipant> = {
    name: "broken",
    begin: (turn) => {
      turn.onDispose(fail);
      return hooks;
    },
    tidySettings: reject,
    launch: reject,
    refusesJoin: fail,
    imagesToJoin: fail,
    processesOf: reject,
    tabClosed: fail,
    stop: reject,
    endProcesses: fail,
    chatCut: fail,
    chatDeleted: fail,
    beforeHandover: reject,
  };
  const reached: string[] = [];
  const sound = inTurns((turn) => {
    turn.onDispose(() => reached.push("disposed"));
    return { brief: () => "Memory. ", afterTurn: async () => void reached.push("after") };
  });
  const app = agentsFor(t, { participants: [{ name: "stillborn", begin: fail }, broken, sound] });
  const chat = await app.newChat();

  assert.deepEqual(await app.zp.chatSend({ ...chat, text: "Go" }), { ok: true, stopped: false, error: "" });
  await until(() => reached.includes("after"));

  assert.deepEqual([app.engine.last.prompt, reached], ["Memory. Go", ["disposed", "after"]]);
  assert.deepEqual(rowsOf(onDisk(chat)), ["user: Go", "text: Done.", "meta"]);
  given(await app.zp.chatProcesses(chat));
  given(await app.zp.chatRewind({ ...chat, messageId: onDisk(chat).messages[0]!.id }));
  given(await app.zp.chatStop({ ...chat, closeTab: true }));
  given(await app.zp.chatDelete(chat));
  assert.ok(app.faults.length > Object.keys(hooks).length);
});

test("a grant is revoked once, by whichever road its turn ends", async (t) => {
  const late = Promise.withResolvers<void>();
  let hooks: TurnHooks = {};
  let revoked = 0;
  let asked = false;
  const waits = () => {
    asked = true;
    return new Promise<never>(() => {});
  };
  const grant = inTurns((turn) => {
    const revoke = () => turn.onDispose(() => revoked++);
    if (turn.message.text === "late") void late.promise.then(revoke);
    else revoke();
    return hooks;
  });
  const app = agentsFor(t, { participants: [grant] });
  const refusal = { ok: false, refused: true, error: "This schedule was removed." };
  const stopped = { ok: false, stopped: true, error: "" };
  const unrun = "Tamsel could not run this message (No agent). Send it again to retry.";

  for (const [road, outcome, rows] of [
    [{ intercept: () => refusal }, refusal, []],
    [
      { objection: () => "Not allowed." },
      { ok: false, error: "Not allowed." },
      ["error: Not allowed.", "meta"],
    ],
    [{ prepare: waits }, stopped, ["meta"]],
    [{ brief: waits }, stopped, ["meta"]],
    [{ beforeSend: waits }, stopped, ["meta"]],
    [
      { wrap: (agent) => Object.assign(agent, { send: () => Promise.reject(new Error("No agent")) }) },
      { ok: false, error: unrun },
      [`error: ${unrun}`],
    ],
  ] as [TurnHooks, object, string[]][]) {
    [hooks, revoked, asked] = [road, 0, false];
    const chat = await app.newChat();
    const sending = app.zp.chatSend({ ...chat, text: "Go" });
    if (outcome === stopped) await until(() => asked).then(() => app.zp.chatStop(chat));
    assert.partialDeepStrictEqual(await sending, outcome);
    assert.deepEqual([revoked, rowsOf(onDisk(chat))], [1, rows.length ? ["user: Go", ...rows] : []]);
  }
  assert.ok(
    app.engine.agents.every(({ prompt }) => !prompt),
    "no agent was sent anything",
  );

  [hooks, revoked] = [{}, 0];
  await app.zp.chatSend({ ...(await app.newChat()), text: "late" });
  late.resolve();
  await until(() => revoked === 1);
});

test("a turn that begins again on a new thread holds one grant at a time", async (t) => {
  const steps: string[] = [];
  const grant = inTurns((turn) => ({
    prepare() {
      steps.push("granted");
      turn.onDispose(() => steps.push("revoked"));
    },
  }));
  const app = agentsFor(t, { participants: [grant] });
  const chat = await app.newChat();
  app.engine.next.push(() => ({ ok: false, outcome: "session-lost", error: "Gone." }));
  given(await app.zp.chatSend({ ...chat, text: "Go" }));
  assert.deepEqual(steps, ["granted", "revoked", "granted", "revoked"]);
});

test("work after a turn runs in order, and background work waits for none of it", async (t) => {
  const review = Promise.withResolvers<void>();
  const ran: string[] = [];
  const work = (name: string, wait?: Promise<void>) => async () => {
    ran.push(name);
    return wait;
  };
  const app = agentsFor(t, {
    participants: [
      inTurns(() => ({ afterTurn: work("review", review.promise) })),
      inTurns(() => ({ afterTurn: work("swap"), inBackground: work("memory") })),
    ],
  });
  await app.zp.chatSend({ ...(await app.newChat()), text: "Go" });
  await until(() => ran.includes("review"));
  assert.deepEqual(ran.toSorted(), ["memory", "review"]);
  review.resolve();
  await until(() => ran.includes("swap"));
});

test("work in the background shows in the chat and keeps a closed tab waiting, and participants hear Stop, cut and delete", async (t) => {
  const row = { key: "build", status: "running" } as RunningJob;
  const heard: string[] = [];
  const jobs: TurnParticipant = {
    name: "jobs",
    processesOf: async () => [row],
    stop: (_, ends) => {
      heard.push(`stop ${ends}`);
      return { stopped: true, cancelling: 2 };
    },
    chatCut: (_, { from, dropped }) => heard.push(`cut ${dropped.length} from ${from}`),
    chatDeleted: (address, chat) =>
      heard.push(`deleted ${chat?.agentName}`, `${app.chats.readChat(address)}`),
  };
  const app = agentsFor(t, { participants: [jobs] });
  const chat = await app.newChat();
  await app.zp.chatSend({ ...chat, text: "Go" });

  const { work } = app.turns;
  const [job, review] = (["job", "review"] as const).map((kind) =>
    work.begin({ chatId: chat.chatId, kind, errands: [] }),
  );
  assert.deepEqual(given(await app.zp.chatProcesses(chat)).jobs, [row]);
  assert.deepEqual(await app.zp.chatStop(chat), { ok: true, stopped: true, cancelling: 2 });
  assert.equal(given(await app.zp.chatStop({ ...chat, closeTab: true })).deferred, true);
  work.close(job!, { isTold: true });
  assert.deepEqual(heard, ["stop all"]);
  work.close(review!, { isTold: true });
  await app.zp.chatRewind({ ...chat, messageId: onDisk(chat).messages[0]!.id });
  await app.zp.chatDelete(chat);
  assert.deepEqual(heard, ["stop all", "stop all", "cut 3 from 0", "deleted Helper", "null"]);
});

test("a listener hears what the window hears, whatever another listener does", async (t) => {
  const app = agentsFor(t);
  const chat = await app.newChat();
  const heard: ChatEvent[] = [];
  app.chats.onChatEvent(() => assert.fail("Broken"));
  const remove = app.chats.onChatEvent((event) => heard.push(event));

  given(await app.turns.send({ ...chat, text: "One" }, "schedule"));
  assert.deepEqual(heard, app.events);
  remove();
  given(await app.turns.send({ ...chat, text: "Two" }, "schedule"));
  assert.equal(heard.filter(({ kind }) => kind === "turn-end").length, 1);
});

test("a run of the app's own goes to nobody whom the chat was never sent to", async (t) => {
  const app = agentsFor(t);
  const signIn = (emailAddress: string) =>
    writeFileSync(join(app.host.home, ".claude.json"), JSON.stringify({ oauthAccount: { emailAddress } }));
  signIn("jo@home.example");
  const chat = await app.newChat();
  given(await app.zp.chatSend({ ...chat, text: "One" }));
  const title = { kind: "title", on: chat, prompt: "Sum up", timeoutMs: 1000 } as const;
  assert.equal((await app.turns.cheapPass(title)).ok, true);
  const started = app.engine.agents.length;

  assert.match((await app.turns.cheapPass({ ...title, choiceId: CODEX })).error ?? "", /own maker only/);
  signIn("amy@home.example");
  assert.equal((await app.turns.cheapPass(title)).error, "That login is gone.");
  assert.equal(app.engine.agents.length, started);
});

test("a cheap pass needs no chat, and ends with its signal or with the app", async (t) => {
  const app = agentsFor(t);
  const on = { choiceId: CODEX, cwd: app.folder };
  const pass = { kind: "meeting-notes", on, prompt: "Sum up", timeoutMs: 1000 } as const;
  assert.deepEqual((await app.turns.cheapPass(pass)).texts, ["Done."]);
  assert.partialDeepStrictEqual(app.engine.last.options, {
    choiceId: "codex:gpt-5.6-luna",
    fullPermissions: false,
  });

  app.engine.usual = untilStopped;
  const stop = new AbortController();
  const [first, second] = [app.turns.cheapPass({ ...pass, stop: stop.signal }), app.turns.cheapPass(pass)];
  stop.abort();
  assert.equal((await first).outcome, "stopped");
  await app.close();
  assert.deepEqual(
    [(await second).outcome, (await app.turns.cheapPass(pass)).outcome],
    ["stopped", "stopped"],
  );
  assert.equal(app.engine.agents.length, 3);
});
