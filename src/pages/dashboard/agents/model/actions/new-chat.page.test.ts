import { chatRecord, exchange, project } from "../../../../../../test/pages/agents/records.ts";
import { bridge, openAgentsView, toastText } from "../../../../../../test/pages/agents/view.ts";
import { assert, frame, person, test, until } from "../../../../../../test/pages/harness.ts";
import { dialog } from "../../../../design/dialog.ts";
import { draftOf } from "../chats/message-box.ts";
import { openChat } from "../chats/open-chat.ts";
import { WELCOME_DONE_KEY } from "../chats/welcome-state.ts";
import { AGENTS_MODE, element } from "../frame.ts";
import { popupIsOpen } from "../popups.ts";
import { state } from "../state.ts";
import { queueFor } from "../work/send-state.ts";
import { createUntitledAgent } from "./new-chat.ts";

const shop = project("shop", { extraDirs: ["/work/lib"] });
const costly = chatRecord({
  fast: true,
  reviewerChoiceId: "claude:sonnet",
  messages: exchange("Hi", "Hello"),
});
const open = () => openAgentsView({ projects: [shop], chats: [costly], open: costly.id });

test("Ctrl+T makes a chat on the same model, without what costs extra, ready for typing", async () => {
  await open();
  await person.press("Control+T");
  await until(
    () => state.activeChatId !== costly.id && document.activeElement === element("agentComposerInput"),
  );
  const made = bridge.chats.get(state.activeChatId!)!;
  assert.deepEqual(
    [made.agentName, made.cwd, made.coderChoiceId, made.fast, made.reviewerChoiceId, made.extraDirs],
    ["Untitled", shop.path, "claude:opus", false, "", ["/work/lib"]],
  );
});

test("what is typed and sent before the new chat is there goes to it, not to the agent still on screen", async () => {
  for (const ask of [
    () => person.press("Control+T"),
    () => person.press("Control+F"),
    () => person.click(element("agentNewTab")!),
  ]) {
    await open();
    await person.type("half  thought");
    for (let back = 0; back < " thought".length; back++) await person.press("ArrowLeft");
    const release = bridge.hold("prepareAgent");
    await ask();
    for (const words of ["go", "on"]) {
      await person.type(words);
      await person.press("Enter");
    }
    release();
    await until(() => bridge.calls("chatSend").length > 0);
    const [{ chatId, text }] = bridge.calls("chatSend")[0]!;
    assert.deepEqual([chatId === costly.id, text, draftOf(costly.id).text], [false, "go", "half  thought"]);
    await until(() => queueFor(chatId).some((message) => message.text === "on"));
  }
});

test("tasks typed one after the other, while their chats are still being made, reach a chat each", async () => {
  await open();
  await person.type("half  thought");
  for (let back = 0; back < " thought".length; back++) await person.press("ArrowLeft");
  const makeFirst = bridge.hold("prepareAgent");
  await person.press("Control+T");
  await person.type("one\n");
  await person.press("Control+T");
  await person.type("tw");
  const makeOthers = bridge.hold("prepareAgent");
  makeFirst();
  await until(() => bridge.calls("chatSend").length === 1);
  await person.type("o");
  await person.press("Control+T");
  await person.type("three\n");
  makeOthers();
  await until(() => bridge.calls("chatSend").length === 2);

  const [one, three] = bridge.calls("chatSend").map(([request]) => request);
  const others = [...bridge.chats.keys()].filter((id) => id !== one!.chatId && id !== three!.chatId);
  assert.deepEqual([one!.text, three!.text, state.activeChatId], ["one", "three", three!.chatId]);
  assert.deepEqual(others.map((id) => draftOf(id).text).sort(), ["half  thought", "two"]);
});

test("when a chat can't be made that was left already, what was typed for it is in the box again", async () => {
  await open();
  const release = bridge.hold("prepareAgent");
  bridge.answer("chatCreate", () => ({ ok: false, error: "The disk is full." }));
  for (const words of ["one", "two"]) {
    await person.press("Control+T");
    await person.type(`${words}\n`);
  }
  release();
  await until(() => bridge.calls("chatCreate").length === 2);
  await until(() => draftOf(costly.id).text === "one\ntwo");
  assert.deepEqual(bridge.calls("chatSend"), []);
});

