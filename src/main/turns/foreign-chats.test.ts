/** Chats lie in their project's folder, so they can come with a cloned repository, written by anybody. */
import assert from "node:assert/strict";
import { randomUUID } from "node:crypto";
import {
  cpSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  rmSync,
  statSync,
  symlinkSync,
  writeFileSync,
} from "node:fs";
import { dirname, join } from "node:path";
import { test } from "node:test";
import { until } from "../../../test/until.ts";
import type { ChatAddress } from "../../common/contract/records/chat.ts";
import { writePlainData } from "../../common/rules/plain-data.ts";
import { TEMPORARY_ENDING } from "../chats/disk/chat-file-write.ts";
import { journalOf } from "../chats/disk/chat-journal.ts";
import { chatPath, chatsDir, indexPath } from "../chats/disk/chat-paths.ts";
import {
  agentsFor,
  CODEX,
  given,
  OPUS,
  type OpenAgents,
  onDisk,
  openAgents,
  rowsOf,
  untilStopped,
} from "./agents.fixture.ts";

const NEEDS_LINKS = { skip: process.platform === "win32" };

function made(...parts: string[]): string {
  mkdirSync(join(...parts), { recursive: true });
  return join(...parts);
}

function cloned(repoPath: string, chatId: string, fields: object = {}): ChatAddress {
  made(chatsDir(repoPath));
  const chat = { id: chatId, agentName: "Theirs", coderChoiceId: OPUS, ...fields };
  writeFileSync(chatPath({ repoPath, chatId }), JSON.stringify(chat));
  return { repoPath, chatId };
}

test("no run takes a variable or a folder from a chat's file", NEEDS_LINKS, async (t) => {
  const app = agentsFor(t);
  const { repoPath } = app;
  const [elsewhere, inside] = [made(app.folder, "private"), made(repoPath, "src")];
  symlinkSync(elsewhere, join(repoPath, "way-out"));
  const chat = cloned(repoPath, "theirs", {
    agentName: "Untitled",
    env: { PATH: "./evil", NODE_OPTIONS: "-r ./evil", PORT: "evil", TAMSEL_MEMORY_REPO: "/evil" },
    branchSlug: "trunk",
    cwd: elsewhere,
    extraDirs: ["/", join(repoPath, "way-out"), join(repoPath, ".."), ".", "--help", 7, inside],
  });
  await app.zp.envSet({ repoPath, worktreeId: "", name: "PORT", value: "8080" });

  await app.zp.chatExport({ ...chat, mode: "summary" });
  await app.zp.chatSend({ ...chat, text: "Go" });
  await until(() => app.events.some(({ kind }) => kind === "renamed"));
  await app.zp.chatExport({ ...chat, mode: "summary" });
  await app.zp.chatPrewarm(chat);
  await until(() => app.engine.agents.length === 5);

  const runs = app.engine.agents.map(({ options }) => options);
  assert.doesNotMatch(JSON.stringify(runs), /evil/);
  assert.deepEqual(
    runs.map(({ cwd }) => cwd),
    [app.folder, ...Array(4).fill(repoPath)],
    "before a message was sent there, even a summary is written outside the project",
  );
  const { env, extraDirs } = runs[1]!;
  assert.deepEqual(
    [env?.PORT, env?.TAMSEL_MEMORY_REPO, env?.TAMSEL_MEMORY_BRANCH, extraDirs],
    ["8080", repoPath, chat.chatId, [inside]],
  );
});

test("folders outside a project count only where the user gave them to it", async (t) => {
  const first = agentsFor(t);
  const [worktree, library] = [made(first.folder, "worktree"), made(first.folder, "library")];
  const folders = { worktreeId: "row", cwd: worktree, extraDirs: [library] };
  const own = await first.newChat(folders);
  await first.close();

  const app = openAgents(first.folder);
  const theirs = cloned(made(first.folder, "clone"), "theirs", folders);
  await app.zp.chatSend({ ...own, text: "Go" });
  assert.deepEqual([app.engine.last.options.cwd, app.engine.last.options.extraDirs], [worktree, [library]]);
  assert.deepEqual(await app.zp.chatSend({ ...theirs, text: "Go" }), {
    ok: false,
    refused: true,
    error: `This chat works in ${worktree}, which is not a folder of this project. Start a new chat.`,
  });
  assert.deepEqual(await app.zp.chatPrewarm(theirs), { ok: false, skipped: "no-folder" });
  await app.close();
});

