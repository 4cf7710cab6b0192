import {
  chatRecord,
  closing,
  exchange,
  listed,
  project,
  said,
  tool,
} from "../../../../../../test/pages/agents/records.ts";
import {
  bridge,
  openAgentsView,
  reloadAgentsView,
  toastText,
} from "../../../../../../test/pages/agents/view.ts";
import { assert, frame, picture, test, until } from "../../../../../../test/pages/harness.ts";
import type { ListedChat } from "../../../../../common/contract/records/chat.ts";
import { hasUnseen } from "../../../../../common/rules/chats/agent-chat-status.ts";
import { chatStatus } from "../chats/chat-activity.ts";
import { refreshChats } from "../chats/chat-list-loading.ts";
import { findChat } from "../chats/listed-chats.ts";
import { loaded } from "../chats/loaded-chats.ts";
import { openChat } from "../chats/open-chat.ts";
import { markChatRead } from "../chats/read-marks.ts";
import { element } from "../frame.ts";
import { redraw } from "../redraw.ts";
import { composerSettings } from "../settings/composer-settings.ts";
import { state } from "../state.ts";
import { anyAnswering, isAnswering, streamingFor } from "../work/send-state.ts";

const shop = project("shop");
const first = chatRecord({ agentName: "Checkout", messages: exchange("Fix it", "Fixed.") });
const second = chatRecord({ agentName: "Search", messages: exchange("Find it", "Found.") });
const open = () => openAgentsView({ projects: [shop], chats: [first, second], open: first.id });
const conversation = () => element("agentChatMessages")!.textContent;
const count = (text: string) => conversation().split(text).length - 1;

test("streamed words show, cost no list redraw, and stand once when they are saved", async () => {
  await open();
  const turn = bridge.begin(first.id);
  const { lists, all } = redraw;
  let listRedraws = 0;
  Object.assign(redraw, { lists: () => listRedraws++, all: () => listRedraws++ });
  const words = ["A ", "few ", "live ", "words"];
  for (const word of words) {
    turn.stream(word);
    await frame();
  }
  await until(() => count("A few live words") === 1);
  Object.assign(redraw, { lists, all });
  // A late answer about the project's folder may redraw the lists once.
  assert.ok(listRedraws < words.length, `${listRedraws} times`);

  turn.end("A few live words");
  turn.stream("too late");
  await until(() => !element("agentWorkingLine"));
  assert.deepEqual([count("A few live words"), count("too late")], [1, 0]);
});

test("a chat whose job is found after the start no longer counts as cut off", async () => {
  await open();
  const lists = (more: Partial<ListedChat>) =>
    bridge.answer("chatList", () => ({ ok: true, chats: [listed(first, more)] }));
  lists({ lastKind: "error", lastAt: Date.now() });
  await refreshChats();
  assert.equal(chatStatus(findChat(first.id)!), "error");
  lists({});
  bridge.tell(first.id, { kind: "job-running", running: true });
  await until(() => chatStatus(findChat(first.id)!) === "working");
});

test("the end of one turn leaves another chat's turn running", async () => {
  await open();
  const [one, other] = [bridge.begin(first.id), bridge.begin(second.id)];
  other.stream("still going");
  one.end("Done.");
  assert.deepEqual(
    [first, second].map(({ id }) => isAnswering(id)),
    [false, true],
  );
  assert.equal(streamingFor(second.id)?.text, "still going");
});

test("a chat opened in the middle of its turn shows each word once", async () => {
  await open();
  loaded.chatById.delete(second.id);
  const turn = bridge.begin(second.id);
  turn.stream("Saved already.");
  turn.save(said("Saved already."));
  turn.stream("Still live");
  await openChat(second.id);
  await until(() => count("Still live") === 1);
  assert.equal(count("Saved already."), 1);
});

test("a page that opens in the middle of an answer shows it from its first word, with its steps in place", async () => {
  await open();
  const turn = bridge.begin(first.id);
  const step = tool("Read", "totals.ts");
  turn.save(step);
  bridge.answer("chatCatchUp", () => {
    turn.stream("is the");
    const text = "Let me look.\n\nThe total is the";
    bridge.tell(first.id, { kind: "activity", startedAt: Date.now() });
    bridge.tell(first.id, { kind: "streamed", text, thinking: "", marks: [{ id: step.id, at: 14 }] });
    return { ok: true };
  });
  await reloadAgentsView();
  turn.stream(" sum.");
  await until(() => count("The total is the sum.") === 1);
  assert.match(conversation(), /Let me look\..*totals\.ts.*The total/s);

  for (const block of ["Let me look.", "The total is the sum."]) turn.save(said(block));
  await until(() => !streamingFor(first.id)?.text);
  await frame();
  assert.deepEqual([count("Let me look."), count("is the")], [1, 1]);
});

