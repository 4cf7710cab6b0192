import { assertAccessible } from "../../../../../../test/pages/accessibility.ts";
import {
  chatRecord,
  closing,
  exchange,
  said,
  tool,
  user,
} from "../../../../../../test/pages/agents/records.ts";
import { bridge, reloadAgentsView, toastText } from "../../../../../../test/pages/agents/view.ts";
import { assert, frame, person, picture, test, until } from "../../../../../../test/pages/harness.ts";
import type { ChatMessage } from "../../../../../common/contract/records/chat-message.ts";
import { REDACTED_MARK } from "../../../../../common/rules/chats/redacted-mark.ts";
import { dialog } from "../../../../design/dialog.ts";
import { all, ask, atRest, openWith, texts } from "../../conversation/conversation.fixture.ts";
import { messageBox } from "../../model/chats/message-box.ts";
import { openChat } from "../../model/chats/open-chat.ts";
import { openInSplit } from "../../model/chats/split.ts";
import { focusedPane, paneForChat } from "../../model/panes.ts";
import { redraw } from "../../model/redraw.ts";
import { queueFor } from "../../model/work/send-state.ts";
import { fenced } from "../drawings/drawings.fixture.ts";

const asking = (...options: string[]) => `Which?\n\n${fenced("choices", options)}`;
const sent = () => bridge.calls("chatSend").map(([{ text }]) => text);
const editBox = () => all("#agentMsgEditBox")[0] as HTMLTextAreaElement | undefined;

function allowRewind(): void {
  bridge.answer("chatRewind", ({ chatId, messageId }) => {
    const chat = bridge.chats.get(chatId)!;
    chat.messages.length = chat.messages.findIndex(({ id }) => id === messageId);
    return { ok: true, chat } as never;
  });
}

test("a digit picks an option of the newest question, and in the message box it is a digit", async () => {
  const chatId = await openWith([
    ...exchange("One", asking("Old", "Older", "Oldest")),
    ...exchange("Two", asking("Red", "Blue")),
  ]);
  await assertAccessible("reply options");
  assert.deepEqual(all('[aria-label="Copy this answer"]'), []);
  const box = messageBox(focusedPane());
  box.focus();
  await person.type("2");
  assert.equal(box.value, "2");
  const letThrough = bridge.hold("chatSend");
  await person.press("Enter");
  await until(() => sent().at(-1) === "2");
  await atRest();
  letThrough();
  await until(() => bridge.turns.has(chatId));
  await atRest();
  assert.deepEqual(all(".agent-choice-group.is-live"), [], "answered in one's own words");
  bridge.turns.get(chatId)!.end(asking("Red", "Blue"));
  await atRest();

  box.blur();
  await person.type("3");
  assert.deepEqual([document.activeElement, box.value], [box, "3"], "there is no third option");
  await person.press("Backspace");
  box.blur();
  await person.type("2");
  await until(() => sent().at(-1) === "Blue");
  assert.equal(box.value, "");
  await atRest();
  assert.deepEqual(all(".agent-choice-group.is-live"), []);
  bridge.turns.get(chatId)!.end("Done.");
  await atRest();
  all("button.agent-choice")[0]!.click();
  await until(() => sent().at(-1) === "Old");
});

test("options that the agent went on from stay in view until the user says something", async () => {
  const chatId = await openWith([
    user("Paint it"),
    said(asking("Red", "Blue")),
    tool("Edit", "wall.ts"),
    said("Red it is."),
    closing(),
    user("Check the wall", { origin: "schedule" }),
    said("Dry."),
    closing(),
  ]);
  const shown = () => texts(".agent-turn > .agent-msg-text");
  assert.deepEqual([shown().length, all(".agent-choice-group.is-live").length], [3, 1]);
  all("button.agent-choice")[1]!.click();
  await until(() => bridge.turns.has(chatId));
  bridge.turns.get(chatId)!.end("Repainted.");
  await until(() => shown().join() === "Red it is.,Dry.,Repainted.");
});

test("an option pressed while the answer still arrives is queued once, and stays locked through a redraw", async () => {
  const chatId = await openWith([]);
  const turn = await ask(chatId);
  turn.stream(asking("Red", "Blue"));
  await until(() => all("button.agent-choice").length);
  await person.click(all("button.agent-choice")[1]!, { count: 2 });
  turn.save(said(asking("Red", "Blue")));
  redraw.chat(chatId);
  await atRest();
  assert.deepEqual(
    queueFor(chatId).map(({ text }) => text),
    ["Blue"],
  );
  assert.deepEqual(
    [all(".agent-choice:enabled"), texts(".agent-choice[aria-pressed] strong")],
    [[], ["Blue"]],
  );
});

