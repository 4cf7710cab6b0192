import {
  chatRecord,
  closing,
  exchange,
  listed,
  project,
  said,
  user,
} from "../../../../../../test/pages/agents/records.ts";
import { bridge, openAgentsView, paneView, toastText } from "../../../../../../test/pages/agents/view.ts";
import { assert, frame, person, test, until } from "../../../../../../test/pages/harness.ts";
import { secondly } from "../../../../design/motion.ts";
import {
  all,
  ask,
  atRest,
  exchanges,
  inEveryFrame,
  openWith,
  SHOP,
  scrollTo,
  spread,
  texts,
  topOf,
} from "../../conversation/conversation.fixture.ts";
import { tick } from "../../conversation/streaming/working-line.ts";
import { element } from "../frame.ts";
import { focusedPane } from "../panes.ts";
import { redraw } from "../redraw.ts";
import { checkWorkingLines } from "../sending/running-check.ts";
import { state } from "../state.ts";
import { beginSending } from "../work/chat-work.ts";
import { isAnswering } from "../work/send-state.ts";
import { chatLists, refreshChats } from "./chat-list-loading.ts";
import { loadChat } from "./chat-loading.ts";
import { findChat } from "./listed-chats.ts";
import { loaded } from "./loaded-chats.ts";
import { messageBox } from "./message-box.ts";
import { openChat, setActiveChat } from "./open-chat.ts";
import { justSaved, WELCOME_DONE_KEY } from "./welcome-state.ts";

const questions = () => texts(".agent-question");

test("scrolling up reads page after page, and the reader's line never moves", async () => {
  await openWith(exchanges(12));
  assert.equal(questions()[0], "Question 7");
  for (const [line, first] of [
    ["Question 7", "Question 2"],
    ["Question 2", "Question 0"],
  ] as const) {
    const release = bridge.hold("chatOpen");
    await scrollTo(0);
    assert.equal(all(".agent-older-history.is-loading").length, 1);
    const tops = await inEveryFrame(() => topOf(line), release);
    assert.ok(spread(tops) <= 1, `It moved: ${tops}`);
    assert.equal(questions()[0], first);
  }
  assert.equal(questions().length, 12);
  assert.equal(all(".agent-older-history").length, 0);
});

test("a conversation too short to scroll reads on until it can", async () => {
  await person.resize(1000, 1400);
  await openWith(Array.from({ length: 30 }, (_, index) => user(`Question ${index}`)));
  await until(() => questions().length > 5);
  await atRest();
  assert.ok(questions().length < 30 && paneView().following);
  await person.resize(1000, 700);
});

test("a window that grows past all that was read asks for more", async () => {
  await openWith(exchanges(7, 1));
  assert.equal(questions().length, 5);
  await person.resize(1000, 3000);
  await until(() => questions().length === 7);
  await person.resize(1000, 700);
});

test("a page that failed is told once, and a turn of the wheel asks again", async () => {
  const chatId = await openWith(exchanges(8));
  bridge.answer("chatOpen", () => ({ ok: false, error: "The disk is busy." }));
  await scrollTo(0);
  await until(() => toastText() === "The disk is busy.");
  const asked = bridge.calls("chatOpen").length;
  await ask(chatId);
  assert.equal(bridge.calls("chatOpen").length, asked);

  bridge.reset();
  await person.wheel({ x: 600, y: 300 }, { y: -100 });
  await until(() => questions()[0] === "Question 0");
});

test("a page read for a body that was replaced meanwhile is dropped", async () => {
  const chatId = await openWith(exchanges(8));
  const release = bridge.hold("chatOpen");
  await scrollTo(0);
  const rewound = { ...loaded.chatById.get(chatId)!, messages: [], historyBefore: null };
  loaded.chatById.set(chatId, rewound);
  release();
  await atRest();
  assert.deepEqual(loaded.chatById.get(chatId)?.messages, []);
});

