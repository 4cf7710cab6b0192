import assert from "node:assert/strict";
import { cpSync, readdirSync, readFileSync, renameSync, rmSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { test } from "node:test";
import { turnedClock } from "../../../../test/clock.ts";
import { scratchFolder } from "../../../../test/folders.ts";
import { until } from "../../../../test/until.ts";
import { turnInOrder } from "../../../common/rules/chats/turn-order.ts";
import { namesIn } from "../../base/files/folder-entries.ts";
import { MASK } from "../../clis/variables/index.ts";
import type { AgentEvent } from "../../engine/index.ts";
import { agentsFor, onDisk, openAgents, rowsOf, untilStopped } from "../agents.fixture.ts";

const piece = (text: string): AgentEvent => ({ kind: "delta", channel: "text", text });
const block = (text: string): AgentEvent => ({ kind: "text", text });
const joined: AgentEvent = { kind: "joined", id: "added" };

test("words that were shown are saved however the turn is cut off, and a stopped turn says so", async (t) => {
  const app = agentsFor(t);
  for (const cut of ["stop", "crash", "quit"]) {
    const chat = await app.newChat();
    let said = false;
    app.engine.next.push((agent) => {
      agent.tell(piece("One.\n\n"), piece("Tw"));
      said = true;
      return cut === "crash" ? { ok: false, error: "Boom" } : untilStopped(agent);
    });
    const sending = app.zp.chatSend({ ...chat, text: "Go" });
    await until(() => said);
    if (cut === "stop") await app.zp.chatStop(chat);
    if (cut === "quit") await app.close();
    await sending;

    const saved = onDisk(chat);
    assert.equal(rowsOf(saved)[1], "text: One.\n\nTw", cut);
    const closing = saved.messages.find((row) => row.kind === "meta");
    assert.equal(closing?.stopped, cut === "crash" ? undefined : true, cut);
  }
});

test("a kill costs only the newest words, and none is put back that the chat has", async (t) => {
  const clock = turnedClock();
  const app = agentsFor(t, { clock });
  const kept = join(app.host.dataDir, "unsaved-words");
  const tool: AgentEvent = { kind: "tool", name: "Read", detail: "a.ts" };
  const cases: [what: string, before: AgentEvent[], after: AgentEvent[], rows: string[]][] = [
    ["nothing was saved", [piece("One. "), piece("Two")], [], ["text: One. Two"]],
    [
      "a step came between",
      [piece("One."), tool, piece("Two")],
      [],
      ["text: One.", "tool: a.ts", "text: Two"],
    ],
    ["the block came since", [piece("One.")], [block("One."), tool], ["text: One.", "tool: a.ts"]],
    ["a part came since", [piece("One."), piece(" Two")], [block("One.")], ["text: One.", "text: Two"]],
  ];
  for (const [what, before, after, rows] of cases) {
    const chat = await app.newChat();
    let said = false;
    app.engine.next.push(async (agent) => {
      for (const event of before) await clock.turn(5).then(() => agent.tell(event));
      said = true;
      return untilStopped(agent);
    });
    const sending = app.zp.chatSend({ ...chat, text: "Go" });
    await until(() => said);
    await clock.turn(4000);
    await until(() => namesIn(kept).some((name) => name.endsWith(".json")));
    app.engine.last.tell(...after);
    await app.chats.saveAll();

    const restart = async () => {
      const restarted = openAgents(app.folder);
      await restarted.turns.startSteps?.recover?.["unsaved words"]?.();
      await restarted.close();
      return rowsOf({ messages: [...turnInOrder(onDisk(chat).messages)] });
    };
    const left = join(kept, readdirSync(kept)[0]!);
    const text = readFileSync(left);
    assert.deepEqual(await restart(), ["user: Go", ...rows], what);
    assert.deepEqual(readdirSync(kept), [], what);

    await app.zp.chatStop(chat);
    await sending;
    const ended = rowsOf({ messages: [...turnInOrder(onDisk(chat).messages)] });
    writeFileSync(left, text);
    assert.deepEqual(await restart(), ended, "the turn had ended");
  }
});

test("words wait for a project that is away at the start, and go with a chat that is deleted", async (t) => {
  const clock = turnedClock();
  const app = agentsFor(t, { clock });
  const chat = await app.newChat();
  app.engine.next.push((agent) => agent.tell(piece("One. Two")) ?? untilStopped(agent));
  const sending = app.zp.chatSend({ ...chat, text: "Go" });
  const kept = join(app.host.dataDir, "unsaved-words");
  await until(() => app.events.some(({ kind }) => kind === "delta"));
  await clock.turn(4000);
  await until(() => namesIn(kept).some((name) => name.endsWith(".json")));
  await app.chats.saveAll();
  const crashed = join(scratchFolder(t), "crashed");
  cpSync(app.folder, crashed, { recursive: true });
  await app.zp.chatStop(chat);
  await sending;
  await app.close();

  const [project, away] = [chat.repoPath, `${chat.repoPath}-away`];
  async function startWithoutProject() {
    rmSync(app.folder, { recursive: true });
    cpSync(crashed, app.folder, { recursive: true });
    renameSync(project, away);
    const restarted = openAgents(app.folder);
    await restarted.turns.startSteps?.recover?.["unsaved words"]?.();
    assert.equal(readdirSync(kept).length, 1);
    rmSync(project, { recursive: true });
    renameSync(away, project);
    return restarted;
  }
  const rows = () => rowsOf({ messages: [...turnInOrder(onDisk(chat).messages)] });

  const looked = await startWithoutProject();
  await looked.zp.chatProcesses(chat);
  await until(() => readdirSync(kept).length === 0);
  await until(() => looked.events.some(({ kind }) => kind === "message"));
  await looked.close();
  assert.deepEqual(rows(), ["user: Go", "text: One. Two"]);

  const sent = await startWithoutProject();
  sent.engine.next.push((agent) => agent.tell(block("Three.")) ?? { ok: true });
  await sent.zp.chatSend({ ...chat, text: "On" });
  assert.deepEqual(rows(), ["user: Go", "text: One. Two", "user: On", "text: Three.", "meta"]);
  await sent.close();

  await (await startWithoutProject()).close();
  const deleting = openAgents(app.folder);
  await deleting.zp.chatDelete(chat);
  await deleting.turns.startSteps?.recover?.["unsaved words"]?.();
  assert.deepEqual(readdirSync(kept), []);
  await deleting.close();
});

test("each word is saved once, and stands where it was said", async (t) => {
  const clock = turnedClock();
  const app = agentsFor(t, { clock });
  const tool: AgentEvent = { kind: "tool", name: "Read", detail: "a.ts" };
  const thought: AgentEvent = { kind: "delta", channel: "thinking", text: "Hm" };
  const again: AgentEvent = { kind: "retry", message: "Again" };
  const recovered: AgentEvent = { kind: "retry", message: "Again", recovered: true };
  const cases: [what: string, events: AgentEvent[], rows: string[]][] = [
    ["the CLI sends the cut block itself", [piece("On"), piece("e"), block("One")], ["text: One"]],
    ["the block holds more than was streamed", [piece("On"), block("One")], ["text: One"]],
    ["a second block was begun", [piece("One."), block("One."), piece("Tw")], ["text: One.", "text: Tw"]],
    ["the first block comes late", [piece("One."), piece(" Tw"), block("One.")], ["text: One.", "text: Tw"]],
    [
      "blocks wait for the end, across a step",
      [piece("One."), tool, piece("Tw")],
      ["text: One.", "tool: a.ts", "text: Tw"],
    ],
    ["a request is made again", [piece("On"), recovered, piece("One."), block("One.")], ["text: One."]],
    [
      "every request breaks off",
      [piece("On"), again, piece("On"), again, piece("One")],
      ["error: Again", "text: One"],
    ],
    ["a request is made again at once", [piece("On"), recovered, piece("One")], ["text: One"]],
    ["only the first says anything", [piece("On"), again, again], ["text: On", "error: Again"]],
    [
      "a message joins, and breaks the words off",
      [piece("One. Tw"), joined, piece("One. Two."), block("One. Two.")],
      ["text: One. Tw", "text: One. Two."],
    ],
    ["it was thinking", [thought], ["thinking: Hm"]],
    ["it had thought", [thought, { kind: "thinking", text: "Hm." }, piece(" \n")], ["thinking: Hm."]],
  ];
  for (const [what, events, rows] of cases) {
    const chat = await app.newChat();
    app.engine.next.push(async (agent) => {
      for (const event of events) await clock.turn(5).then(() => agent.tell(event));
      return { ok: false, outcome: "stopped" };
    });
    await app.zp.chatSend({ ...chat, text: "Go" });
    assert.deepEqual(
      rowsOf({ messages: [...turnInOrder(onDisk(chat).messages)] }),
      ["user: Go", ...rows, "meta"],
      what,
    );
  }
});

test("a window that opens in mid-turn is told each unsaved word once, whatever is on its way to the disk", async (t) => {
  const app = agentsFor(t);
  const chat = await app.newChat();
  app.engine.next.push(async (agent) => {
    agent.tell(piece("Looking."), { kind: "tool", name: "Read", detail: "a.ts" }, piece("Found"));
    await app.zp.chatCatchUp();
    agent.tell(block("Looking."), piece(" it."));
    await app.zp.chatCatchUp();
    await until(() => app.events.at(-1)?.kind === "delta");
    await app.zp.chatCatchUp();
    return untilStopped(agent);
  });
  const sending = app.zp.chatSend({ ...chat, text: "Go" });
  const told = () => app.events.filter(({ kind }) => kind === "streamed");
  await until(() => told().length === 3);
  const step = app.events.find((event) => event.kind === "message" && event.message?.kind === "tool");
  const id = step?.kind === "message" && step.message?.id;
  const before = { text: "Looking.\n\nFound", marks: [{ id, at: 10 }] };
  const event = { chatId: chat.chatId, kind: "streamed", thinking: "" };
  assert.deepEqual(told(), [
    { ...event, ...before },
    { ...event, ...before },
    { ...event, text: "Found it.", marks: [] },
  ]);

  await app.zp.chatStop(chat);
  await sending;
  await app.zp.chatCatchUp();
  assert.equal(told().length, 3, "nothing is told of a turn that is over");
});

test("no part of a secret is shown or saved, wherever a piece, a block or Stop cuts it", async (t) => {
  const app = agentsFor(t);
  const cut = "The key is sk-live-47";
  const cases: [what: string, beforeStop: AgentEvent[], afterStop: AgentEvent[], rows: string[]][] = [
    ["two pieces", [piece(cut), piece("11 now")], [], [`text: The key is ${MASK} now`]],
    ["Stop", [piece(cut)], [], ["text: The key is"]],
    ["Stop, and the CLI sends the cut block", [piece(cut)], [block(cut)], ["text: The key is"]],
    [
      "an earlier block comes between its pieces",
      [piece("One."), piece(" sk-li"), block("One."), piece("ve-4711 now")],
      [],
      ["text: One.", `text: ${MASK} now`],
    ],
    ["a message that joins", [piece(cut), joined, piece("Noted")], [], ["text: The key is", "text: Noted"]],
    ["it only looked like one", [piece("Yes"), block("Yes"), piece("No")], [], ["text: Yes", "text: No"]],
  ];
  for (const [what, beforeStop, afterStop, rows] of cases)
    await t.test(what, async () => {
      const chat = await app.newChat();
      await app.zp.envSet({ ...chat, name: "API_TOKEN", value: "sk-live-4711" });
      app.events.length = 0;
      app.engine.next.push((agent) => {
        agent.tell(...beforeStop);
        void app.turns.stop(chat);
        return agent.tell(...afterStop) ?? { ok: false, outcome: "stopped" };
      });
      await app.zp.chatSend({ ...chat, text: "Go" });
      assert.deepEqual(rowsOf(onDisk(chat)), ["user: Go", ...rows, "meta"]);
      assert.doesNotMatch(JSON.stringify(app.events), /sk-li|ve-47/);
    });
});

test("a chat is listed by how its turn ended, not by the row that was saved last", async (t) => {
  const app = agentsFor(t);
  for (const [events, result, lastKind] of [
    [[piece("One"), { kind: "error", message: "Boom" }], { ok: false, error: "Boom" }, "error"],
    [[block("One."), { kind: "retry", message: "Retrying" }], { ok: false, outcome: "stopped" }, "text"],
  ] as const) {
    const chat = await app.newChat();
    app.engine.next.push((agent) => agent.tell(...events) ?? result);
    await app.zp.chatSend({ ...chat, text: "Go" });
    assert.equal((await app.list()).find(({ id }) => id === chat.chatId)?.lastKind, lastKind);
  }
});
