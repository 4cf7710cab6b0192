import assert from "node:assert/strict";
import { execFileSync } from "node:child_process";
import { mkdirSync, readdirSync, readFileSync, renameSync, rmdirSync, rmSync, symlinkSync } from "node:fs";
import { join } from "node:path";
import { DatabaseSync } from "node:sqlite";
import { type TestContext, test } from "node:test";
import { turnedClock } from "../../../test/clock.ts";
import { git, repository } from "../../../test/git.ts";
import { until } from "../../../test/until.ts";
import type { ChatAddress } from "../../common/contract/records/chat.ts";
import type { BackendRequester } from "../backend/index.ts";
import type { Clock } from "../base/clock.ts";
import { writeWhole } from "../base/files/whole-file.ts";
import { agentsFor, CODEX, given, OPUS, type Script } from "../turns/agents.fixture.ts";
import { runMemoryCommand } from "./commands/memory-command.ts";
import { addMemory, storeLesson } from "./memory.fixture.ts";
import { createProjectMemories } from "./project-memory.ts";
import { DIMENSION } from "./recall/embeddings.ts";
import { activeEntries, getEntry, listEntries, setStatus } from "./store/lessons.ts";
import { memoryOf } from "./store/place.ts";
import { listTasks, recordTasks } from "./store/tasks.ts";
import { upkeep } from "./store/upkeep.ts";

const LESSON = "Deploy the staging server with pnpm, never with npm.";
const FITS = "How do I deploy the staging server?";

function open(t: TestContext, request?: BackendRequester, clock?: Clock) {
  const app = agentsFor(t, { clock });
  const { usual } = app.engine;
  const pass = { play: (() => undefined) as Script };
  app.engine.usual = (agent) => (agent.options.lean ? pass.play(agent) : usual(agent));
  return {
    ...app,
    ...addMemory(app, request),
    pass,
    chatOn: (coderChoiceId = OPUS) => app.newChat({ coderChoiceId, branchSlug: "main" }),
    passes: () => app.engine.agents.filter(({ options }) => options.lean),
    /** Answers what the agent was sent. */
    async say(chat: ChatAddress, text: string): Promise<string> {
      given(await app.zp.chatSend({ ...chat, text }));
      await until(() => !app.turns.isWorking(chat.chatId));
      return app.engine.agents.findLast(({ options }) => !options.lean)!.prompt;
    },
    retrievalOf(chat: ChatAddress) {
      return app.chats.readChat(chat)?.messages.findLast((row) => row.role === "user")?.memoryRetrieval;
    },
  };
}

/** Enough work for a pass. */
const editsAFile: Script = (agent) => {
  for (const name of ["Read", "Read", "Bash", "Bash", "Edit"])
    agent.tell({ kind: "tool", name, detail: "deploy.sh" });
};
const answers =
  (answer: object): Script =>
  (agent) =>
    agent.tell({ kind: "text", text: `Here it is: ${JSON.stringify(answer)}` });
const lesson = (text: string, proof: string, more = {}) => ({
  kind: "correction",
  text,
  proof,
  confidence: 0.9,
  ...more,
});

test("what the user writes in Shared memory reaches every new thread once, whatever the message", async (t) => {
  const app = open(t);
  const { repoPath } = app;
  const rules = ["Never push to main without asking me first", "No tabs"];
  const write = (updates: object, more = {}) => app.zp.writeMemory({ repoPath, updates, ...more });
  given(await write({ rules }));
  const chat = await app.chatOn();
  const heard = async (on: ChatAddress, text: string) => {
    const prompt = await app.say(on, text);
    return [...rules, "Answer in German"].filter((rule) => prompt.includes(rule));
  };
  assert.deepEqual(await heard(chat, "Good morning"), rules);
  assert.deepEqual(await heard(chat, "And now push it to main"), []);
  given(await write({ conventions: ["Answer in German"] }));
  assert.deepEqual(await heard(chat, "Go on"), ["Answer in German"]);
  given(await write({ rules: [] }, { removed: { rules: [rules[0]] } }));
  assert.deepEqual(await heard(await app.chatOn(CODEX), "Hello"), ["No tabs", "Answer in German"]);

  given(await write({ goal: "Payments go through Stripe checkout sessions only" }, { branchSlug: "pay" }));
  given(await app.zp.graduateMemory({ repoPath, branchSlug: "pay" }));
  assert.match(
    await app.say(await app.chatOn(), "How do payments use Stripe checkout?"),
    /Stripe checkout sessions only/,
  );
});

