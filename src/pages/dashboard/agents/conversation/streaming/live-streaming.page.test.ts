import { chatRecord, closing, said, tool } from "../../../../../../test/pages/agents/records.ts";
import { bridge, paneView, toastText } from "../../../../../../test/pages/agents/view.ts";
import { assert, frame, person, test, until } from "../../../../../../test/pages/harness.ts";
import { openChat } from "../../model/chats/open-chat.ts";
import { element } from "../../model/frame.ts";
import { redraw } from "../../model/redraw.ts";
import { state } from "../../model/state.ts";
import { streamingFor } from "../../model/work/send-state.ts";
import { streamFadeMs } from "../../turns/stream-fade.ts";
import { all, ask, atRest, exchanges, openWith, RICH_ANSWER, texts } from "../conversation.fixture.ts";

const liveText = () => element("agentStreamingText")?.textContent;

test("words after a pause are on screen in the very next frame, and those right behind them wait", async () => {
  const turn = await ask(await openWith(exchanges(1)));
  turn.stream("First");
  await frame();
  assert.equal(liveText(), "First");

  await until(() => performance.now() > paneView().nextStreamPaint + 50);
  turn.stream(" second");
  await frame();
  assert.equal(liveText(), "First second");

  paneView().nextStreamPaint = Number.POSITIVE_INFINITY;
  turn.stream(" third");
  await frame();
  assert.equal(liveText(), "First second");
  paneView().nextStreamPaint = 0;
  await frame();
  assert.equal(liveText(), "First second third");
});

test("a mark that is still open never shows, and one that stays open does once its line has ended", async () => {
  const turn = await ask(await openWith([]));
  for (const [piece, shown] of [
    ["Use *", "Use"],
    ["*the ", "Use the"],
    ["`a", "Use the a"],
    ["b` way*", "Use the ab way"],
    ["* for 2**8", "Use the ab way for 2**8"],
    ["\n`", "Use the ab way for 2**8"],
    ["``py\nf(**k", "Use the ab way for 2**8pyf(**k"],
    ["\n```\nor **not\n", "Use the ab way for 2**8pyf(**kor **not"],
  ] as const) {
    turn.stream(piece);
    await atRest();
    assert.equal(liveText(), shown);
  }
});

test("a growing answer keeps its nodes, and a selection in them lasts beyond its end", async () => {
  const turn = await ask(await openWith(exchanges(1)));
  const beginning = "The `first` paragraph.\n\nThe second is still";
  turn.stream(beginning);
  await atRest();
  const [first, second] = all("#agentStreamingText > p");
  element("agentComposerInput")!.blur();
  getSelection()!.setBaseAndExtent(first!.firstChild!, 0, second!.firstChild!, 10);
  const selected = String(getSelection());

  turn.stream(` growing.\n\n${RICH_ANSWER}`);
  await atRest();
  assert.ok(first!.isConnected && second!.isConnected);
  assert.equal(String(getSelection()), selected);

  getSelection()!.setBaseAndExtent(second!.firstChild!, 10, second!.firstChild!, 0);
  turn.save(said(`${beginning} growing.\n\n${RICH_ANSWER}`));
  turn.end();
  await atRest();
  assert.ok(!first!.isConnected && !streamingFor(state.activeChatId!));
  assert.equal(String(getSelection()), "The second");
  assert.notEqual(document.activeElement, element("agentComposerInput"));
  getSelection()!.removeAllRanges();
});

test("new words fade in, and those the stream had not let out fade in with the saved copy", async () => {
  const turn = await ask(await openWith([]));
  turn.stream("Seen already.");
  await atRest();
  assert.deepEqual(texts(".agent-stream-fresh"), []);
  paneView().nextStreamPaint = 0;
  turn.stream(" New.");
  redraw.now();
  assert.deepEqual(texts(".agent-stream-fresh"), [" New."]);
  const painted = performance.now();
  await until(() => performance.now() > painted + streamFadeMs());

  turn.stream(" Never shown.");
  turn.save(said("Seen already. New. Never shown."));
  redraw.now();
  assert.deepEqual(texts(".agent-stream-fresh"), [" Never shown."]);
  assert.deepEqual(all(".agent-note")[0]!.getAnimations(), [], "the entrance is not made twice");
});