test("of two chats opened quickly the second stays on screen, whichever is read last", async () => {
  const slow = chatRecord({ messages: exchange("Slow", "Yes.") });
  const quick = chatRecord({ messages: exchange("Quick", "Yes.") });
  await openWith(exchanges(1), [slow, quick]);
  for (const { id } of [slow, quick]) loaded.chatById.delete(id);
  const late = Promise.withResolvers<void>();
  bridge.answer("chatOpen", async ({ chatId }) => {
    if (chatId === slow.id) await late.promise;
    return { ok: true, chat: bridge.chats.get(chatId)! };
  });

  const opening = openChat(slow.id);
  await frame();
  assert.deepEqual([all(".agent-chat-skeleton").length, questions()], [1, []]);
  await openChat(quick.id);
  late.resolve();
  await opening;
  await atRest();
  assert.deepEqual(questions(), ["Quick"]);
  assert.ok(loaded.chatById.has(slow.id));
});

test("a chat that can't be read leaves the empty state, not the skeleton, and the next click tries again", async () => {
  const broken = chatRecord({ messages: exchange("Back", "Yes.") });
  await openWith(exchanges(1), [broken]);
  loaded.chatById.delete(broken.id);
  bridge.answer("chatOpen", () => Promise.reject(new Error("gone")));
  await openChat(broken.id);
  await frame();
  assert.deepEqual([all("*").length, paneView().empty.hidden], [0, false]);

  bridge.reset();
  await setActiveChat(broken.id);
  await until(() => questions()[0] === "Back");
});

test("the read after a turn keeps the rows on screen, and what was saved while it was under way", async () => {
  const chatId = await openWith(exchanges(2));
  const rows = all(".agent-msg-text, .agent-msg-user-row");
  const button = all('[aria-label="Edit and send again"]')[0]!;
  button.focus();
  const snapshot = structuredClone(bridge.chats.get(chatId)!);
  // The main process adds this to the user's messages during their turn.
  for (const message of snapshot.messages)
    if (message.role === "user") Object.assign(message, { memoryRetrieval: { mode: "words" } });
  bridge.answer("chatOpen", () => {
    bridge.tell(chatId, { kind: "message", message: user("Meanwhile") });
    return { ok: true, chat: snapshot };
  });
  await loadChat(chatId, { live: true });
  await frame();
  assert.ok(rows.every((row) => row.isConnected));
  assert.equal(document.activeElement, button, "the next key would go to the agent");
  assert.equal(questions().at(-1), "Meanwhile");
});

test("a list that answers late neither replaces a newer one nor drops a chat made meanwhile", async () => {
  const chatId = await openWith(exchanges(1));
  const stale = Promise.withResolvers<{ ok: true; chats: [] }>();
  bridge.answer("chatList", () => stale.promise);
  const older = refreshChats();
  await frame();
  bridge.reset();
  await refreshChats();
  stale.resolve({ ok: true, chats: [] });
  await older;
  assert.equal(state.activeChatId, chatId);

  const reading = refreshChats();
  state.chats.unshift({ ...listed(chatRecord({ id: "just-made" })), spaceId: SHOP.id });
  await reading;
  assert.deepEqual(state.chats.map(({ id }) => id).sort(), [chatId, "just-made"]);
});

test("a turn's end reads its own project's list only, which an older read of all doesn't set back", async () => {
  const chatId = await openWith(exchanges(1));
  const other = project("other");
  state.spaces.push(other);
  const inOther = chatRecord();
  bridge.chats.set(inOther.id, { ...inOther, repoPath: other.path });
  await refreshChats();
  const turn = await ask(chatId);
  const late = Promise.withResolvers<void>();
  const before = listed(bridge.chats.get(chatId)!);
  bridge.answer("chatList", ({ repoPath }) =>
    late.promise.then(() => ({ ok: true, chats: repoPath === SHOP.path ? [before] : [] })),
  );
  const older = refreshChats();
  await frame();
  bridge.reset();

  turn.end("Done.");
  const count = bridge.chats.get(chatId)!.messages.length;
  await until(() => findChat(chatId)?.messageCount === count);
  assert.deepEqual([...new Set(bridge.calls("chatList").map(([{ repoPath }]) => repoPath))], [SHOP.path]);
  assert.ok(findChat(inOther.id));
  late.resolve();
  await older;
  assert.deepEqual([findChat(chatId)?.messageCount, findChat(inOther.id)], [count, null]);
});

