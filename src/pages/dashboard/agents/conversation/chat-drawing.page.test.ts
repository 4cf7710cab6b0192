import { assertAccessible } from "../../../../../test/pages/accessibility.ts";
import { chatRecord, closing, exchange, said, tool, user } from "../../../../../test/pages/agents/records.ts";
import { bridge, paneView } from "../../../../../test/pages/agents/view.ts";
import { assert, frame, person, picture, test, until } from "../../../../../test/pages/harness.ts";
import type { ChatMessage } from "../../../../common/contract/records/chat-message.ts";
import { GO_ON_WORDS } from "../../../../common/rules/chats/going-on.ts";
import { refreshChats } from "../model/chats/chat-list-loading.ts";
import { loadChat } from "../model/chats/chat-loading.ts";
import { element } from "../model/frame.ts";
import { focusedPane, paneSlots } from "../model/panes.ts";
import { redraw } from "../model/redraw.ts";
import { state } from "../model/state.ts";
import { openPane } from "../shell/assembly.ts";
import { all, ask, atRest, exchanges, openWith, texts } from "./conversation.fixture.ts";
import { viewOf } from "./pane-view.ts";

const rows = () => all(".agent-turn > *");
const other = (kind: string, text: string, more = {}) => ({ ...said(text), kind, ...more }) as ChatMessage;

/** The rows of the conversation in a few words each. */
function outline(): string[] {
  return rows().map((row) => {
    if (row.matches(".agent-turn-footer")) return "footer";
    if (row.matches(".agent-msg-user-row")) return `> ${row.querySelector(".agent-question")?.textContent}`;
    return (row.querySelector(":scope > summary") ?? row).textContent;
  });
}

test("a live draw keeps the node of everything that did not change", async () => {
  const merged = [
    ...exchange("Start a job", "Started."),
    user("The job ended.", { origin: "job" }),
    said("It passed."),
    closing(),
  ];
  const messages = [...merged.map((message) => ({ ...message, at: 1000 })), ...exchanges(3, 1)];
  const chatId = await openWith(messages);
  const turn = await ask(chatId);
  turn.save(tool("Read", "a.ts"));
  await frame();
  const before = [...rows(), ...all(".agent-msg-tool")];
  const gone = () => before.filter((row) => !row.isConnected);

  all(".agent-tool-head")[0]!.focus();
  turn.save(tool("Read", "b.ts"));
  await frame();
  assert.deepEqual(gone(), []);
  assert.equal(document.activeElement, all(".agent-tool-head")[0]);
  assert.deepEqual(texts(".is-latest.is-running .agent-tool-preview"), ["b.ts"]);

  bridge.tell(chatId, { kind: "message-update", message: { ...messages[7]!, text: "Corrected." } });
  await frame();
  assert.deepEqual(
    gone().map((row) => row.classList[0]),
    ["agent-msg-text", "agent-turn-footer"],
  );
  assert.ok(outline().includes("Corrected."));
});

const LAST_NOTE = "This is the agent's last note. It stopped before writing a final answer.";
const ls = () => tool("Bash", "ls");

for (const [name, items, drawn] of [
  [
    "an answer after work",
    [ls(), other("thinking", "Hm"), said("Found it.")],
    ["Activity · 1 tool", "Found it."],
  ],
  ["a stop on a step", [said("Let me look."), ls(), ls()], ["Activity · 2 tools", "Let me look.", LAST_NOTE]],
  [
    "only a leaked notice",
    [said("<SYSTEM_MESSAGE>task finished</SYSTEM_MESSAGE>")],
    ["Activity", "No final answer was returned. Open Activity to read what it did."],
  ],
  [
    "a message added on the way",
    [ls(), user("Also this", { joined: true }), ls(), ls(), said("Both done.")],
    ["Activity · 1 tool", "> Also this", "Activity · 2 tools", "Both done."],
  ],
  [
    "a job's report",
    [said("I wait for the job."), ls(), closing(), user("It ended.", { origin: "job" }), said("Passed.")],
    ["Activity · 1 tool", "I wait for the job.", "It ended.", "Passed."],
  ],
  [
    "a job's report after Stop",
    [said("Half a"), closing({ stopped: true, durationMs: 5000 }), user("It ended.", { origin: "job" })],
    ["Half a", "Stopped after 5s", "It ended."],
  ],
  [
    "a failure said twice",
    [said("No luck"), other("error", "No luck"), other("error", "No  luck ")],
    ["No luckTry again"],
  ],
  ["an unknown kind", [other("weather", "Sunny")], ["Sunny"]],
] as const) {
  test(`a finished turn with ${name}`, async () => {
    await openWith([user("Go"), ...items, closing()]);
    assert.deepEqual(outline(), ["> Go", ...drawn, "footer"]);
  });
}