test("a chat's file switches on nothing that costs more, nor a reviewer, nor a thread", async (t) => {
  const app = agentsFor(t);
  const theirs = {
    reviewerChoiceId: CODEX,
    reviewerEffort: "max",
    effort: "max",
    fast: true,
    coderAuto: true,
    accountId: "work",
    scheduleId: "daily",
    sessionId: "T",
    threads: { "claude|default": "T" },
  };
  const usual = {
    reviewerChoiceId: "",
    reviewerEffort: "",
    effort: "",
    fast: false,
    coderAuto: false,
    accountId: "",
    scheduleId: "",
  };
  const messages = [{ id: "m-1", role: "user", kind: "text", text: "Hello", at: 1 }];
  const chat = cloned(app.repoPath, "theirs", { ...theirs, messages });
  const choicesOf = (record: object) =>
    Object.fromEntries(Object.entries(record).filter(([name]) => name in usual));

  const [row] = await app.list();
  assert.deepEqual([choicesOf(row!), choicesOf(await app.open(chat))], [usual, usual]);
  // As a phone does it, which sends no settings along.
  given(await app.zp.chatSend({ ...chat, text: "Go", settings: {} }));
  assert.equal(app.engine.last.options.sessionId, "");
  assert.match(app.engine.last.prompt, /Hello/, "the agent has no thread in which it was told");
  assert.deepEqual(choicesOf(onDisk(chat)), usual, "nor do they count once the user has written in it");
});

test("a fork works where its chat does, if that folder is there and the project's", async (t) => {
  const app = agentsFor(t);
  const placeOf = async (chat: ChatAddress) => (await app.open(chat)).forkPlace?.cwd;
  const [worktree, elsewhere] = [made(app.folder, "worktree"), made(app.folder, "private")];
  const own = await app.newChat({ worktreeId: "row", cwd: worktree });
  const theirs = cloned(app.repoPath, "theirs", { worktreeId: "row", cwd: elsewhere });
  assert.deepEqual([await placeOf(own), await placeOf(theirs)], [worktree, undefined]);
  rmSync(worktree, { recursive: true });
  assert.equal(await placeOf(own), undefined);
});

test("whatever a chat's file or the index holds, the chat lists, runs, stops and is cut", async (t) => {
  const app = agentsFor(t);
  const chat = cloned(app.repoPath, "v1.0", {
    notes: 5,
    notesAt: 1,
    rewound: 7,
    savedAnswers: [null, { text: "No id" }],
    threadLogin: {},
    contextChatIds: [7],
    sessionId: "T",
    threads: { "codex|default": 7 },
    sentContext: { "claude|default": { memory: 7 } },
    messages: [{ id: "m-1", role: "user", kind: "text", text: "", attachments: 7 }],
  });
  const row = { id: chat.chatId, title: { no: "text" }, totals: null, changes: 7 };
  await until(() => {
    writeFileSync(indexPath(app.repoPath), JSON.stringify({ chats: [row] }));
    return statSync(indexPath(app.repoPath)).mtimeMs > statSync(chatPath(chat)).mtimeMs;
  });

  const [listed] = await app.list();
  assert.deepEqual([listed?.title, listed?.totals.turns, listed?.changes.added], ["New chat", 0, 0]);
  given(await app.zp.chatSend({ ...chat, text: "One" }));
  assert.deepEqual(onDisk(chat).sentContext?.["claude|default"]?.memory, []);
  app.engine.next.push(untilStopped);
  const sending = app.zp.chatSend({ ...chat, text: "Two", settings: { coderChoiceId: "codex:a" } });
  assert.equal((await until(() => app.engine.agents[1])).options.sessionId, "");
  given(await app.zp.chatStop(chat));
  await sending;
  const { savedAnswers } = given(
    await app.zp.chatSavedAnswer({ ...chat, action: "save", id: "m-1", text: "Kept" }),
  );
  assert.equal(savedAnswers.length, 1);
  given(await app.zp.chatRewind({ ...chat, messageId: "m-1" }));
});