test("what came while another chat was on screen is simply there, and what comes now fades in", async () => {
  const other = chatRecord({ messages: exchanges(1) });
  const chatId = await openWith(exchanges(1), [other]);
  const turn = await ask(chatId);
  await openChat(other.id);
  for (const n of [1, 2, 3]) {
    turn.save(said(`Note ${n}`));
    turn.save(tool("Bash", `npm test ${n}`));
  }
  const came = performance.now();
  await until(() => performance.now() > came + 600);
  const entering = () =>
    all(".agent-msg-tool, .agent-note").filter((row) => row.getAnimations().length > 0).length;
  await openChat(chatId);
  redraw.now();
  assert.deepEqual([all(".agent-msg-tool").length, entering()], [3, 0]);
  turn.save(tool("Bash", "npm test 4"));
  redraw.now();
  assert.equal(entering(), 1);
});

test("while the user types, new words are simply there", async () => {
  const turn = await ask(await openWith([]));
  turn.stream("Seen already.");
  await atRest();
  element("agentComposerInput")!.dispatchEvent(new Event("input"));
  paneView().nextStreamPaint = 0;
  turn.stream(" New.");
  redraw.now();
  assert.deepEqual([liveText(), texts(".agent-stream-fresh")], ["Seen already. New.", []]);
});

test("streamed words stand once, before the step that cut them off", async () => {
  const turn = await ask(await openWith([]));
  const rows = () => texts(".agent-note, .agent-tool-preview");
  turn.stream("one");
  await frame();
  turn.save(tool("Read", "a.ts"));
  turn.stream("two");
  await frame();
  assert.deepEqual(rows(), ["one", "a.ts", "two"]);
  assert.deepEqual(texts(".is-newest, .is-running"), ["two"]);

  turn.save(tool("Bash", "plan", { planCall: true }));
  await frame();
  assert.deepEqual(rows(), ["one", "a.ts", "two"]);

  turn.save(said("one", { writtenAt: 1 }));
  await frame();
  assert.deepEqual(rows(), ["one", "a.ts", "two"]);
});

test("live thinking is one line that stays open once opened, and goes when the turn closes", async () => {
  const chatId = await openWith([]);
  const turn = await ask(chatId);
  turn.stream("First this.\nThen that.", "thinking");
  await frame();
  await person.click(all(".is-live > summary")[0]!);
  turn.stream(" And more.", "thinking");
  await until(() => texts(".agent-thought-line")[0] === "Then that. And more.");
  turn.save(said("A note."));
  await frame();
  turn.stream("Again.", "thinking");
  await frame();
  assert.equal(all(".is-live[open]").length, 1);

  turn.save(closing());
  await frame();
  assert.deepEqual(all(".is-live, .agent-working"), []);
});

test("the working line shows the app's status and the tokens, and tells of a long silence once", async () => {
  const chatId = await openWith([]);
  await ask(chatId);
  bridge.tell(chatId, { kind: "working", text: "Writing a handover note" });
  bridge.tell(chatId, { kind: "usage-live", input: 1500, output: 20 });
  await frame();
  assert.match(
    texts(".agent-working")[0]!,
    /^Writing a handover note…\(\d+s {2}· {2}tokens so far 1\.5k in \/ 20 out\)$/,
  );

  const live = Object.assign(streamingFor(chatId)!, { status: "" });
  live.lastEventAt -= 30 * 60_000;
  await until(() => toastText().startsWith("No activity for 30 minutes."), "the ticker finds the silence");
  bridge.tell(chatId, { kind: "save-error", text: "Something else" });
  live.lastEventAt -= 31 * 60_000;
  await until(() => texts(".agent-working-label")[0] === "Still running, quiet for 61 min…");
  assert.equal(toastText(), "Something else");
});

test("a running helper's row says what the helper last said", async () => {
  const chatId = await openWith([]);
  const helper = { ...said(""), kind: "agent", name: "Explore" } as const;
  (await ask(chatId)).save(helper);
  redraw.now();
  bridge.tell(chatId, {
    kind: "agent-delta",
    messageId: helper.id,
    tools: 0,
    text: "First the cart.\nNow the invoice",
    at: Date.now(),
  });
  redraw.now();
  assert.equal(texts(".agent-helper-state").join(), "Now the invoice");
});