test("a turn whose end was lost ends with its activity, and shows what is on disk", async () => {
  await open();
  bridge.begin(first.id).stream("Half");
  bridge.chats.get(first.id)!.messages.push(said("Half, and the rest"), closing());
  bridge.turns.delete(first.id);
  bridge.tell(first.id, { kind: "activity", startedAt: 0 });
  await until(() => count("Half, and the rest") === 1 && !element("agentWorkingLine"));
  assert.equal(anyAnswering(), false);
});

test("a turn in a chat that isn't listed yet brings the chat into the list, at work", async () => {
  await open();
  const scheduled = { ...chatRecord({ agentName: "Nightly" }), repoPath: shop.path };
  bridge.chats.set(scheduled.id, scheduled);
  bridge.begin(scheduled.id);
  await until(() => element("agentNavList")!.textContent.includes("Nightly"));
  assert.ok(isAnswering(scheduled.id));
});

test("changed lines are added to the chat's total, of which the loaded messages are only a part", async () => {
  await open();
  findChat(first.id)!.changes = { added: 100, removed: 40 };
  const changed = (added: number) =>
    closing({ id: first.messages.at(-1)!.id, changes: { added, removed: 1, files: [] } as never });
  bridge.tell(first.id, { kind: "message-update", message: changed(5) });
  bridge.tell(first.id, { kind: "message-update", message: changed(7) });
  assert.deepEqual(findChat(first.id)!.changes, { added: 107, removed: 41 });
});

test("a new name reaches the list and the tab, and a failed save is told", async () => {
  await open();
  bridge.tell(first.id, { kind: "renamed", agentName: "Cart totals" });
  bridge.tell(first.id, { kind: "save-error", text: "A chat could not be saved." });
  await frame();
  assert.match(element("agentTabs")!.textContent, /Cart totals/);
  assert.match(element("agentNavList")!.textContent, /Cart totals/);
  assert.equal(toastText(), "A chat could not be saved.");
});

test("what a phone has chosen for a chat holds for the next message from the window", async () => {
  await open();
  bridge.tell(first.id, { kind: "settings-chosen", settings: { ...first, mode: "planner" } });
  await until(() => element("agentModeBtn")!.textContent === "Planner");
  assert.equal(composerSettings().mode, "planner");
});

test("words that are in memory alone are told of in their chat, until they are on disk", async () => {
  await open();
  const warning = () => element("agentChatMessages")!.querySelector(".agent-msg-error")?.textContent;
  bridge.tell(first.id, { kind: "unsaved", text: "The disk of /work/shop is full." });
  await until(() => warning()?.endsWith("could not be saved. The disk of /work/shop is full."));
  await picture("unsaved-words");
  bridge.tell(first.id, { kind: "unsaved", text: "" });
  await until(() => !warning());
});

test("how full an agent's memory is reaches the list too, from which Home tells it", async () => {
  await open();
  bridge.tell(first.id, { kind: "context", tokens: 2550, window: 258_400 });
  const { contextTokens, contextWindow } = findChat(first.id)!;
  assert.deepEqual([contextTokens, contextWindow], [2550, 258_400]);
});

test("a list of chats that had to be made again is told of by its project's name", async () => {
  await open();
  const { name, path } = state.spaces[0]!;
  bridge.push("onChatListRebuilt", { repoPath: path });
  await until(() => toastText()?.startsWith(`The list of chats in ${name} was damaged.`));
});

test("a notification opens its chat, or says that it is gone", async () => {
  await open();
  bridge.push("onFocusChat", { chatId: second.id });
  await until(() => count("Found.") === 1);
  bridge.push("onFocusChat", { chatId: "chat-deleted" });
  await until(() => toastText() === "That agent is no longer available.");
  assert.equal(state.activeChatId, second.id);
});

test("a turn that outlived a reload and ends before the user's eyes is not left unread", async () => {
  await open();
  const [watched, unseen] = [bridge.begin(first.id), bridge.begin(second.id)];
  await reloadAgentsView();
  await until(() => [first, second].every(({ id }) => isAnswering(id)));
  for (const turn of [watched, unseen]) {
    turn.save(said("Done.", { at: Date.now() + 60_000 }));
    turn.end();
  }
  await until(() => findChat(second.id)!.lastLine === "Done." && findChat(first.id)!.lastLine === "Done.");
  await until(() => !hasUnseen(findChat(first.id)!));
  assert.ok(hasUnseen(findChat(second.id)!));
});

test("a list that was read before a chat was seen doesn't make it unread again", async () => {
  await open();
  bridge.answer("chatMarkRead", () => ({ ok: false, error: "Not on disk yet." }));
  findChat(second.id)!.readAt = bridge.chats.get(second.id)!.readAt = 0;
  await markChatRead(second.id);
  await refreshChats();
  assert.equal(hasUnseen(findChat(second.id)!), false);
});