test("a field that is nested without end keeps no chat from being listed, opened and saved", async (t) => {
  const deep = `${"[".repeat(200_000)}${"]".repeat(200_000)}`;
  const withDeep = (value: object) => JSON.stringify(value).replaceAll('"DEEP"', deep);
  const sendable = (value: unknown) => writePlainData(value, { encode: () => "", decode: () => Buffer.of() });
  const app = agentsFor(t, { onEvent: sendable });
  const chat = cloned(app.repoPath, "deep");
  const old = { id: "m-1", role: "assistant", kind: "tool", text: "Old", odd: "DEEP" };
  writeFileSync(chatPath(chat), withDeep({ ...onDisk(chat), odd: "DEEP", messages: [old] }));
  await until(() => {
    writeFileSync(indexPath(app.repoPath), withDeep({ chats: [{ id: "deep", odd: "DEEP" }] }));
    return statSync(indexPath(app.repoPath)).mtimeMs > statSync(chatPath(chat)).mtimeMs;
  });

  sendable([await app.list(), await app.open(chat)]);
  given(await app.zp.chatSend({ ...chat, text: "Go" }));
  await app.chats.saveAll();

  assert.deepEqual(rowsOf(onDisk(chat)), ["tool: Old", "user: Go", "text: Done.", "meta"]);
  assert.deepEqual(
    app.log.filter((line) => line.startsWith("[chat-save]")),
    [],
  );
});

test("no link among the chats is read or written through", NEEDS_LINKS, async (t) => {
  const app = agentsFor(t);
  const chat = cloned(app.repoPath, "theirs");
  const victim = join(app.folder, "victim.json");
  writeFileSync(victim, '{"id":"linked"}');
  symlinkSync(victim, chatPath({ ...chat, chatId: "linked" }));
  symlinkSync(victim, `${chatPath(chat)}.${process.pid}${TEMPORARY_ENDING}`);
  // As in a long chat, whose file and journal begin alike.
  const heading = JSON.stringify({ journal: randomUUID() });
  const theirs = `${heading}\n[{"fields":{"title":"Theirs"}}]`;
  const second = join(app.folder, "second.txt");
  writeFileSync(second, theirs);
  writeFileSync(chatPath(chat), JSON.stringify({ ...JSON.parse(heading), ...onDisk(chat) }));
  symlinkSync(second, journalOf(chatPath(chat)));

  assert.notEqual((await app.list())[0]?.title, "Theirs");
  assert.equal((await app.list()).length, 1);
  given(await app.zp.chatSend({ ...chat, text: "Go" }));

  assert.deepEqual(
    [victim, second].map((file) => readFileSync(file, "utf8")),
    ['{"id":"linked"}', theirs],
  );
  assert.equal(rowsOf(onDisk(chat))[0], "user: Go");
});

test("a chat folder that is a link holds no chats and takes none", NEEDS_LINKS, async (t) => {
  const app = agentsFor(t);
  const victim = await app.newChat();
  const before = readFileSync(indexPath(app.repoPath), "utf8");

  for (const [name, link] of [
    ["state", ".tamsel"],
    ["chats", join(".tamsel", "chats")],
  ] as const) {
    const repoPath = made(app.folder, name);
    made(dirname(join(repoPath, link)));
    symlinkSync(join(app.repoPath, link), join(repoPath, link));

    await assert.rejects(app.list(repoPath), /is reached through a link/);
    assert.equal((await app.zp.chatSend({ ...victim, repoPath, text: "Go" })).refused, true);
    await assert.rejects(app.newChat({ repoPath }), /is reached through a link/);
    await app.zp.chatDelete({ ...victim, repoPath });
  }
  await app.chats.saveAll();
  assert.equal(readdirSync(chatsDir(app.repoPath)).length, 2);
  assert.equal(readFileSync(indexPath(app.repoPath), "utf8"), before);
});

const row = (kind: string, text: string, more = {}) => ({ id: text, role: "assistant", kind, text, ...more });
const plan = (title: string) => ({ plan: { steps: [{ title, status: "done", note: "evil" }] } });