test("a project whose list fails keeps its rows; a chat deleted elsewhere gives way to another", async () => {
  const other = chatRecord({ messages: exchange("The other one", "Yes.") });
  const chatId = await openWith(exchanges(1), [other]);
  bridge.answer("chatList", () => ({ ok: false, error: "No." }));
  await refreshChats();
  assert.deepEqual([state.chats.length, chatLists.errors.has(SHOP.id)], [2, true]);

  bridge.reset();
  bridge.chats.delete(chatId);
  await refreshChats();
  await until(() => questions()[0] === "The other one");
  assert.equal(chatLists.errors.size, 0);
});

test("whoever is writing in a chat that drops out of the list stays there, with their words", async () => {
  const other = chatRecord({ messages: exchange("The other one", "Yes.") });
  const chatId = await openWith(exchanges(1), [other]);
  await person.click(messageBox(focusedPane()));
  await person.type("Half a thought");
  bridge.chats.delete(chatId);
  await refreshChats();
  await atRest();
  assert.deepEqual([state.activeChatId, questions()], [chatId, ["Question 0"]]);
  assert.equal(messageBox(focusedPane()).value, "Half a thought");

  await person.press("Control+A");
  await person.press("Delete");
  await refreshChats();
  await until(() => questions()[0] === "The other one");
});

test("whoever writes in a new project stays there when the chats of its folder are found", async () => {
  await openAgentsView({ projects: [SHOP], stored: { [WELCOME_DONE_KEY]: "1" } });
  justSaved.spaceId = SHOP.id;
  redraw.all();
  redraw.now();
  await person.click(messageBox(focusedPane()));
  await person.type("Half a thought");
  const older = chatRecord({ messages: exchange("Check the logs", "No errors.") });
  bridge.chats.set(older.id, { ...older, repoPath: SHOP.path });
  await refreshChats();
  await atRest();
  assert.deepEqual([state.activeChatId, messageBox(focusedPane()).value], [null, "Half a thought"]);
});

test("a chat whose folder was renamed and added again is the new project's alone", async () => {
  const chatId = await openWith(exchanges(1));
  const renamed = project("renamed", { path: "/work/renamed" });
  state.spaces.push(renamed);
  const chats = [listed(chatRecord({ id: chatId }))];
  bridge.answer("chatList", ({ repoPath }) =>
    repoPath === renamed.path ? { ok: true, chats } : { ok: false, error: "That folder is gone." },
  );
  await refreshChats();
  assert.deepEqual(
    state.chats.map(({ id, spaceId }) => [id, spaceId]),
    [[chatId, renamed.id]],
  );
});

test("a turn whose end was lost is ended by the check, and shows what was saved", async () => {
  const chatId = await openWith(exchanges(1));
  await ask(chatId);
  await checkWorkingLines();
  assert.ok(isAnswering(chatId), "it still runs in the main process");

  bridge.turns.delete(chatId);
  bridge.chats.get(chatId)!.messages.push(said("Saved unseen."), closing());
  const endSending = beginSending(chatId);
  await checkWorkingLines();
  assert.ok(isAnswering(chatId), "a send ends its own turn");

  endSending();
  await checkWorkingLines();
  await until(() => texts(".agent-turn-answer").at(-1) === "Saved unseen.");
  assert.deepEqual([element("agentWorkingLine"), secondly.has(tick)], [null, false]);
});

test("the check leaves alone a turn that began after its question", async () => {
  const chatId = await openWith(exchanges(1));
  const first = await ask(chatId);
  bridge.answer("chatRunning", () => {
    first.end("Done.");
    bridge.begin(chatId);
    return { ok: true, chatIds: [] };
  });
  await checkWorkingLines();
  assert.ok(isAnswering(chatId));
});