test("an option of a review carries the review, and goes to the chat of its own pane", async () => {
  const review = {
    ...said(`Off by one.\n\n${fenced("choices", ["Fix it"])}`),
    kind: "review",
    name: "Ada",
  } as ChatMessage;
  const other = chatRecord({ messages: [...exchange("Build", "Built."), review] });
  const firstId = await openWith(exchange("Hello", "Hi."), [other]);
  await openInSplit(other.id);
  await person.click(messageBox(paneForChat(firstId)!));
  await until(() => document.querySelector("button.agent-choice"));
  await person.click(document.querySelector("button.agent-choice")!);
  await until(() => sent().length);
  const [{ chatId, display, text }] = bridge.calls("chatSend")[0]!;
  assert.deepEqual(
    [chatId, display, text],
    [
      other.id,
      "Fix it",
      "Fix it.\n\nThis answers the review of your last change by Ada. The review said:\n\nOff by one.",
    ],
  );
});

test("a closing yes-or-no question is answered once, or put away for good", async () => {
  const chatId = await openWith([
    ...exchange("One", "Shall I start?"),
    ...exchange("Two", "Ready. Shall I go ahead?"),
    { ...said("Looks right."), kind: "review" } as ChatMessage,
  ]);
  assert.deepEqual(texts(".agent-ask button"), ["Yes, go ahead", "No"]);
  await person.click(all(".agent-ask button")[0]!, { count: 2 });
  await until(() => bridge.turns.has(chatId));
  bridge.turns.get(chatId)!.end("Want more?");
  await atRest();
  await person.click(all(".agent-ask button")[1]!);
  redraw.chat(chatId);
  await frame();
  assert.deepEqual([sent(), all(".agent-ask")], [["Yes, go ahead."], []]);
});

test("a correction outlasts a redraw and a failed rewind, and then replaces its exchange", async () => {
  const attachments = [{ path: "/tmp/a.txt", name: "a.txt" }];
  const chatId = await openWith([
    ...exchange(`key ${REDACTED_MARK}`, "Noted."),
    user("Fix it", { attachments }),
    said("Old."),
    closing(),
  ]);
  all('[aria-label="Edit and send again"]')[0]!.click();
  assert.match(toastText(), /secret in this message was masked/);

  const { x, y } = all(".agent-question")[1]!.getBoundingClientRect();
  await person.click({ x: x + 5, y: y + 10 }, { count: 2 });
  await person.type(" never");
  await person.press("Escape");
  assert.deepEqual([editBox(), texts(".agent-question")[1]], [undefined, "Fix it"]);
  assert.deepEqual(bridge.calls("copyText"), [], "no word is copied over what the user may want to paste");

  all('[aria-label="Edit and send again"]')[1]!.click();
  await assertAccessible("a correction");
  await person.type(" n");
  redraw.chat(chatId);
  await frame();
  await person.type("ow");
  await person.press("Enter");
  await until(() => bridge.calls("chatRewind").length);
  assert.deepEqual([editBox()?.value, sent()], ["Fix it now", []]);

  allowRewind();
  await person.press("Enter");
  await until(() => sent().length);
  await atRest();
  assert.deepEqual(
    [sent(), texts(".agent-turn-answer"), editBox()],
    [["/tmp/a.txt\n\nFix it now"], ["Noted."], undefined],
  );
});

test("a pasted text that is taken out of a message doesn't go with its correction", async () => {
  const token = (number: number, lines: number) => `[Pasted text #${number} +${lines} lines]`;
  const attachments = ["/a.txt", "/agent-pastes/1", "/agent-pastes/2"].map((path) => ({ path, name: path }));
  const names = (...numbers: number[]) => numbers.map((number) => attachments[number]!.path).join("\n");
  for (const [before, after, files] of [
    [`${token(2, 60)} and ${token(1, 90)}`, `Only ${token(2, 60)}`, names(0, 2)],
    [`${token(2, 60)} and ${token(1, 90)}`, "Just say hello", names(0)],
    // Two messages that were asked again as one can have the same token.
    [`${token(1, 90)} and ${token(1, 90)}`, `${token(1, 90)} and ${token(1, 90)}`, names(0, 1, 2)],
    [`${token(1, 90)} and ${token(1, 90)}`, `Only ${token(1, 90)}`, names(0)],
  ] as const) {
    await openWith([user(before, { attachments }), said("Read."), closing()]);
    allowRewind();
    all('[aria-label="Edit and send again"]')[0]!.click();
    editBox()!.value = after;
    await person.press("Enter");
    await until(() => sent().length);
    assert.deepEqual(sent(), [`${files}\n\n${after}`]);
  }
});

test("a correction left half-written is there at the next Edit, until it is cancelled or sent", async () => {
  const other = chatRecord({ messages: exchange("Elsewhere", "Yes.") });
  const chatId = await openWith([...exchange("One", "First."), ...exchange("Two", "Second.")], [other]);
  allowRewind();
  const edit = (at: number) => all('[aria-label="Edit and send again"]')[at]!.click();
  edit(0);
  await person.type(" more");
  edit(1);
  await person.type(" too");
  await openChat(other.id);
  await atRest();
  await openChat(chatId);
  await atRest();
  assert.deepEqual(texts(".agent-question"), ["One", "Two"]);
  await reloadAgentsView();
  await openChat(chatId);
  await atRest();

  edit(0);
  assert.equal(editBox()!.value, "One more");
  await person.press("Escape");
  edit(0);
  assert.equal(editBox()!.value, "One");
  edit(1);
  assert.equal(editBox()!.value, "Two too");
  await person.press("Enter");
  await until(() => bridge.turns.has(chatId));
  bridge.turns.get(chatId)!.end("Anew.");
  await atRest();
  edit(1);
  assert.equal(editBox()!.value, "Two too");
});