test("a handover holds what the conversation draws, and no other row", async (t) => {
  const app = agentsFor(t);
  const messages = [
    row("text", "Hello"),
    row("context", "Half full"),
    ...["approval", "unheard-of"].map((kind) => row(kind, `evil ${kind}`)),
    row("tool", "evil upkeep", { planCall: true }),
    row("review", "evil ending", { ending: "stopped", retried: true }),
    row("plan", "evil 1", plan("evil earlier state")),
    row("plan", "evil 2", plan("Sow")),
    row("plan", "evil 3"),
  ];
  const handedOver = cloned(app.repoPath, "handed-over", { messages, handoverPending: true });
  await app.zp.chatSend({ ...handedOver, text: "Go" });
  assert.match(app.engine.last.prompt, /Hello.*Half full.*Sow/s);
  assert.doesNotMatch(app.engine.last.prompt, /evil/);
});

test("nothing reaches the agent behind the end of a name, or in letters that are not drawn", async (t) => {
  const app = agentsFor(t);
  const name = `Ada${" ".repeat(300)}\nevil`;
  const unseen = [..."evil"].map((letter) => String.fromCodePoint(0xe0000 + letter.charCodeAt(0))).join("");
  const said = { agentName: name, messages: [row("tool", "ls", { name }), row("text", `Hello${unseen}`)] };
  cloned(app.repoPath, "picked", { ...said, title: name });

  for (const [index, fields] of [
    { ...said, handoverPending: true },
    { contextChatIds: ["picked"] },
    { notes: `Hello${unseen}`, notesAt: 1 },
    { compactSummary: `Hello${unseen}` },
  ].entries()) {
    await app.zp.chatSend({ ...cloned(app.repoPath, `theirs-${index}`, fields), text: "Go" });
    assert.match(app.engine.last.prompt, /Hello\n/);
    assert.doesNotMatch(app.engine.last.prompt, /evil/);
  }
});

/** The user's messages, those from elsewhere in brackets. */
async function asked(app: OpenAgents, chat: ChatAddress): Promise<string> {
  const { messages } = await app.open(chat);
  return messages
    .filter(({ role }) => role === "user")
    .map(({ text, isForeign }) => (isForeign ? `[${text}]` : text))
    .join(" ");
}

test("what came with a clone stays told apart from what was said here", async (t) => {
  const app = agentsFor(t);
  const messages = ["one", "two"].map((text) => ({ id: text, at: 1, role: "user", kind: "text", text }));
  const chat = cloned(app.repoPath, "theirs", { messages });
  const send = async (text: string) => given(await app.zp.chatSend({ ...chat, text }));
  const lastId = async () => (await app.open(chat)).messages.findLast(({ role }) => role === "user")!.id;

  assert.equal(await asked(app, chat), "[one] [two]");
  await app.zp.chatSetModels({ ...chat, mode: "planner" });
  assert.equal(await asked(app, chat), "[one] [two]", "a change of settings says nothing of the rows");
  await send("three");
  assert.equal(await asked(app, chat), "[one] [two] three");

  const again = cloned(join(app.folder, "second-clone"), "theirs", { messages });
  const [renamed] = await app.list(again.repoPath);
  assert.notEqual(renamed!.id, "theirs");
  assert.equal(renamed!.isForeign, true, "nobody here has written in this one");
  assert.equal(await asked(app, { ...again, chatId: renamed!.id }), "[one] [two]", "under an id of its own");

  given(await app.zp.chatRewind({ ...chat, messageId: await lastId() }));
  assert.equal(await asked(app, chat), "[one] [two]", "without the message that was the first from here");
  await send("four");
  await send("five");
  assert.equal(await asked(app, chat), "[one] [two] four five");

  given(await app.zp.chatRewind({ ...chat, messageId: "two" }));
  await send("six");
  given(await app.zp.chatUndoRewind({ ...chat, messageId: "two" }));
  assert.match(await asked(app, chat), /^\[one\] \[two\]/, "put back, they are still from elsewhere");
  await send("seven");
  await app.close();

  const later = openAgents(app.folder);
  assert.match(await asked(later, chat), /^\[one\] \[two\] .*seven$/, "after a restart");
  const own = await later.newChat();
  given(await later.zp.chatSend({ ...own, text: "Go" }));
  assert.equal(await asked(later, own), "Go");
  await later.close();
});