test("a new chat doesn't come over the one that the user has gone to meanwhile, and gets what was typed for it", async () => {
  const other = chatRecord({ messages: exchange("Hi", "Hello") });
  await openAgentsView({ projects: [shop], chats: [costly, other], open: costly.id });
  const release = bridge.hold("prepareAgent");
  await person.press("Control+T");
  await person.type("for the new one\n");
  await openChat(other.id);
  await person.type("for the other\n");
  await person.type("half");
  release();
  await until(() => bridge.calls("chatSend").length === 2);
  const sent = bridge.calls("chatSend").map(([{ chatId, text }]) => [chatId === other.id, text]);
  assert.deepEqual(sent, [
    [true, "for the other"],
    [false, "for the new one"],
  ]);
  assert.deepEqual([state.activeChatId, draftOf(other.id).text], [other.id, "half"]);
});

test("whoever comes back before the new chat is there writes in the chat that they came back to", async () => {
  const other = chatRecord({ messages: exchange("Hi", "Hello") });
  await openAgentsView({ projects: [shop], chats: [costly, other], open: costly.id });
  const release = bridge.hold("prepareAgent");
  await person.press("Control+T");
  await person.type("new\n");
  await openChat(other.id);
  await openChat(costly.id);
  await person.type("old");
  release();
  await until(() => bridge.calls("chatSend").length > 0);
  const [{ chatId, text }] = bridge.calls("chatSend")[0]!;
  assert.deepEqual([text, draftOf(chatId).text, draftOf(costly.id).text], ["new", "", "old"]);
  assert.equal(state.activeChatId, costly.id);
});

test("whoever goes to the first of two new chats writes there, while the second is still being made", async () => {
  await open();
  const makeFirst = bridge.hold("prepareAgent");
  await person.press("Control+T");
  await person.press("Control+T");
  const makeSecond = bridge.hold("prepareAgent");
  makeFirst();
  await until(() => state.chats.length === 2 && bridge.calls("prepareAgent").length === 2);
  const first = state.chats.find(({ id }) => id !== costly.id)!.id;
  await openChat(first);
  await person.type("for the first");
  makeSecond();
  await until(() => state.chats.length === 3);
  await frame();
  assert.deepEqual([state.activeChatId, draftOf(first).text], [first, "for the first"]);
});

test("undo doesn't bring back what was typed for a new chat", async () => {
  await open();
  const release = bridge.hold("prepareAgent");
  await person.press("Control+T");
  await person.type("teh");
  for (const key of ["Backspace", "Backspace", "h", "e"]) await person.press(key);
  release();
  await until(() => state.activeChatId !== costly.id);
  assert.equal(draftOf(state.activeChatId!).text, "the");
  await openChat(costly.id);
  await person.press("Control+z");
  assert.equal(draftOf(costly.id).text, "");
});

test("of two chats that are asked for in one breath, each gets its own words", async () => {
  // The first message waits for the list of accounts, and until then its words are still in the box.
  for (const [pause, keys] of [
    [10, []],
    [60, []],
    [10, ["Home"]],
  ] as const) {
    await open();
    const slowly = async <Answer>(answer: Answer) => {
      await new Promise((done) => setTimeout(done, 120));
      return answer;
    };
    bridge.answer("request", () => slowly({ ok: true, connections: [], chosen: [] } as never));
    await person.press("Control+T");
    await person.type("one");
    for (const key of keys) await person.press(key);
    await person.press("Enter");
    await new Promise((done) => setTimeout(done, pause));
    await person.press("Control+T");
    await person.type("two\n");
    await until(() => bridge.calls("chatSend").length === 2);
    const sent = bridge.calls("chatSend").map(([{ text }]) => text);
    const chats = new Set([costly.id, ...bridge.calls("chatSend").map(([{ chatId }]) => chatId)]);
    assert.deepEqual([sent.sort(), chats.size], [["one", "two"], 3], `${pause} ${keys}`);
  }
});

test("in a project without chats, too, each of two gets its own words, whichever comes first", async () => {
  for (const [start, stored] of [
    ["first message", {}],
    ["Control+T", { [WELCOME_DONE_KEY]: "1" }],
  ] as const) {
    await openAgentsView({ projects: [shop], chats: [], stored });
    const release = bridge.hold("prepareAgent");
    if (start === "Control+T") await person.press(start);
    await person.type("one\n");
    await person.press("Control+T");
    await person.type("two\n");
    release();
    await until(() => bridge.calls("chatSend").length === 2);
    const sent = bridge.calls("chatSend").map(([{ text }]) => text);
    const chats = new Set(bridge.calls("chatSend").map(([{ chatId }]) => chatId));
    assert.deepEqual([sent, chats.size, bridge.chats.size], [["one", "two"], 2, 2], start);
    assert.deepEqual(
      [...chats].map(draftOf).map(({ text }) => text),
      ["", ""],
      start,
    );
  }
});