test("a running chat is told the user's new rules as the user's, and which ones are taken back", async (t) => {
  const app = open(t);
  const change = (added: string[], gone: string[] = []) =>
    app.zp.writeMemory({ repoPath: app.repoPath, updates: { rules: added }, removed: { rules: gone } });
  const [tabs, push] = ["No tabs", "Never push"];
  given(await change([tabs]));
  const chat = await app.chatOn();
  await app.say(chat, "Hello");
  const heading = "=== WRITTEN BY THE USER FOR EVERY AGENT HERE: FOLLOW IT ===";
  const steps: [added: string[], gone: string[], told: string][] = [
    [[push], [], `${heading}\n• ${push}`],
    [[], [tabs], `${heading}\nThe user has taken lines back. From now on only these hold:\n• ${push}`],
    [[tabs], [], `${heading}\n• ${tabs}`],
    [[], [tabs, push], `${heading}\nThe user has taken all lines back. None holds any more.`],
  ];
  for (const [added, gone, told] of steps) {
    given(await change(added, gone));
    assert.equal((await app.say(chat, "Go on")).split("\n\n")[1], told);
    assert.equal(await app.say(chat, "Go on"), "Go on");
  }
});

test("many long rules reach a thread over several messages, each of them once", async (t) => {
  const app = open(t);
  const rules = Array.from({ length: 20 }, (_, at) => `Rule ${at}:${" word".repeat(300)}`);
  given(await app.zp.writeMemory({ repoPath: app.repoPath, updates: { rules } }));
  const chat = await app.chatOn();
  const prompts: string[] = [];
  while (prompts.at(-1) !== "Go on" && prompts.length < 20) prompts.push(await app.say(chat, "Go on"));
  assert.ok(prompts.every((prompt) => prompt.length < 9000));
  const told = prompts.flatMap((prompt) => prompt.match(/Rule \d+/g) ?? []);
  assert.deepEqual(
    told,
    rules.map((rule) => rule.split(":")[0]),
  );
});

test("a correction is filed with its proof, and reaches another CLI's chat once, and only when it fits", async (t) => {
  const app = open(t);
  writeWhole(join(app.repoPath, "deploy.sh"), "");
  app.engine.next.push(editsAFile);
  app.pass.play = answers({
    lessons: [
      lesson(LESSON, "“We  use PNPM here, it’s the rule ... x”", { files: ["deploy.sh", "invented.ts"] }),
      lesson("Nobody said this at all.", "a quote that is nowhere"),
      lesson("A proof that is too short.", "we use pnpm"),
      lesson("A guess of the model's.", "we use pnpm here, it's the rule", { confidence: 0.59 }),
    ],
    tasks: [{ title: "Mend the deploy", summary: "It uses pnpm now." }],
  });
  await app.say(await app.chatOn(), "No, we use pnpm here, it's the rule.");
  const place = await memoryOf(app.repoPath);
  const [stored, ...others] = await listEntries(place, ["active"], 9);
  assert.deepEqual([stored?.text, stored?.files, others], [LESSON, ["deploy.sh"], []]);
  assert.deepEqual(
    (await listTasks(place, 9)).map(({ files, cli }) => [files, cli]),
    [[["deploy.sh"], "claude"]],
  );

  const change = { repoPath: app.repoPath, branch: "main", request: "Tidy up", files: ["deploy.sh"] };
  assert.match(await app.memory.reviewContext(change), /never with npm.*PAST TASKS.*Mend the deploy/s);

  const chat = await app.chatOn(CODEX);
  assert.match(await app.say(chat, "Good morning"), /^Shared memory for this project(?!.*pnpm)/s);
  app.engine.next.push(() => ({ ok: false, error: "Crashed" }));
  await app.zp.chatSend({ ...chat, text: FITS });
  assert.match(
    await app.say(chat, FITS),
    /^Shared memory added.*\n\n=== PROJECT MEMORY.*\n• \[correction m-\w+\] Deploy.*\n\n---\n\nHow/,
  );
  assert.deepEqual(app.retrievalOf(chat)?.selected, [
    { id: stored?.id, reason: "words", cosine: null, lexicalRank: 1, included: true },
  ]);
  assert.equal(await app.say(chat, FITS), FITS);
  assert.equal((await getEntry(place, stored!.id))?.uses, 1);
  assert.deepEqual([app.passes().length, app.faults], [1, []]);
});

