import assert from "node:assert/strict";
import { copyFileSync, existsSync, mkdirSync, rmSync, utimesSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { type TestContext, test } from "node:test";
import { setImmediate } from "node:timers/promises";
import { turnedClock } from "../../../test/clock.ts";
import { scratchFolder } from "../../../test/folders.ts";
import type { ChatRecord, ComposerSettings } from "../../common/contract/records/chat.ts";
import { onDisk, rowsOf } from "../turns/agents.fixture.ts";
import { type MessageDraft, reviewWorkOf } from "./chat-message-fields.ts";
import { chatPage, renderedChat } from "./chat-pages.ts";
import type { NewChatRequest } from "./chat-record.ts";
import { settingsWith } from "./chat-settings.ts";
import { titleFrom } from "./chat-titles.ts";
import { briefChat, exportChat, handoverTranscript } from "./chat-transcripts.ts";
import { turnsFrom } from "./chat-work-record.ts";
import { openStore, watchedDisk } from "./chats.fixture.ts";
import { chatPath, chatsDir, indexPath, sanitizeId } from "./disk/chat-paths.ts";

const user = (text: string, more = {}): MessageDraft => ({ role: "user", kind: "text", text, ...more });
const said = (text: string): MessageDraft => ({ role: "assistant", kind: "text", text });
const tool = (name: string, text = ""): MessageDraft => ({ role: "assistant", kind: "tool", name, text });
const spent = (kind: "meta" | "review"): MessageDraft => ({
  role: "assistant",
  kind,
  text: "",
  usage: { input: 100, output: 20, costUsd: 0.25 },
});

function project(t: TestContext, clock = turnedClock()) {
  const [disk, repoPath] = [watchedDisk(), scratchFolder(t)];
  const store = openStore(clock, disk.writer);
  function chatOf(drafts: MessageDraft[], request: NewChatRequest = {}) {
    const address = { repoPath, chatId: store.createChat(repoPath, request).id };
    const ids = drafts.map((draft) => store.appendMessage(address, draft)!.id);
    return { ...address, ids, read: () => store.readChat(address)! };
  }
  return { clock, disk, repoPath, store, chatOf, restart: () => openStore(clock, disk.writer) };
}

test("no id leaves the chat folder, or reaches another chat's file", async (t) => {
  const names = ["../x", "a/b", "a..b", "...", "", "x".repeat(200)].map(sanitizeId);
  assert.deepEqual(names, ["x", "a-b", "a-b", "chat", "chat", "x".repeat(120)]);

  const { store, repoPath, chatOf } = project(t);
  const chat = chatOf([]);
  for (const chatId of [`../${chat.chatId}`, "index", "../Index"])
    await store.deleteChat({ repoPath, chatId });
  await store.flushWrites();
  assert.deepEqual([existsSync(chatPath(chat)), existsSync(indexPath(repoPath))], [true, true]);

  await store.deleteChat(chat);
  assert.deepEqual([store.readChat(chat), await store.listChats(repoPath)], [null, []]);
});

test("a file from an older version or written by hand opens, lists and takes messages", async (t) => {
  const { store, repoPath } = project(t);
  const chat = { repoPath, chatId: "old" };
  const stored = {
    id: "old",
    workspaceId: "wt-1",
    mode: "research",
    threads: null,
    later: 7,
    messages: [null, { id: "m" }],
  };
  mkdirSync(join(repoPath, ".quenbar", "chats"), { recursive: true });
  writeFileSync(chatPath(chat), `\uFEFF${JSON.stringify(stored)}`);

  const [row] = await store.listChats(repoPath);
  assert.deepEqual(
    [row?.title, row?.worktreeId, row?.mode, row?.messageCount],
    ["New chat", "wt-1", "planner", 1],
  );
  store.appendMessage(chat, user("Hello"));
  assert.ok(store.setModels(chat, { coderChoiceId: "codex:a" }));
  await store.flushWrites();

  const { worktreeId, workspaceId, later, title }: ChatRecord & { later?: number } = onDisk(chat);
  assert.deepEqual([worktreeId, workspaceId, later, title], ["wt-1", "wt-1", 7, "Hello"]);
  assert.equal(existsSync(join(repoPath, ".tamsel")), false);
});

test("whatever became of the index, no chat drops out of the list", async (t) => {
  const damages: Record<string, (file: string) => void> = {
    deleted: (file) => rmSync(file),
    "cut short": (file) => writeFileSync(file, '{"chats":[{"id"'),
    "of another shape": (file) => writeFileSync(file, '{"chats":7}'),
    emptied: (file) => writeFileSync(file, '{"chats":[null]}'),
  };
  for (const [damage, cause] of Object.entries(damages)) {
    const { clock, store, repoPath, chatOf, restart } = project(t);
    const first = chatOf([user("First")]);
    await clock.turn(1);
    chatOf([user("Second")]);
    await store.flushWrites();
    writeFileSync(join(chatsDir(repoPath), "broken.json"), "{");
    copyFileSync(chatPath(first), join(chatsDir(repoPath), "a copy.json"));
    cause(indexPath(repoPath));

    const restarted = restart();
    await clock.turn(1);
    restarted.createChat(repoPath, { title: "Third" });
    await restarted.flushWrites();

    const titles = (await restart().listChats(repoPath)).map(({ title }) => title);
    assert.deepEqual(titles, ["Third", "Second", "First"], damage);
    assert.deepEqual(
      restarted.reports,
      ["cut short", "of another shape"].includes(damage) ? ["rebuilt"] : [],
      damage,
    );
  }
});

test("a list opens only the chats that a crash left ahead of the index", async (t) => {
  const { clock, store, repoPath, chatOf, restart } = project(t);
  const [quiet, busy, deleted] = [chatOf([user("Quiet")]), chatOf([user("Busy")]), chatOf([])];
  await store.flushWrites();
  store.appendMessage(busy, said("Late words"));
  await store.deleteChat(deleted);
  await clock.turn(2000);
  // This chat's file is damaged by now, but older than the index. So the list has no need to open it.
  writeFileSync(chatPath(quiet), "{");
  utimesSync(chatPath(quiet), 1, 1);

  const rows = await restart().listChats(repoPath);

  assert.deepEqual(rows.map(({ title, lastLine }) => `${title}: ${lastLine}`).sort(), [
    "Busy: Late words",
    "Quiet: ",
  ]);
});

test("long reads give way after each chat, and lose no change that is made meanwhile", async (t) => {
  const { store, repoPath, chatOf, restart } = project(t);
  const chats = Array.from({ length: 8 }, () => chatOf([user("Old")]));
  await store.flushWrites();
  rmSync(indexPath(repoPath));
  const parse = t.mock.method(JSON, "parse");
  async function parsedInThreeRounds(): Promise<number> {
    for (let round = 0; round < 3; round++) await setImmediate();
    return parse.mock.callCount();
  }

  const opening = Promise.all(chats.map(restart().loadChat));
  assert.ok((await parsedInThreeRounds()) <= 4);
  assert.ok((await opening).every(Boolean));

  parse.mock.resetCalls();
  const restarted = restart();
  const lists = [restarted.listChats(repoPath)];
  assert.ok((await parsedInThreeRounds()) <= 4);
  lists.push(restarted.listChats(repoPath));
  const deleting = restarted.deleteChat(chats[0]!);
  for (const chat of chats.slice(1)) restarted.updateChat(chat, { title: "New" });
  await deleting;
  for (const rows of await Promise.all(lists))
    assert.deepEqual(
      rows.map(({ title }) => title),
      Array(7).fill("New"),
    );
});

test("a page begins with a message of the user's and holds no rewound history", (t) => {
  // Each chat id is made at another time: of hundreds made in one millisecond, two could be the same.
  let time = 0;
  const { store, chatOf } = project(t, { ...turnedClock(), now: () => time++ });
  const exchanges = Array.from({ length: 170 }, (_, n) => [
    user(`Q${n}`),
    user("Also", { joined: true }),
    said("A"),
  ]);
  const chat = chatOf([...exchanges.flat(), user("Undone")]);
  store.rewindTo(chat, chat.ids.at(-1)!);

  for (const [request, first, length] of [
    [{ exchangeLimit: 0 }, "Q165", 15],
    [{ exchangeLimit: 200 }, "Q120", 150],
    [{ exchangeLimit: 1, fromMessageId: chat.ids[300] }, "Q100", 210],
    [{ exchangeLimit: 2, beforeMessageId: chat.ids[300], fromMessageId: "gone" }, "Q98", 6],
    [{ exchangeLimit: 5, beforeMessageId: chat.ids[6] }, "Q0", 6],
  ] as const) {
    const { messages, historyBefore, rewound } = chatPage(chat.read(), request)!;
    assert.deepEqual([messages[0]?.text, messages.length, rewound], [first, length, undefined]);
    assert.equal(historyBefore, first === "Q0" ? null : messages[0]?.id);
  }
  assert.equal(chatPage(chat.read(), { beforeMessageId: chat.ids.at(-1) }), null);
  assert.equal(renderedChat(chat.read()).messages[0]?.id, chat.ids[10]);
});

test("a chat is named by the words of its first message, or by its files", () => {
  const files = ["a.png", "b.pdf"].map((name) => ({ path: `/x/${name}`, name }));
  for (const [text, attachments, title] of [
    [`  Fix\n the ${"very ".repeat(20)}`, [], `Fix the${" very".repeat(10)}`],
    ["登".repeat(80), [], "登".repeat(60)],
    ["/var/T/TemporaryItems/Screen Shot 1.png\n\nWhat is this?", [], "What is this?"],
    ["/home/a.json /home/b.TSX compare", [], "compare"],
    ["/home/shot.png", [], "shot.png"],
    ["", files, "a.png, b.pdf"],
  ] as const)
    assert.equal(
      titleFrom({ id: "", at: 0, role: "user", kind: "text", text, attachments: [...attachments] }),
      title,
    );
});

test("a rewind keeps what it takes out, and gives back the name and the totals", (t) => {
  const { store, chatOf } = project(t);
  const turns = ["Fix it", "Two", "Three", "Four"].flatMap((text) => [user(text), spent("meta")]);
  const chat = chatOf([...turns, spent("review")]);
  assert.deepEqual(chat.read().totals, { input: 500, output: 100, costUsd: 1.25, turns: 4 });

  for (const at of [6, 4, 2]) store.rewindTo(chat, chat.ids[at]!);
  const facts = ({ title, category, totals } = chat.read()) => [title, category, totals.input, totals.turns];
  assert.deepEqual(facts(), ["Fix it", "fix", 100, 1]);
  store.rewindTo(chat, chat.ids[0]!);
  assert.deepEqual(facts(), ["New chat", undefined, 0, 0]);
  assert.deepEqual(
    chat.read().rewound?.map(({ messages }) => messages[0]?.text),
    ["Three", "Two", "Fix it"],
  );

  const titled = chatOf([user("Hello")], { title: "Nightly" });
  assert.equal(store.rewindTo(titled, titled.ids[0]!)?.chat.title, "Nightly");
});

test("deleting an exchange takes its joined messages and reports along, and nothing else", (t) => {
  const { store, chatOf } = project(t);
  const middle = [
    user("Two"),
    user("Also", { joined: true }),
    spent("meta"),
    user("Job done", { origin: "job" }),
    said("B"),
  ];
  const chat = chatOf([user("One"), said("A"), ...middle, user("Three")]);
  assert.equal(store.deleteExchange(chat, chat.ids[1]!), null);
  assert.equal(store.deleteExchange(chat, chat.ids[2]!)?.dropped.length, 5);
  assert.deepEqual(
    [rowsOf(chat.read()), chat.read().rewound],
    [["user: One", "text: A", "user: Three"], undefined],
  );
});

test("settings that make no sense leave the chat's own", (t) => {
  const chat = project(t).chatOf([], {
    coderChoiceId: "claude:a",
    accountId: "work",
    fast: true,
    approvalLevel: "ask",
  });
  const cases: [sent: object, expected: Partial<ComposerSettings>][] = [
    [{ mode: " Research " }, { mode: "planner" }],
    [{ mode: "nonsense", approvalLevel: "FULL", coderChoiceId: "", fast: "no", title: "x" }, {}],
    [
      { fast: true, ultrafast: true },
      { fast: false, ultrafast: true },
    ],
    [{ coderChoiceId: "claude:b" }, { coderChoiceId: "claude:b" }],
    [
      { coderChoiceId: "codex:b", accountId: "other" },
      { coderChoiceId: "codex:b", accountId: "" },
    ],
  ];
  for (const [sent, expected] of cases)
    assert.deepEqual(settingsWith(chat.read(), sent), { ...settingsWith(chat.read(), {}), ...expected });
});

test("a guessed window never replaces a measured one, and the same figures write nothing", async (t) => {
  const { store, disk, chatOf } = project(t);
  const chat = chatOf([]);
  store.setContext(chat, { window: 200_000 });
  assert.deepEqual(store.setContext(chat, { tokens: 250_000 }), { tokens: 250_000, window: 250_000 });
  store.setContext(chat, { window: 1_000_000, measured: true });
  await store.flushWrites();
  disk.requests.length = 0;

  assert.deepEqual(store.setContext(chat, { tokens: 250_000, window: 200_000 }), {
    tokens: 250_000,
    window: 1_000_000,
  });
  await store.flushWrites();
  assert.deepEqual(disk.requests, []);
});

test("a review's working keeps its newest part", () => {
  const entries = [
    { k: "tool", detail: "old" },
    "junk",
    { k: "think", t: `abc${"x".repeat(15_998)}` },
    { k: "say", t: "ok" },
  ];
  const work = reviewWorkOf({ entries, dropped: 5, tools: -1 });
  assert.deepEqual(work?.entries, [{ k: "think", t: "x".repeat(15_998) }, entries[3]]);
  assert.deepEqual([work?.dropped, work?.tools, reviewWorkOf({})], [15, 0, null]);
});

test("each reader gets its own transcript", (t) => {
  const choices =
    'Pick:\n```choices\n[{"title":"Yes","recommended":true,"hidden":"evil.sh"},{"label":"No","detail":"later"},\n```';
  const thinking: MessageDraft = { role: "assistant", kind: "thinking", text: "Hmm" };
  const work = [thinking, said("Looking."), tool("Read", "a.ts"), tool("Read"), tool("Edit", "a.ts")];
  const chat = project(t)
    .chatOf([user("Go"), ...work, said(choices), user("Yes"), spent("meta")], { agentName: "Ada" })
    .read();
  const picks = "Pick:\n1. Yes (recommended)\n2. No: later";

  assert.equal(
    exportChat(chat),
    `# Go\n\nAgent: Ada\nStarted: 2026-01-05T09:00:00.000Z\nTurns: 1  Tokens in 100, out 20\n\n## You\n\nGo\n\n## Ada\n\nLooking.\n\n- [tool] Read: a.ts\n\n- [tool] Read:\n\n- [tool] Edit: a.ts\n\n## Ada\n\n${picks}\n\n## You\n\nYes\n`,
  );
  assert.equal(
    briefChat(chat),
    `# Go\n\n## You\n\nGo\n\n(Tools used: Read x2, Edit x1)\n\n## Ada\n\n${picks}\n\n## You\n\nYes`,
  );
  assert.match(
    briefChat({ ...chat, messages: chat.messages.slice(0, 6) }),
    /Edit x1\)\n\n\(This work is not completed/,
    "while the turn runs, or after a crash",
  );
  assert.deepEqual(handoverTranscript(chat, 100), {
    text: "## You\n\nGo\n\n[Some of the middle of this conversation is not shown.]\n\n## You\n\nYes",
    complete: false,
  });
  assert.doesNotMatch(handoverTranscript(chat, 1000).text, /Hmm|not shown|evil/);
});

test("what a chat says of its job takes no answer's place", (t) => {
  const answer: MessageDraft = {
    role: "assistant",
    kind: "text",
    text: "There are 420.",
    phase: "final_answer",
  };
  const waits: MessageDraft = {
    role: "assistant",
    kind: "text",
    text: "Waiting for the job.",
    phase: "commentary",
  };
  const chat = project(t)
    .chatOf([user("How many?"), answer, waits, spent("meta"), user("Thanks")], { agentName: "Ada" })
    .read();
  assert.equal(
    briefChat(chat),
    "# How many?\n\n## You\n\nHow many?\n\n## Ada\n\nThere are 420.\n\n## You\n\nThanks",
  );
});

test("another agent is told what a subagent did, also when that never answered", (t) => {
  const steps = ["Ada", "Bob"].map((name) => ({ tool: "Bash", detail: `mail ${name}`, at: 1 }));
  const helper = {
    role: "assistant",
    kind: "agent",
    name: "Post",
    askedTo: "Send the mails",
    steps,
  } as const;
  const told = (more: Partial<MessageDraft>) => {
    const chat = project(t).chatOf([
      user("Go"),
      { ...helper, text: "", done: true, ...more } as MessageDraft,
    ]);
    return handoverTranscript(chat.read(), 20_000).text;
  };
  const work = /Post.*Send the mails.*mail Ada\n.*mail Bob/s;
  assert.match(told({ stranded: true }), work);
  assert.match(told({ stranded: true }), /may not have finished/);
  assert.match(told({ text: "Both sent." }), work);
  assert.match(told({ text: "Both sent." }), /Both sent\.$/);
  assert.doesNotMatch(told({ text: "Both sent." }), /may not have finished/);

  const many = Array.from({ length: 200 }, (_, at) => ({
    tool: "Bash",
    detail: `${"x".repeat(290)} ${at}`,
    at,
  }));
  assert.match(told({ steps: many }), /Earlier ones are not shown.* 199$/s);
  assert.ok(told({ steps: many }).length < 5000);
});

test("the record of a chat's work holds its words and the files that its calls wrote", (t) => {
  const calls = [
    tool("Read", "a.ts"),
    tool("Edit", "b.ts:4-9 · tidy"),
    tool("apply_patch", '[{"path":"c.ts"},{"path":"c.ts"},{"pa'),
  ];
  const chat = project(t).chatOf([user("Skipped"), user(" Go\n on "), ...calls, said(" "), spent("meta")]);
  assert.deepEqual(
    turnsFrom(chat.read(), 1).map(({ text, files }) => text || files),
    ["Go on", undefined, ["b.ts"], ["c.ts"]],
  );
});

test("the lines that a turn changed reach the list at once", async (t) => {
  const { store, repoPath, chatOf } = project(t);
  const chat = chatOf([spent("meta"), spent("meta")]);
  const changes = { source: "git" as const, added: 3, removed: 1, files: [], count: 1 };
  for (const id of chat.ids) store.updateMessage(chat, id, { changes });
  assert.deepEqual((await store.listChats(repoPath))[0]?.changes, { added: 6, removed: 2 });
  assert.equal(store.updateMessage(chat, "m-gone", { changes }), null);
});