const CUT_OFF = "Tamsel closed before the agent had finished.";

for (const [how, items, drawn] of [
  ["a crash before its first words", [ls()], ["Activity · 1 tool"]],
  ["a crash after a note", [said("Let me look."), ls()], ["Activity · 1 tool", "Let me look."]],
  ["a crash in its answer", [ls(), said("Found")], ["Activity · 1 tool", "Found"]],
  ["a quit", [ls(), closing({ stopped: true, byQuit: true })], ["Activity · 1 tool"]],
] as const) {
  test(`a turn that ${how} cut off says so, and goes on from there until something follows it`, async () => {
    const chatId = await openWith([user("Go"), ...items]);
    assert.deepEqual(
      outline().filter((row) => row !== "footer"),
      ["> Go", ...drawn, `${CUT_OFF}Go on`],
    );
    await person.click(all(".agent-holdup-ways button")[0]!);
    await until(() => bridge.calls("chatSend").length > 0);
    assert.equal((bridge.calls("chatSend")[0]![0] as { text: string }).text, GO_ON_WORDS);
    await ask(chatId);
    assert.ok(outline().includes(CUT_OFF));
  });
}

test("what a quit cut off stays told, with its way on, when a job's report follows", async () => {
  const chatId = await openWith([user("Go"), said("Half a"), closing({ stopped: true, byQuit: true })]);
  const turn = bridge.begin(chatId);
  for (const row of [user("Job finished", { origin: "job" }), said("It passed."), closing()]) turn.save(row);
  await atRest();
  // The chat is free only once its disk has the closing row.
  bridge.tell(chatId, { kind: "turn-end", ok: true });
  bridge.tell(chatId, { kind: "activity", startedAt: 0 });
  await atRest();
  assert.deepEqual(outline(), ["> Go", "Half a", `${CUT_OFF}Go on`, "Job finished", "It passed.", "footer"]);
});

test("what a second quit cut off is told once, where the work stands", async () => {
  const cut = [said("Half a"), closing({ stopped: true, byQuit: true })];
  const report = user("Job failed", { origin: "job" });
  await openWith([user("Go"), ...cut, report, ...cut, report, said("It failed."), closing()]);
  const drawn = [
    "> Go",
    "Half a",
    "Job failed",
    "Half a",
    `${CUT_OFF}Go on`,
    "Job failed",
    "It failed.",
    "footer",
  ];
  assert.deepEqual(outline(), drawn);
});

test("a quit that cut off a turn with its subagent is told once", async () => {
  const told = "The subagent “Scout” was stopped when Tamsel closed.";
  const rows = [said("I go on."), other("error", told, { agentsCut: true })];
  await openWith([user("Go"), ...rows, closing({ stopped: true, byQuit: true })]);
  assert.deepEqual(texts(".agent-msg-error"), [`${told}Go on`]);
  await assertAccessible("a turn that was cut off");
  await person.resize(600, 700);
  await picture("cut-off-narrow");
});