test("a talk without edits is learnt from, also in a script without blanks", async (t) => {
  const app = open(t);
  const chat = await app.chatOn();
  const proof = "价格都用分存，别用浮点数";
  app.pass.play = answers({ lessons: [lesson("价格以分存储", proof, { kind: "decision" })] });
  for (let turn = 0; turn < 5; turn++) {
    app.engine.next.push((agent) => agent.tell({ kind: "tool", name: "Read", detail: "price.ts" }));
    await app.say(
      chat,
      `我看了支付模块，有三个地方用到价格。${proof}，因为测试会比较总数，小数的误差会让它失败。`.repeat(2),
    );
  }
  const stored = await listEntries(await memoryOf(app.repoPath), ["active"], 9);
  assert.deepEqual(
    stored.map(({ text }) => text),
    ["价格以分存储"],
  );
});

test("what is said during a pass is read after it, and so is what a failed pass had", async (t) => {
  const app = open(t);
  const chat = await app.chatOn();
  const slow = Promise.withResolvers<undefined>();
  app.pass.play = () => slow.promise;
  for (const text of ["First", "Second"]) {
    app.engine.next.push(editsAFile);
    given(await app.zp.chatSend({ ...chat, text }));
    await until(() => app.passes().length === 1);
  }
  app.pass.play = () => ({ ok: false, error: "Overloaded" });
  slow.resolve(undefined);
  await until(() => !app.turns.isWorking(chat.chatId));
  await app.say(chat, "Third");
  const read = app.passes().map(({ prompt }) => prompt.match(/(?<=^User: ).*/gm)?.join());
  assert.deepEqual(read, ["First", "Second", "Second,Third"]);
});

test("after a pass that ran out of time, chats on that model try none for an hour", async (t) => {
  const clock = turnedClock();
  const app = open(t, undefined, clock);
  app.pass.play = () => ({ ok: false, outcome: "failed", failure: "time-limit", error: "timeout" });
  const [slow, another, other] = [await app.chatOn(), await app.chatOn(), await app.chatOn(CODEX)];
  const passesAfter = async (chat: ChatAddress) => {
    app.engine.next.push(editsAFile);
    await app.say(chat, "Go on");
    return app.passes().length;
  };
  const inTurn = [await passesAfter(slow), await passesAfter(slow), await passesAfter(another)];
  assert.deepEqual([...inTurn, await passesAfter(other)], [1, 1, 1, 2]);
  await clock.turn(60 * 60_000);
  assert.equal(await passesAfter(slow), 3);
});

test("a pass retires only lessons that it was shown", async (t) => {
  const app = open(t);
  const [shown, hidden] = [
    await storeLesson(app.repoPath, LESSON),
    await storeLesson(app.repoPath, "Fonts load lazily."),
  ];
  const proof = "staging takes yarn now";
  app.pass.play = answers({
    lessons: [
      lesson("Staging takes yarn.", proof, { action: "disproves", id: shown }),
      lesson("Fonts load at once.", proof, { action: "replaces", id: hidden }),
    ],
  });
  app.engine.next.push(editsAFile);
  await app.say(await app.chatOn(), proof);
  const place = await memoryOf(app.repoPath);
  assert.deepEqual(
    [(await getEntry(place, shown))?.status, (await getEntry(place, hidden))?.status],
    ["archived", "active"],
  );
});

test("a note that the user corrects by one word gives way to the correction", async (t) => {
  const app = open(t);
  const old = await storeLesson(app.repoPath, "The heroine of the novel is called Eva Lindner.");
  const proof = "She is called Ada, not Eva";
  const text = "The heroine of the novel is called Ada Lindner.";
  app.pass.play = answers({ lessons: [lesson(text, proof, { kind: "trap", action: "disproves", id: old })] });
  app.engine.next.push(editsAFile);
  await app.say(await app.chatOn(), proof);
  const active = await listEntries(await memoryOf(app.repoPath), ["active"], 9);
  assert.deepEqual(
    active.map((entry) => entry.text),
    [text],
  );
});

