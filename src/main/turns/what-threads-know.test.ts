/**
 * A paste, a file, a picked chat, notes and a plan, carried through all that can happen to a chat. What counts is what
 * the model has read in the thread that answers at the end: everything, and nothing twice.
 */
import assert from "node:assert/strict";
import { existsSync, writeFileSync } from "node:fs";
import { basename, join } from "node:path";
import { type TestContext, test } from "node:test";
import { scratchFolder } from "../../../test/folders.ts";
import { repository } from "../../../test/git.ts";
import { until } from "../../../test/until.ts";
import { createAttachments } from "../attachments/index.ts";
import { createContext } from "../context/index.ts";
import { createPlans } from "../plans/index.ts";
import { runPlanCommand } from "../plans/plan-command.ts";
import { reviewsBeside } from "../review/reviews.fixture.ts";
import { CODEX, given, OPUS, onDisk, openAgents, type Script, untilStopped } from "./agents.fixture.ts";
import type { TurnParticipant } from "./index.ts";

const SPEC = "The button is green.\n".repeat(12);
const REPORT = { text: "A helper has finished.", origin: "agents", adopt: true } as const;

interface Made {
  /** What each thread's agent has read. */
  prompts: { sessionId: string; prompt: string }[];
  /** Holds every turn up while it gets ready. */
  held?: Promise<void>;
}

/** The domains that have a say in what an agent reads, in the app's order. Opening the same folder again is a restart. */
function openApp(folder: string, made: Made) {
  const app = openAgents(folder);
  const context = createContext(app.host, app);
  const plans = createPlans(app.rooms);
  const reviews = reviewsBeside(app);
  const slow: TurnParticipant = { name: "slow", begin: () => ({ prepare: () => made.held }) };
  const { briefing, chatNotes, ...others } = app.turns.participants;
  app.turns.setParticipants([
    plans.participant,
    briefing,
    context.participants.note,
    chatNotes,
    ...Object.values(others),
    reviews.participant,
    context.participants.keeper,
    slow,
  ]);
  for (const room of [context, createAttachments(app.host, app)]) room.operations?.(app.registry);

  app.engine.usual = (agent) => {
    const { lean, keptFor = "" } = agent.options;
    if (lean) return agent.tell({ kind: "text", text: "## Goal\nBuild it." });
    const sessionId = agent.options.sessionId || `thread-${made.prompts.length}`;
    made.prompts.push({ sessionId, prompt: agent.prompt });
    agent.tell({ kind: "session", sessionId });
    // Each turn goes on with the plan, so that it never counts as given up.
    const file = join(app.repoPath, ".tamsel", "plans", `${keptFor}.json`);
    const args = existsSync(file) ? ["start", "2"] : ["set", "Dig holes", "Water", "Weed"];
    const done = runPlanCommand(args, { TAMSEL_PLAN_FILE: file }, Date.now());
    assert.ok(done.ok, done.text);
    const result = { kind: "tool-result", toolUseId: "", text: "", usage: null, launched: false } as const;
    return agent.tell({ kind: "tool", name: "Bash", detail: "tamsel-plan" }, result, {
      kind: "text",
      text: "Done.",
    });
  };
  return app;
}