test("what the reader opened stays open through a whole redraw, and is built only then", async () => {
  const chatId = await openWith([user("Go"), tool("Bash", "ls -la · List files"), said("Done."), closing()]);
  assert.deepEqual(all(".agent-msg-tool"), []);
  await person.click(all(".agent-turn-work > summary")[0]!);
  await person.press("Tab");
  await person.press("Enter");
  redraw.chat(chatId);
  await frame();
  assert.deepEqual(texts("[open] .agent-tool-body > *"), ["List files", "ls -la"]);
});

test("Escape shuts an open tool row without stopping the turn, and a selection does not shut it", async () => {
  const turn = await ask(await openWith([]));
  turn.save(ls());
  await atRest();
  const head = all(".agent-tool-head")[0]!;
  await person.click(head);
  getSelection()!.selectAllChildren(all(".agent-tool-body")[0]!);
  head.click();
  assert.equal(head.ariaExpanded, "true");
  getSelection()!.removeAllRanges();

  await person.press("Escape");
  assert.deepEqual([head.ariaExpanded, bridge.calls("chatStop")], ["false", []]);
});

test("a long message is clipped to the pane, and opens in place where that fits and else in the preview", async () => {
  await openWith([user("Short"), user("line\n".repeat(200))]);
  const [none, more] = all(".agent-question-more");
  assert.deepEqual([none!.hidden, more!.hidden], [true, false]);
  assert.ok(all(".agent-msg-user")[1]!.offsetHeight < paneView().scroller.clientHeight);

  const lines = all(".agent-question")[1]!.offsetHeight / 22 + 1;
  await person.click(more!);
  await until(() => document.querySelector(".agent-full-question")?.textContent === "line\n".repeat(200));

  const chatId = await openWith([user("line\n".repeat(lines))]);
  assert.deepEqual(texts(".agent-question-more"), ["View more"]);
  await person.click(all(".agent-question-more")[0]!);
  redraw.chat(chatId);
  await frame();
  assert.deepEqual(texts(".agent-question-more"), ["View less"]);
  assert.equal(all(".agent-question")[0]!.offsetHeight, lines * 22);
});

test("markup is text wherever it comes from", async () => {
  const evil = '<img src=x onerror="window.ran=1"><script>window.ran=1</script>\u202e\ud800';
  const model = { choiceId: "", label: evil, cli: evil, effort: "" } as const;
  const turn = await ask(
    await openWith([
      user(evil, { attachments: [{ name: evil, path: evil }] }),
      said(evil),
      other("error", `!${evil}`),
      closing({ model }),
    ]),
  );
  for (const message of [tool(evil, evil), other("thinking", evil), other("agent", evil, { name: evil })])
    turn.save(message);
  turn.stream(evil, "thinking");
  turn.stream(evil);
  await atRest();
  for (const shut of all("summary, .agent-tool-head")) shut.click();
  await frame();
  assert.deepEqual([all("img, script"), "ran" in window], [[], false]);
  assert.ok(
    texts(".agent-msg-text, .agent-question, .agent-tool-body, .agent-thought-body")
      .filter((text) => text !== "And now?")
      .every((text) => text.includes("<script>")),
  );
});

test("two panes each draw their own chat, and one whose chat is gone closes", async () => {
  const second = chatRecord({ messages: exchanges(1, 1) });
  const firstId = await openWith(exchange("In the first", "Yes."), [second]);
  const [first] = paneSlots.panes;
  const beside = openPane(second.id);
  await loadChat(second.id);
  for (const chatId of [firstId, second.id]) (await ask(chatId)).stream(chatId);
  await until(
    () =>
      viewOf(beside).liveNote?.node.textContent === second.id &&
      element("agentStreamingText")?.textContent === firstId,
  );
  assert.equal(document.querySelectorAll("#agentChatScroll, #agentWorkingLine").length, 2);
  assert.equal(state.activeChatId, firstId);

  bridge.chats.delete(second.id);
  await refreshChats();
  await until(() => !beside.root.isConnected);
  assert.ok(paneSlots.panes.length === 1 && focusedPane() === first);
});