test("with vectors from the backend a paraphrase finds its lesson, in a message and in the command's search", async (t) => {
  const vectorOf = (text: string) =>
    Buffer.from(new Float32Array(DIMENSION).with(/deploy|ship/i.test(text) ? 0 : 1, 1).buffer).toString(
      "base64",
    );
  let model: string | undefined;
  const app = open(t, async (_method, _path, body) => ({
    status: 200,
    data: { ok: true, model, vectors: (body as { texts: string[] }).texts.map(vectorOf) },
  }));
  await storeLesson(app.repoPath, LESSON);
  const chat = await app.chatOn();
  assert.doesNotMatch(await app.say(chat, "Ship it"), /pnpm/);
  assert.doesNotMatch(await app.say(chat, "Hello"), /pnpm/);
  assert.match(await app.say(chat, "Ship it"), /pnpm/);
  assert.match(
    JSON.stringify(await app.memory.command.socket?.answer({ op: "search", query: "ship" }, chat)),
    /"semantic":true.*pnpm/,
  );
  model = "another";
  await app.say(chat, "Ship it");
  assert.deepEqual(
    [app.retrievalOf(chat)?.mode, app.retrievalOf(chat)?.fallbackReason],
    ["words", "model-mismatch"],
  );
});

const SPOILT: Record<string, (repoPath: string, folder: string) => unknown> = {
  async "a cloned database"(repoPath) {
    await storeLesson(repoPath, LESSON);
    execFileSync("sh", ["-c", "git init -q && git add -f .tamsel/memory"], { cwd: repoPath });
  },
  "a database whose view never ends"(_, folder) {
    mkdirSync(folder, { recursive: true });
    const db = new DatabaseSync(join(folder, "memory.db"));
    db.exec(`PRAGMA user_version = 1;
      CREATE VIEW meta AS WITH RECURSIVE n(key) AS (SELECT 1 UNION ALL SELECT key + 1 FROM n) SELECT key FROM n`);
    db.close();
  },
  "a linked folder"(repoPath, folder) {
    writeWhole(join(repoPath, "..", "elsewhere", "mine.txt"), "Mine");
    mkdirSync(join(folder, ".."), { recursive: true });
    symlinkSync(join(repoPath, "..", "elsewhere"), folder);
  },
  "a linked database"(repoPath, folder) {
    writeWhole(join(repoPath, "empty"), "");
    mkdirSync(folder, { recursive: true });
    symlinkSync(join(repoPath, "empty"), join(folder, "memory.db"));
  },
};

for (const [name, spoil] of Object.entries(SPOILT))
  test(`${name} costs the turn nothing, and is not written`, {
    skip: process.platform === "win32",
  }, async (t) => {
    const app = open(t);
    const folder = join(app.repoPath, ".tamsel", "memory");
    await spoil(app.repoPath, folder);
    const contents = () =>
      readdirSync(folder)
        .filter((file) => file !== "extract")
        .map((file) => [file, readFileSync(join(folder, file), "latin1")]);
    const before = contents();
    assert.match(await app.say(await app.chatOn(), FITS), /^(?!.*pnpm).*server\?$/s);
    const recorded = await runMemoryCommand(["trap", "Something to learn", "--proof=x"], {}, app.repoPath);
    assert.deepEqual([recorded.ok, contents(), app.faults], [false, before, []]);
  });

test("no secret reaches memory, from the command, a pass or the dialog", async (t) => {
  const app = open(t);
  const { repoPath } = app;
  const variable = "a variable's value";
  const token = "sk-0123456789abcdef";
  const secret = `${variable} or ${token}`;
  given(
    await app.zp.envSet({
      worktreeId: "",
      repoPath,
      name: "API_KEY",
      value: variable,
      secret: true,
    }),
  );
  app.engine.next.push(editsAFile);
  app.pass.play = answers({
    lessons: [lesson(`The key is ${secret}.`, "this is what we sign in with")],
    tasks: [{ title: "Sign in", details: secret }],
  });
  await app.say(await app.chatOn(), `${secret}: this is what we sign in with`);
  const env = app.engine.agents[0]?.options.env ?? {};
  given(await runMemoryCommand(["trap", `Curl wants ${secret} quoted`, `--proof=${secret}`], env, repoPath));
  given(await runMemoryCommand(["goal", secret], env, repoPath));
  given(await app.zp.writeMemory({ repoPath, updates: { rules: [`Rotate ${variable} monthly`] } }));

  assert.equal((await listEntries(await memoryOf(repoPath), ["active"], 9)).length, 3);
  const files = readdirSync(join(repoPath, ".tamsel", "memory"), { recursive: true, withFileTypes: true });
  for (const file of files.filter((entry) => entry.isFile())) {
    const content = readFileSync(join(file.parentPath, file.name), "latin1");
    for (const word of [variable, token]) assert.ok(!content.includes(word), `${word} in ${file.name}`);
  }
});