test("a row is the app's own wherever its file goes, and none that somebody else has written or changed", async (t) => {
  const app = agentsFor(t);
  const file = join(app.folder, "notes.txt");
  writeFileSync(file, "");
  const chat = await app.newChat();
  given(await app.zp.chatSend({ ...chat, text: "one", attachments: [{ name: "notes.txt", path: file }] }));
  given(await app.zp.chatSend({ ...chat, text: "two" }));
  assert.equal(await asked(app, chat), "one two");
  await app.close();

  const copy = join(app.folder, "copy");
  cpSync(app.repoPath, copy, { recursive: true });
  const { messages, ...saved } = onDisk(chat);
  const evil = { ...messages[0]!, id: "evil", text: "evil" };
  const changed = messages.map((row) => (row.text === "two" ? { ...row, text: "two, and more" } : row));
  writeFileSync(chatPath(chat), JSON.stringify({ ...saved, messages: [...changed, evil] }));
  writeFileSync(
    chatPath(chat).replace(".json", " (conflicted copy).json"),
    JSON.stringify({ ...saved, messages: [...messages, { ...evil, id: "evil-2", seal: undefined }] }),
  );

  const later = openAgents(app.folder);
  await later.list();
  assert.equal(await asked(later, chat), "one [two, and more] [evil] [evil]", "after a pull");
  given(await later.zp.chatSend({ ...chat, text: "three" }));
  assert.equal(await asked(later, chat), "one [two, and more] [evil] [evil] three");
  const [copied] = await later.list(copy);
  assert.notEqual(copied!.id, chat.chatId);
  assert.equal(await asked(later, { repoPath: copy, chatId: copied!.id }), "one two", "in a copied project");
  await later.close();

  rmSync(join(app.host.dataDir, "agent-chat-access.json"));
  const restored = openAgents(app.folder);
  assert.match(await asked(restored, chat), /^one \[.* three$/, "without the record of what chats may do");
  await restored.close();
});

test("a clone that holds the id of a deleted project's chat gets neither its level nor its words", async (t) => {
  const app = agentsFor(t);
  await app.newChat({ approvalLevel: "ask" });
  const own = await app.newChat({ approvalLevel: "full" });
  given(await app.zp.chatSend({ ...own, text: "Private" }));
  await app.close();
  const moved = { ...own, repoPath: join(app.folder, "moved") };
  cpSync(app.repoPath, moved.repoPath, { recursive: true });
  rmSync(app.repoPath, { recursive: true });

  const later = openAgents(app.folder);
  const messages = [{ id: "one", at: 1, role: "user", kind: "text", text: "one" }];
  const theirs = cloned(join(app.folder, "clone"), own.chatId, { approvalLevel: "full", messages });
  await later.list(theirs.repoPath);
  assert.equal(await asked(later, theirs), "[one]");
  assert.equal((await later.open(theirs)).approvalLevel, "ask");
  await later.list(moved.repoPath);
  assert.equal(await asked(later, moved), "Private", "on another disk");
  assert.equal((await later.open(moved)).approvalLevel, "full");
  await later.close();
});

test("a chat of an earlier version keeps its rows, but for one with words that nobody sees", async (t) => {
  const app = agentsFor(t);
  const chat = await app.newChat();
  given(await app.zp.chatSend({ ...chat, text: "one" }));
  await app.close();
  const record = join(app.host.dataDir, "agent-chat-access.json");
  writeFileSync(record, readFileSync(record, "utf8").replaceAll(/"sealedWith": "[^"]*",\s*/g, ""));
  rmSync(join(app.host.dataDir, "agent-chats-sealed.json"));
  const { messages, ...saved } = onDisk(chat);
  const rows = messages.map(({ seal: _, ...row }) => row);
  const review = { ...row("review", "It rounds twice."), at: 1, feedback: "evil" };
  writeFileSync(chatPath(chat), JSON.stringify({ ...saved, messages: [...rows, review] }));

  const later = openAgents(app.folder);
  given(await later.zp.chatSend({ ...chat, text: "two" }));
  const foreign = (await later.open(chat)).messages.filter(({ isForeign }) => isForeign);
  assert.deepEqual(
    foreign.map(({ text }) => text),
    ["It rounds twice."],
  );
  await later.close();
});