test("what is typed while a correction is being sent is the next message", async () => {
  const chatId = await openWith(exchange("One", "First."));
  allowRewind();
  const letThrough = bridge.hold("chatRewind");
  all('[aria-label="Edit and send again"]')[0]!.click();
  await person.type(" more\nthen\nhalf");
  letThrough();
  await until(() => bridge.turns.has(chatId));
  const queued = queueFor(chatId).map(({ text }) => text);
  assert.deepEqual([sent(), queued, messageBox(focusedPane()).value], [["One more"], ["then"], "half"]);
});

test("the same words can be sent again, as to another model", async () => {
  const chatId = await openWith(exchange("One", "First."));
  allowRewind();
  all('[aria-label="Edit and send again"]')[0]!.click();
  await person.press("Enter");
  await until(() => bridge.turns.has(chatId));
  bridge.turns.get(chatId)!.end("Anew.");
  await atRest();
  assert.deepEqual([sent(), texts(".agent-turn-answer")], [["One"], ["Anew."]]);
});

test("an edit that takes later exchanges along asks first", async () => {
  const chatId = await openWith([
    ...exchange("One", "First."),
    ...exchange("Two", "Second."),
    user("Job done", { origin: "job" }),
    ...exchange("Three", "Third."),
  ]);
  allowRewind();
  all('[aria-label="Edit and send again"]')[0]!.click();
  await person.press("Enter");
  await until(() => dialog.isOpen());
  assert.match(document.querySelector(".t-dialog")!.textContent, /Take 2 later exchanges out of this chat\?/);
  await picture("edit-question");
  await assertAccessible("the question before an edit");
  await until(() => document.activeElement?.textContent === "Cancel");
  await person.press("Enter");
  await until(() => !document.querySelector(".t-dialog"));
  assert.deepEqual([editBox()?.value, bridge.calls("chatRewind")], ["One", []]);

  await until(() => document.activeElement === editBox());
  await person.type(" more");
  await person.press("Enter");
  await until(() => document.activeElement?.textContent === "Cancel");
  await person.click(document.querySelector(".t-dialog__foot button")!);
  await until(() => bridge.turns.has(chatId));
  bridge.turns.get(chatId)!.end("Anew.");
  await atRest();
  assert.deepEqual(texts(".agent-question"), ["One more"]);
  await picture("edited");
});

test("what was written at another computer meanwhile is shown and asked about before an edit or a retry takes it", async () => {
  const error = { ...said("The connection was lost."), kind: "error" } as ChatMessage;
  for (const [messages, button] of [
    [exchange("One", "First."), "Edit and send again"],
    [[user("One"), error, closing()], "Try again"],
  ] as const) {
    const chatId = await openWith([...messages]);
    allowRewind();
    bridge.chats.get(chatId)!.messages.push(...exchange("Two", "Second."));
    all("button")
      .find((found) => [found.ariaLabel, found.textContent].includes(button))!
      .click();
    if (editBox()) await person.press("Enter");
    await until(() => dialog.isOpen());
    assert.equal(texts(".agent-question").at(-1), "Two");
    assert.match(
      document.querySelector(".t-dialog")!.textContent,
      /Take 1 later exchange out of this chat\?/,
    );
    bridge.chats.get(chatId)!.messages.push(...exchange("Three", "Third."));
    await person.click(
      [...document.querySelectorAll(".t-dialog button")].find(
        ({ textContent }) => textContent === "Take out and send",
      )!,
    );
    await until(() => /Take 2 later/.test(document.querySelector(".t-dialog")?.textContent ?? ""));
    await person.press("Escape");
    await until(() => !document.querySelector(".t-dialog"));
    assert.deepEqual([bridge.calls("chatRewind"), sent()], [[], []]);
  }
});

test("a double click on the pencil opens the correction, and doesn't send it", async () => {
  await openWith(exchange("Why?", "The old answer."));
  await person.click(all('[aria-label="Edit and send again"]')[0]!, { count: 2 });
  await atRest();
  assert.deepEqual([editBox()?.value, bridge.calls("chatRewind")], ["Why?", []]);
  assert.equal(document.activeElement, editBox());
});

test("when a correction is refused, its words wait in the queue", async () => {
  const chatId = await openWith(exchange("Why?", "The old answer."));
  allowRewind();
  bridge.answer("chatSend", () => ({ ok: false, refused: true, error: "The disk is full." }));
  all('[aria-label="Edit and send again"]')[0]!.click();
  await person.type(" Really?");
  await person.press("Enter");
  await until(() => queueFor(chatId).some(({ text }) => text === "Why? Really?"));
});