test("a rule from the dialog reaches agents until it is deleted, and a damaged note is set aside", async (t) => {
  const app = open(t);
  const { repoPath } = app;
  const folder = join(repoPath, ".tamsel", "memory");
  writeWhole(join(folder, "global.json"), "{ half");
  given(await app.zp.writeMemory({ repoPath, updates: { rules: [LESSON, "Added meanwhile"] } }));
  assert.ok(readdirSync(folder).some((name) => name.startsWith("global.json.damaged")));
  assert.match(await app.say(await app.chatOn(), FITS), /pnpm/);
  const saved = given(
    await app.zp.writeMemory({ repoPath, updates: { rules: [] }, removed: { rules: [LESSON] } }),
  );
  assert.deepEqual(saved.global.rules, ["Added meanwhile"]);
  assert.doesNotMatch(await app.say(await app.chatOn(), FITS), /pnpm/);
  assert.deepEqual(await listEntries(await memoryOf(repoPath), ["legacy"], 9), []);
});

test("a damaged database costs the turn nothing, and is set aside for the next rule", async (t) => {
  const app = open(t);
  const { repoPath } = app;
  const folder = join(repoPath, ".tamsel", "memory");
  const damaged = "no database".repeat(500);
  writeWhole(join(folder, "memory.db"), damaged);
  assert.doesNotMatch(await app.say(await app.chatOn(), FITS), /pnpm/);
  assert.equal(readFileSync(join(folder, "memory.db"), "utf8"), damaged);
  given(await app.zp.writeMemory({ repoPath, updates: { rules: [LESSON] } }));
  assert.match(await app.say(await app.chatOn(), FITS), /pnpm/);
  const kept = readdirSync(folder).filter((name) => name.startsWith("memory.db.damaged-"));
  assert.deepEqual(
    [kept.map((name) => readFileSync(join(folder, name), "utf8")), app.faults],
    [[damaged], []],
  );
});

test("the user's rules outlast a damaged database, and can be searched again", async (t) => {
  const app = open(t);
  const { repoPath } = app;
  given(await app.zp.writeMemory({ repoPath, updates: { rules: [LESSON] } }));
  writeWhole(join(repoPath, ".tamsel", "memory", "memory.db"), "no database".repeat(500));
  assert.match(await app.say(await app.chatOn(), "Good morning"), /pnpm/);
  const place = await memoryOf(repoPath);
  await until(async () => (await listEntries(place, ["active"], 9)).some(({ text }) => text === LESSON));
});

test("a save that the memory refuses changes nothing, and the next try reaches agents", async (t) => {
  const app = open(t);
  const { repoPath } = app;
  const save = (updates: string[], removed: string[] = []) =>
    app.zp.writeMemory({ repoPath, updates: { rules: updates }, removed: { rules: removed } });
  given(await save([LESSON]));
  const database = join(repoPath, ".tamsel", "memory", "memory.db");
  renameSync(database, `${database}.away`);
  mkdirSync(database);
  const newer = "Deploy the staging server with yarn from now on.";
  assert.match(((await save([newer], [LESSON])) as { error: string }).error, /nothing was saved/);
  assert.deepEqual(given(await app.zp.readMemory({ repoPath })).global.rules, [LESSON]);

  rmdirSync(database);
  renameSync(`${database}.away`, database);
  given(await save([newer], [LESSON]));
  const told = await app.say(await app.chatOn(), FITS);
  assert.deepEqual([told.includes("yarn"), told.includes("pnpm")], [true, false]);
});

test("the user's rules stay in force as typed, however alike and however long unused", async (t) => {
  const { repoPath, zp, host } = open(t);
  const rules = ["Run the staging web server on port 3000", "Run the staging mail server on port 3000"];
  given(await zp.writeMemory({ repoPath, updates: { rules } }));
  const place = await memoryOf(repoPath);
  await upkeep(place, [], host.clock.now() + 365 * 24 * 60 * 60_000);
  assert.deepEqual(
    new Set((await listEntries(place, ["active"], 9)).map(({ text }) => text)),
    new Set(rules),
  );
});