test("a double click on any button for a new chat makes one", async () => {
  for (const button of ["#agentNewAgentBtn", "#agentNewTab", ".agent-space-add", ".agent-cta button"]) {
    await openAgentsView({ projects: [shop], stored: { [WELCOME_DONE_KEY]: "1" } });
    await person.click(document.querySelector(button)!, { count: 2 });
    await until(() => state.activeChatId);
    await frame();
    assert.equal(bridge.calls("chatCreate").length, 1, button);
  }
});

test("Ctrl+T and a first message at once make one chat", async () => {
  await openAgentsView({ projects: [shop], chats: [] });
  const release = bridge.hold("prepareAgent");
  await person.press("Control+T");
  await person.type("go");
  await person.press("Enter");
  release();
  await until(() => bridge.calls("chatSend").length > 0);
  assert.deepEqual([bridge.calls("chatSend")[0]![0].text, bridge.calls("chatCreate").length], ["go", 1]);
});

test("a folder that is gone makes no chat, and the user is told", async () => {
  await open();
  bridge.answer("prepareAgent", () => ({ ok: false, error: "That project folder is gone. Pick it again." }));
  await person.press("Control+T");
  await until(() => toastText() === "That project folder is gone. Pick it again.");
  assert.deepEqual(bridge.calls("chatCreate"), []);
});

test("typing with the caret nowhere goes into the message box, first letter included", async () => {
  await open();
  const box = element<HTMLTextAreaElement>("agentComposerInput")!;
  box.blur();
  for (const key of ["h", "i"]) await person.press(key);
  assert.equal(box.value, "hi");
});

test("selected text can be copied, and what is typed or pasted next goes into the message box", async () => {
  await open();
  const box = element<HTMLTextAreaElement>("agentComposerInput")!;
  for (const [key, isForBox] of [
    ["Control+C", false],
    ["h", true],
    ["Control+V", true],
  ] as const) {
    box.blur();
    getSelection()!.selectAllChildren(element("agentChatMessages")!);
    await person.press(key);
    assert.equal(document.activeElement === box, isForBox, key);
    assert.equal(getSelection()!.toString().includes("Hello"), !isForBox, key);
  }
  assert.ok(box.value.startsWith("h"));
});

test("Ctrl+L takes the caret to the message box, but not on another screen", async () => {
  await open();
  for (const isShown of [false, true]) {
    document.body.classList.toggle(AGENTS_MODE, isShown);
    await frame();
    element("agentNewAgentBtn")!.focus();
    await person.press("Control+L");
    assert.equal(document.activeElement?.id, isShown ? "agentComposerInput" : "agentNewAgentBtn");
  }
});

test("a chat is made where it was asked for, also when the user has moved on meanwhile", async () => {
  const blog = project("blog");
  await openAgentsView({ projects: [project("docs"), blog], chats: [{ ...costly, repoPath: blog.path }] });
  const release = bridge.hold("prepareAgent");
  const making = createUntitledAgent();
  await openChat(costly.id);
  release();
  const made = bridge.chats.get((await making)!.id)!;
  assert.deepEqual([made.repoPath, made.cwd, made.fast], ["/work/docs", "/work/docs", false]);
});

test("a new chat has the rights of the chat where it was asked for, whichever is on screen once it is made", async () => {
  const free = chatRecord({ approvalLevel: "full", mode: "build", messages: exchange("Hi", "Hello") });
  const strict = chatRecord({ approvalLevel: "ask", mode: "planner", messages: exchange("Hi", "Hello") });
  await openAgentsView({ projects: [shop], chats: [free, strict], open: strict.id });
  const release = bridge.hold("prepareAgent");
  const making = createUntitledAgent(() => true);
  await until(() => bridge.calls("prepareAgent").length > 0);
  await openChat(free.id);
  release();
  const made = await making;
  assert.deepEqual([made?.approvalLevel, made?.mode], ["ask", "planner"]);
});

test("Ctrl+T closes a menu, and is not for the view from the moment a dialog opens", async () => {
  await open();
  dialog.open({ title: "Sure?" });
  document.body.dispatchEvent(new KeyboardEvent("keydown", { key: "t", ctrlKey: true, bubbles: true }));
  dialog.close(true);
  assert.deepEqual(bridge.calls("prepareAgent"), []);

  await person.click(document.querySelector("[data-chat-id]")!, { button: "right" });
  await until(popupIsOpen);
  await person.press("Control+T");
  await until(() => state.activeChatId !== costly.id && !popupIsOpen());
});