async function openChat(t: TestContext, fields = {}) {
  const folder = scratchFolder(t);
  const made: Made = { prompts: [] };
  let app = openApp(folder, made);
  t.after(() => app.close());
  repository(app.repoPath);

  const earlier = await app.newChat();
  await app.zp.chatSend({ ...earlier, text: "Plan the garden" });
  const address = await app.newChat(fields);
  await app.zp.chatSetContext({ ...address, contextChatIds: [earlier.chatId] });
  await app.zp.chatSetNotes({ ...address, notes: "Roses first" });
  const { path } = given(await app.zp.savePastedText(SPEC));
  const file = join(folder, "sketch.pdf");
  writeFileSync(file, "PDF");
  made.prompts.length = 0;

  return {
    address,
    made,
    file,
    paste: path,
    app: () => app,
    /** What the composer makes of words with a file and a paste. */
    ask(script?: Script) {
      if (script) app.engine.next.push(script);
      const token = "[Pasted text #1 +12 lines]";
      return app.zp.chatSend({
        ...address,
        text: `${file}\n\nBuild it ${token.slice(0, -1)}, file: ${path}]`,
        display: `Build it ${token}`,
        attachments: [file, path].map((each) => ({ path: each, name: basename(each) })),
      });
    },
    async say(text: string, coderChoiceId = onDisk(address).coderChoiceId) {
      const outcome = await app.zp.chatSend({ ...address, text, settings: { coderChoiceId } });
      await until(() => !app.turns.isWorking(address.chatId));
      return outcome;
    },
    /** All that the model has read in the thread that answered last. */
    read(): string {
      const { sessionId } = onDisk(address);
      const own = made.prompts.filter((read) => read.sessionId === sessionId);
      return own.map(({ prompt }) => prompt).join("\n\n");
    },
    async restart() {
      await app.close();
      app = openApp(folder, made);
    },
  };
}

type Pc = Awaited<ReturnType<typeof openChat>>;

async function stopAtStart(pc: Pc, script: Script): Promise<void> {
  const { engine, zp } = pc.app();
  const before = engine.agents.length;
  const turn = pc.ask(script);
  await until(() => engine.agents.length > before && engine.last.prompt);
  await zp.chatStop(pc.address);
  assert.equal((await turn).stopped, true);
}

const JOURNEYS: Record<string, (pc: Pc) => Promise<unknown>> = {
  "no trouble": (pc) => pc.ask(),
  async "a correction of a later message"(pc) {
    await pc.ask();
    await pc.say("Make it red");
    const { messages } = onDisk(pc.address);
    const { id } = messages.findLast(({ role }) => role === "user")!;
    given(await pc.app().zp.chatRewind({ ...pc.address, messageId: id }));
  },
  async "another agent"(pc) {
    await pc.ask();
    await pc.say("Go on", CODEX);
  },
  async "another agent and back"(pc) {
    await pc.say("Hello", CODEX);
    await pc.say("Hello", OPUS);
    await pc.say("Hello", CODEX);
    await pc.ask();
    await pc.say("Go on", OPUS);
  },
  async "a compaction"(pc) {
    await pc.ask();
    for (const text of ["Two", "Three", "Four"]) await pc.say(text);
    assert.equal(given(await pc.app().zp.chatCompactNow(pc.address)).status, "swapped");
    const writer = pc.app().engine.agents.findLast(({ options }) => options.lean)!;
    assert.ok(
      writer.prompt.includes("The button is green."),
      "the note's writer reads the paste's own words",
    );
  },
  async "a restart"(pc) {
    await pc.ask();
    await pc.restart();
  },
  async "a thread that the CLI has lost"(pc) {
    await pc.ask();
    pc.app().engine.next.push(() => ({ ok: false, outcome: "session-lost", error: "Gone." }));
  },
  async "Stop while the turn gets ready"(pc) {
    pc.made.held = new Promise(() => {});
    const turn = pc.ask();
    await until(() => onDisk(pc.address).messages.length > 0);
    await pc.app().zp.chatStop(pc.address);
    await turn;
    pc.made.held = undefined;
  },
  "Stop while the CLI starts": (pc) => stopAtStart(pc, untilStopped),
  "Stop before the first word": (pc) =>
    stopAtStart(pc, (agent) => agent.tell({ kind: "session", sessionId: "mute" }) ?? untilStopped(agent)),
  "a CLI that doesn't start": (pc) => pc.ask(() => ({ ok: false, error: "No such program." })),
  "a lost login": (pc) =>
    pc.ask((agent) => {
      agent.tell({ kind: "text", text: "Not logged in · Please run /login" });
      return { ok: false, error: "Code 1" };
    }),
  async "an answer beside work with other rights"(pc) {
    await pc.say("Start the server");
    pc.app().engine.heldOtherwise.add(pc.address.chatId);
    await pc.ask();
    pc.app().engine.heldOtherwise.clear();
  },
  async "a command to another agent, which is told nothing else"(pc) {
    await pc.ask();
    pc.app().engine.next.push((agent) =>
      agent.tell(
        { kind: "command" },
        { kind: "session", sessionId: "compacted" },
        { kind: "text", text: "Nothing to compact." },
      ),
    );
    given(await pc.say("/compact", CODEX));
  },
  async "a background report"(pc) {
    await pc.ask();
    pc.app().engine.adoptable.add(pc.address.chatId);
    given(await pc.app().turns.send({ ...pc.address, ...REPORT }, "background_continuation"));
  },
  async "a stopped message, and then a background report"(pc) {
    await pc.say("Hello");
    await stopAtStart(pc, untilStopped);
    pc.app().engine.adoptable.add(pc.address.chatId);
    given(await pc.app().turns.send({ ...pc.address, ...REPORT }, "background_continuation"));
  },
};