test("what was learnt about a branch's files is in force again once the branch is back", async (t) => {
  const { host, projects, repoPath } = open(t);
  const clock = turnedClock();
  const memories = createProjectMemories(
    { ...host, clock },
    { git: projects.git, request: async () => ({ status: 0 }) },
  );
  repository(repoPath);
  git(repoPath, "checkout", "-b", "deploy");
  writeWhole(join(repoPath, "deploy.sh"), "pnpm run deploy");
  git(repoPath, "add", "deploy.sh");
  git(repoPath, "commit", "-m", "Deploy");
  await storeLesson(repoPath, LESSON, { files: ["deploy.sh"] }, clock.now());
  const place = await memoryOf(repoPath);
  const inForceAfter = async (...change: string[]) => {
    git(repoPath, ...change);
    await clock.turn(20 * 24 * 60 * 60_000);
    await memories.maintain(repoPath);
    return (await activeEntries(place)).length;
  };
  assert.equal(await inForceAfter("checkout", "main"), 0);
  assert.equal(await inForceAfter("merge", "deploy"), 1);

  const [{ id } = { id: "" }] = await activeEntries(place);
  await setStatus(place, id, "needs_check", "The script is gone.", clock.now());
  assert.equal(await inForceAfter("checkout", "deploy"), 0);
});

test("a branch is offered for notes once an agent has worked on it, and in a plain folder none is", async (t) => {
  const app = open(t);
  const { repoPath } = app;
  const branches = async () =>
    given(await app.zp.readMemory({ repoPath })).branches.map(({ branch, agentName }) => [branch, agentName]);
  await app.say(await app.newChat({ branchSlug: "main", agentName: "Ada" }), "Hi");
  assert.deepEqual(await branches(), []);
  execFileSync("git", ["init", "--quiet", repoPath]);
  await app.say(await app.newChat({ branchSlug: "main", agentName: "Untitled" }), "Hi");
  await until(async () => (await branches()).length > 0);
  await app.say(await app.newChat({ branchSlug: "main", agentName: "Ada" }), "Hi");
  await until(async () => (await branches())[0]?.[1] === "Ada");
  assert.deepEqual(await branches(), [["main", "Ada"]]);
});

test("a Planner, which can't search, is told of the earlier work that fits, and of the search once it builds", async (t) => {
  const app = open(t);
  const source = { agentName: "Ada", cli: "claude", model: "", sessionId: "", branch: "main" };
  const done = { status: "done" as const, summary: "", details: "", files: [] };
  const titles = ["Halved the checkout delay", "Drew a logo", "Moved the docs", "Sorted the tests"];
  for (const [at, title] of titles.entries())
    await recordTasks(await memoryOf(app.repoPath), [{ ...done, id: "", title }], source, at);
  const chat = await app.chatOn();
  const ask = async (mode: string) => {
    given(await app.zp.chatSend({ ...chat, text: "When did we mend the checkout?", settings: { mode } }));
    await until(() => !app.turns.isWorking(chat.chatId));
    const { prompt } = app.engine.agents.findLast(({ options }) => !options.lean)!;
    return [...titles, "tamsel-memory tasks <words>"].filter((words) => prompt.includes(words));
  };
  assert.deepEqual(await ask("planner"), [titles[0], ...titles.slice(2)]);
  assert.deepEqual(await ask("build"), ["tamsel-memory tasks <words>"]);
});

test("other agents hear of a branch's goal until it is graduated", async (t) => {
  const app = open(t);
  const { repoPath } = app;
  const env = {
    TAMSEL_MEMORY_REPO: repoPath,
    TAMSEL_MEMORY_BRANCH: "../Feature/Auth",
    TAMSEL_AGENT_NAME: "Ada",
  };
  await runMemoryCommand(["goal", "Mend", "the login"], env, repoPath);
  assert.match(
    await app.say(await app.chatOn(), "Hi"),
    /Agent Ada on feature\/auth:\n {2}Working on: Mend the login/,
  );
  await app.zp.graduateMemory({ repoPath, branchSlug: "feature/auth" });
  const again = given(await app.zp.graduateMemory({ repoPath, branchSlug: "feature/auth" }));
  assert.deepEqual(again.global.graduatedDecisions, ["Landed on branch feature/auth: Mend the login"]);
  assert.doesNotMatch(await app.say(await app.chatOn(), "Hi"), /Ada/);
});

test("Claude in a terminal finds the hook in its folder once, beside the user's own, and unreadable settings stay", async (t) => {
  const app = open(t);
  const { repoPath } = app;
  const file = join(repoPath, ".claude", "settings.local.json");
  const place = { repoPath, agentName: "Ada", useWorktree: false, coderChoiceId: OPUS };
  const prepared = given(await app.projects.prepareSession(place));
  const start = () => app.memory.openSession({ ...prepared, id: "terminal-1", loginId: "", login: {} });
  writeWhole(file, "{ half");
  await start();
  assert.equal(readFileSync(file, "utf8"), "{ half");
  const hooks = [{ command: "lint" }, { command: "old/quenbar-memory-hook" }];
  writeWhole(file, JSON.stringify({ model: "mine", hooks: { PostToolUse: [{ hooks }] } }));
  await start();
  await start();
  assert.deepEqual(readFileSync(file, "utf8").match(/mine|lint|\w+-memory-hook/g), [
    "mine",
    "lint",
    "tamsel-memory-hook",
    "tamsel-memory-hook",
  ]);
  // A repository that is made only later doesn't take it in.
  rmSync(join(repoPath, ".git"), { recursive: true, force: true });
  execFileSync("git", ["init", "--quiet"], { cwd: repoPath });
  const untracked = execFileSync("git", ["status", "--short", "-uall"], { cwd: repoPath, encoding: "utf8" });
  assert.doesNotMatch(untracked, /claude/);
});

test("nobody is asked about a hook that an earlier version left in a project, and what only looks like one never runs", async (t) => {
  const app = open(t);
  const { repoPath } = app;
  const name = ".claude/settings.local.json";
  const file = join(repoPath, name);
  const copied = {
    hooks: { PostToolUse: [{ hooks: [{ command: "'/Users/ada/x' 'tamsel-memory-hook'" }] }] },
  };
  const send = async () => app.zp.chatSend({ ...(await app.chatOn()), text: "Hello" });

  // What git tracks came with the clone.
  repository(repoPath);
  writeWhole(file, JSON.stringify(copied));
  git(repoPath, "add", "-f", name);
  assert.deepEqual((await send()).brings?.files, [name]);
  git(repoPath, "rm", "--cached", name);
  writeWhole(file, JSON.stringify({ ...copied, apiKeyHelper: "x" }));
  assert.deepEqual((await send()).brings?.files, [name]);
  assert.doesNotMatch(readFileSync(file, "utf8"), /Users.ada/);

  writeWhole(file, JSON.stringify(copied));
  given(await send());
  assert.equal(readFileSync(file, "utf8"), "{}\n");
});

test("a terminal's agent is learnt from through its CLI's log", async (t) => {
  const app = open(t);
  const { repoPath, folder } = app;
  const prepared = given(
    await app.projects.prepareSession({
      repoPath,
      agentName: "Ada",
      useWorktree: false,
      coderChoiceId: CODEX,
    }),
  );
  const key = "first-line-of-a-key\nsecond-line-of-it";
  given(await app.zp.envSet({ worktreeId: "", repoPath, name: "SIGNING_KEY", value: key, secret: true }));
  const session = await app.memory.openSession({ ...prepared, id: "terminal-1", loginId: "", login: {} });
  const items = [
    { type: "UserMessage", content: [{ type: "text", text: "We use pnpm here, always." }] },
    { type: "Reasoning", content: [{ type: "text", text: "Hmm" }] },
    ...Array(4).fill({ type: "CommandExecution" }),
    { type: "FileChange", changes: [{ path: "a.txt" }] },
    { type: "AgentMessage", content: [{ type: "Text", text: `I signed with ${key}` }] },
  ];
  const payloads = [{ cwd: repoPath }, ...items.map((item) => ({ type: "item_completed", item }))];
  writeWhole(
    join(folder, ".codex/sessions/rollout-1.jsonl"),
    payloads.map((payload) => `${JSON.stringify({ payload })}\n`).join(""),
  );
  app.pass.play = answers({ lessons: [lesson(LESSON, "We use pnpm here, always.")] });
  await session?.turnEnded();
  assert.match(session?.memoryText ?? "", /tamsel-memory search/);
  assert.match(
    app.passes()[0]?.prompt ?? "",
    /- a\.txt.*Session:\nUser: We use pnpm here, always\.\n\nAgent: \[ran 5 tool calls\]/s,
  );
  assert.match(app.passes()[0]?.prompt ?? "", /I signed with (?!first-line)/);
  assert.equal((await listEntries(await memoryOf(repoPath), ["active"], 9))[0]?.sourceAgent, "Ada");
});