for (const [name, travel] of Object.entries(JOURNEYS))
  test(`after ${name}, the model has read all that the user gave, and once`, async (t) => {
    const pc = await openChat(t);
    await travel(pc);
    given(await pc.say("And now?"));
    given(await pc.say("Thanks"));
    const read = pc.read();
    const told = Object.fromEntries(
      Object.entries({
        paste: pc.paste,
        file: pc.file,
        "picked chat": "# Plan the garden",
        notes: "Roses first",
        words: "Build it",
      }).map(([fact, words]) => [fact, read.split(words).length - 1]),
    );
    assert.deepEqual(told, { paste: 1, file: 1, "picked chat": 1, notes: 1, words: 1 }, read);
    assert.match(read, /next is step 1 "Dig holes"|- \[ \] Dig holes/);
  });

test("a thread that comes back after a long time hears the notes and the rest, like a fresh one", async (t) => {
  const pc = await openChat(t);
  await pc.ask();
  await pc.say("Meanwhile", CODEX);
  for (let at = 0; at < 40; at++)
    pc.app().chats.appendMessage(pc.address, {
      role: "assistant",
      kind: "text",
      text: `<${at}>`.padEnd(1900, "x"),
    });
  await pc.say("And you?", CODEX);
  given(await pc.say("Go on", OPUS));
  const { prompt } = pc.made.prompts.at(-1)!;
  assert.match(prompt, /went on for a while with another agent.*## Goal\nBuild it\..*Go on$/s);
  assert.ok(prompt.length < 10_000);
  const { prompt: next } = (await pc.say("Next")) && pc.made.prompts.at(-1)!;
  assert.doesNotMatch(next, /Build it/);
});

test("a message of a file alone is handed over, and so is what the reviewer has to know of a paste", async (t) => {
  const pc = await openChat(t, { reviewerChoiceId: CODEX });
  const { zp, engine } = pc.app();
  const work = engine.usual;
  engine.usual = (agent) => {
    if (agent.options.noTools) return agent.tell({ kind: "text", text: '{"status":"APPROVED","issues":[]}' });
    writeFileSync(join(pc.address.repoPath, "button.css"), agent.prompt);
    return work(agent);
  };
  await pc.ask();
  const reviewer = await until(() => engine.agents.find(({ prompt }) => prompt.includes("peer review")));
  assert.match(reviewer.prompt, /\[Pasted text #1 \+12 lines\]\nThe button is green\./);

  const only = join(pc.address.repoPath, "only.pdf");
  writeFileSync(only, "PDF");
  const attachments = [{ path: only, name: "only.pdf" }];
  given(await zp.chatSend({ ...pc.address, text: only, display: "", attachments }));
  given(await pc.say("And now?", CODEX));
  assert.ok(pc.read().includes(`[Attached file: ${only}]`));
});
