import { CATALOG } from "../../../../../test/pages/agents/bridge.ts";
import { chatRecord, project } from "../../../../../test/pages/agents/records.ts";
import { bridge, setTheme, toastText } from "../../../../../test/pages/agents/view.ts";
import { assert, frame, person, test, until } from "../../../../../test/pages/harness.ts";
import type { ApprovalMessage, ApprovalRow } from "../../../../common/contract/records/chat-message.ts";
import type { ModelCatalog } from "../../../../common/contract/records/clis.ts";
import { justBeforePress, timeToSee } from "../../../design/page.fixture.ts";
import { draftOf, readComposer, unmadeChatIn } from "../model/chats/message-box.ts";
import { openChat } from "../model/chats/open-chat.ts";
import { focusedPane } from "../model/panes.ts";
import { sendQuickReply } from "../model/sending/quick-reply.ts";
import { reloadModelCatalog } from "../model/settings/model-catalog.ts";
import { catalog } from "../model/settings/model-choices.ts";
import { state } from "../model/state.ts";
import {
  answerModels,
  becomes,
  box,
  drawn,
  MODELS,
  model,
  openComposer,
  openWelcome,
  PROJECT,
  queue,
  runningTurn,
  saved,
  send,
  sent,
  startTurn,
} from "./composer.fixture.ts";
import { acceptFiles, addAttachments } from "./files/attaching.ts";

test("Enter sends the words with the chat's settings, and the turn shows as working before any answer", async () => {
  await openComposer({ effort: "max", fast: true, mode: "planner" });
  const letThrough = bridge.hold("chatSend");
  await person.type("one");
  await person.press("Shift+Enter");
  await send("two ");
  assert.deepEqual(
    [box().value, drawn("#agentStopBtn").hidden, drawn("#agentSendBtn").hidden],
    ["", false, true],
  );

  letThrough();
  const { request, end } = await runningTurn("one\ntwo");
  const { coderChoiceId, effort, fast, mode } = request!.settings!;
  assert.deepEqual([coderChoiceId, effort, fast, mode], ["claude:opus", "max", true, "planner"]);
  end("Done.");
  await until(() => drawn("#agentStopBtn").hidden);
  assert.equal(drawn("#agentSendBtn").disabled, true);
});

test("for a second after Stop has gone, a press in its place doesn't send the half-written words", async () => {
  await openComposer();
  const { end } = await startTurn();
  await person.type("half a thought");
  const { x, y, width, height } = drawn("#agentStopBtn").getBoundingClientRect();
  const place = { x: x + width / 2, y: y + height / 2 };
  await justBeforePress(async () => {
    end("Done.");
    await until(() => drawn("#agentStopBtn").hidden);
  });
  assert.ok(drawn("#agentSendBtn").contains(document.elementFromPoint(place.x, place.y)));
  await person.click(place);
  assert.deepEqual([sent().length, box().value], [1, "half a thought"]);
  await timeToSee(3500);
  await person.click(place);
  await until(() => sent().length === 2);
});

test("after a choice in one of the composer's menus by mouse, one writes on and sends, and by keys one stays there", async () => {
  const choosePlanner = () => person.click(drawn('.agent-choice-menu [aria-checked="false"]'));
  await openComposer();
  await person.type("Plan it");
  await person.click(drawn("#agentModeBtn"));
  await choosePlanner();
  await until(() => drawn("#agentModeBtn").textContent === "Planner");
  await person.type(" well\n");
  const { request } = await runningTurn("Plan it well");
  assert.equal(request!.settings!.mode, "planner");

  drawn("#agentModeBtn").focus();
  await person.press("Enter");
  await person.press("ArrowUp");
  await person.press("Enter");
  await until(() => drawn("#agentModeBtn").textContent === "Build");
  assert.equal(document.activeElement, drawn("#agentModeBtn"));
});

test("a mode's name in front of a request switches to that mode first, and goes along where it is the mode", async () => {
  await openComposer();
  await person.type("/planner rename the cart\n");
  const { request, end } = await runningTurn("rename the cart");
  assert.equal(request!.settings!.mode, "planner");
  end("Done.");
  await until(() => drawn("#agentStopBtn").hidden);
  await person.type("/planner again\n");
  await becomes(sent, ["rename the cart", "/planner again"]);
});

test("an input method composes in the box, and the Enter that finishes its word sends nothing", async () => {
  await openComposer();
  await person.compose("하");
  // Whatever draws the composer meanwhile must leave the unfinished word alone.
  bridge.begin("a").end("From a schedule.");
  await frame();
  await person.compose("한");
  await person.finishComposing("한");
  assert.deepEqual([box().value, sent()], ["한", []]);
  await person.press("Enter");
  await becomes(sent, ["한"]);
});

test("Enter pressed twice with no chat open makes one chat and sends the words once", async () => {
  await openWelcome();
  const letThrough = bridge.hold("chatCreate");
  await send("first");
  await person.press("Enter");
  assert.equal(box().value, "first");

  letThrough();
  await becomes(sent, ["first"]);
  assert.deepEqual([bridge.chats.size, box().value, draftOf(unmadeChatIn(PROJECT.id)).text], [1, "", ""]);
});

test("what is typed after Enter while the first chat is made is the next message, and goes at its own Enter", async () => {
  await openWelcome();
  const letThrough = bridge.hold("chatCreate");
  await send("one");
  await send("two");
  await person.type("half a thou");
  letThrough();
  await until(() => sent().length > 0);
  const [chatId] = bridge.chats.keys();
  await runningTurn("one", chatId);
  await becomes(() => [sent(), queue().length, box().value], [["one"], 1, "half a thou"]);
  bridge.turns.get(chatId!)!.end("Done.");
  await becomes(sent, ["one", "two"]);
});

test("a first message goes though the user has gone on to another chat, which stays on screen", async () => {
  const blog = project("blog");
  const other = { ...chatRecord({ id: "b" }), repoPath: blog.path };
  await openWelcome({ projects: [PROJECT, blog], chats: [other] });
  const letThrough = bridge.hold("chatCreate");
  await send("first");
  await openChat("b");
  await person.type("half a thought");
  letThrough();
  await becomes(sent, ["first"]);
  const [{ chatId, repoPath }] = bridge.calls("chatSend")[0]!;
  assert.deepEqual(
    [repoPath, draftOf(chatId).text, state.activeChatId, box().value],
    [PROJECT.path, "", "b", "half a thought"],
  );
});

test("when the first chat can't be made, the words stay in the box and can be sent again", async () => {
  await openWelcome();
  bridge.answer("chatCreate", () => ({ ok: false, error: "The disk is full." }));
  await send("first");
  await becomes(toastText, "The disk is full.");
  assert.equal(box().value, "first");

  const letThrough = bridge.hold("chatCreate");
  await person.press("Enter");
  await send("second");
  await person.type("half");
  letThrough();
  await becomes(() => box().value, "first\nsecond\nhalf");
  bridge.reset();
  await person.press("Enter");
  await becomes(sent, ["first\nsecond\nhalf"]);
});

test("what is typed after Enter on a picture alone is the next message, also while that waits", async () => {
  await openComposer();
  addAttachments(focusedPane(), [{ path: "/drops/shot.png", name: "shot.png" }]);
  bridge.answer("listSavedModels", () => ({ ok: false, error: "No saved model list yet" }));
  const letThrough = bridge.hold("listModels");
  catalog.choices = [];
  const reading = reloadModelCatalog();
  await person.press("Enter");
  await person.type("and th");
  letThrough();
  await reading;
  await becomes(() => [sent(), box().value], [["/drops/shot.png"], "and th"]);
});

test("a message that waits for the model list goes from its own chat once another one is on screen", async () => {
  await openComposer();
  bridge.answer("listSavedModels", () => ({ ok: false, error: "No saved model list yet" }));
  const letThrough = bridge.hold("listModels");
  catalog.choices = [];
  const reading = reloadModelCatalog();
  await send("for a");
  await openChat("b");
  await person.type("half a thought");

  letThrough();
  await reading;
  await becomes(sent, ["for a"]);
  assert.deepEqual(
    [bridge.calls("chatSend")[0]![0].chatId, box().value, draftOf("a").text],
    ["a", "half a thought", ""],
  );
});

test("without an installed agent nothing is sent or made", async () => {
  await openWelcome({
    prepare: () => answerModels(MODELS.map((choice) => ({ ...choice, available: false }))),
  });
  await send("hello");
  await becomes(toastText, "Add an agent first, in Settings, Agents. Your message is still in the box.");
  assert.deepEqual([box().value, bridge.chats.size], ["hello", 0]);
});

test("the first message waits for an installed agent that has not named its models yet", async () => {
  const choices = MODELS.map((choice) => ({ ...choice, available: false }));
  await openWelcome({ prepare: () => answerModels(choices) });
  await until(() => !catalog.loading);
  answerModels(MODELS);
  const named = bridge.hold("listModels");
  const effortByCli = {} as ModelCatalog["effortByCli"];
  const installed = { opencode: "/bin/opencode" };
  bridge.answer("listSavedModels", () => ({ ok: true, choices, effortByCli, installed, checks: {} }));
  const reading = reloadModelCatalog();
  await send("hello");
  await until(() => catalog.installed.opencode);
  assert.deepEqual([sent(), toastText()], [[], ""]);
  named();
  await reading;
  await becomes(sent, ["hello"]);
});

test("an installed agent that was too slow to name its models is asked again, and then gets the message", async () => {
  const choices = MODELS.map((choice) => ({ ...choice, available: false }));
  const silent = { ok: true, ...CATALOG, choices, installed: { opencode: "/bin/opencode" } } as const;
  let listed = () => {};
  await openWelcome({
    prepare() {
      bridge.answer("listModels", () => silent);
      bridge.answer("listSavedModels", () => silent);
      bridge.answer("refreshModels", () => ({ ...silent, choices: [model("opencode:a/b", "B")] }));
      listed = bridge.hold("refreshModels");
    },
  });
  await until(() => !catalog.loading);
  await send("hello");
  assert.deepEqual(
    [drawn("#agentModelBtn").ariaLabel, sent(), toastText()],
    ["Agent: Loading models", [], ""],
  );
  assert.ok(!document.body.textContent.includes("Add an agent"));
  listed();
  await becomes(sent, ["hello"]);
});

test("each chat answers by itself: an idle one sends at once while another's message waits", async () => {
  await openComposer();
  const turn = await startTurn("a1");
  await send("a2");
  await openChat("b");
  assert.deepEqual([queue(), drawn("#agentStopBtn").hidden], [[], true]);
  await startTurn("b1", "b");

  turn.end("Done.");
  await runningTurn("a2");
  assert.deepEqual([saved("a"), saved("b")], [["a1", "a2"], ["b1"]]);
});

test("the failure of a chat that nobody is watching is told", async () => {
  await openComposer();
  const turn = await startTurn();
  await openChat("b");
  turn.end("", { ok: false, error: "The agent crashed." });
  await becomes(toastText, "The agent crashed.");
});

test("a message or a reply's button ends the turn that only waits on a job, and goes as its own turn", async () => {
  for (const act of [() => send("meanwhile"), async () => void sendQuickReply("a", "meanwhile")]) {
    await openComposer();
    const turn = bridge.begin("a");
    bridge.tell("a", { kind: "job-wait", waiting: true });
    bridge.answer("chatRelease", () => {
      turn.end();
      return { ok: true, released: true };
    });
    await act();
    await runningTurn("meanwhile");
    assert.deepEqual([sent(), queue(), bridge.calls("chatJoin")], [["meanwhile"], [], []]);
  }
});

test("commands change the composer and send nothing; a command with more words is a message", async () => {
  await openComposer();
  await send("/Planner");
  assert.deepEqual(
    [toastText(), drawn("#agentModeBtn").textContent],
    ["Switched to Planner mode", "Planner"],
  );
  await send("/gojo");
  assert.equal(toastText(), "/gojo is now part of Build mode. Switched to Build.");
  await send("/model of the cart");
  await becomes(sent, ["/model of the cart"]);
});

test("the theme commands name a theme, or go to the next one and round the end", async () => {
  await openComposer();
  for (const command of ["/Ubuntu", "/theme   tamsel", "/theme"]) await send(command);
  setTheme("green");
  await send("/theme");
  setTheme("tamsel");
  const chosen = bridge.calls("setAgentTheme").map(([theme]) => theme);
  assert.deepEqual([chosen, sent()], [["ubuntu", "tamsel", "light", "tamsel"], []]);
});

function request(more: Partial<ApprovalRow>): ApprovalMessage {
  const card = {
    kind: "command",
    title: "Run",
    detail: "rm -r build",
    canSession: false,
    denyEnds: false,
  } as const;
  const approval = {
    ...card,
    requestId: "r1",
    cli: "claude",
    state: "waiting",
    reasonReaches: true,
    ...more,
  } as const;
  return { id: "m-ask", role: "assistant", kind: "approval", text: "", at: Date.now(), approval };
}

test("words typed under a waiting request deny it, and leave the box only once the agent has them", async () => {
  await openComposer();
  const turn = await startTurn();
  assert.equal(box().placeholder, "Add to what the agent is doing");
  turn.save(request({}));
  assert.equal(box().placeholder, "Answer above, or type here to deny with your words");
  bridge.answer("chatApproval", () => ({ ok: false, error: "That request is over." }));
  await send("keep it");
  await becomes(toastText, "That request is over.");
  assert.equal(box().value, "keep it");

  bridge.answer("chatApproval", () => ({ ok: true }));
  const take = bridge.hold("chatApproval");
  await person.press("Enter");
  await person.type("then");
  take();
  await until(() => box().value === "then", "only the next words to stay");
  const [answer] = bridge.calls("chatApproval").at(-1)!;
  assert.deepEqual([answer.decision, answer.message, queue()], ["deny", "keep it", []]);
});

test("words begun before the agent asked are no answer to it, and wait as a message", async () => {
  await openComposer();
  const turn = await startTurn();
  await person.type("then run");
  await frame();
  turn.save(request({}));
  await send(" the tests");
  await becomes(queue, ["then run the tests: Waits until the agent finishes"]);
  await person.click(
    [...document.querySelectorAll("button")].find(({ textContent }) => textContent === "Edit")!,
  );
  await until(() => box().value === "then run the tests");
  await send(" again");
  await becomes(queue, ["then run the tests again: Waits until the agent finishes"]);
  assert.deepEqual(bridge.calls("chatApproval"), []);
  await send("not this");
  await until(() => bridge.calls("chatApproval").length === 1);
});

test("after another mode was chosen, words typed under a request stop the turn and are the next message", async () => {
  for (const more of [{}, { reasonReaches: false, denyEnds: true }]) {
    await openComposer();
    const turn = await startTurn();
    await send("then run the tests");
    turn.save(request(more));
    bridge.tell(state.activeChatId!, { kind: "asks-user", waiting: true });
    await send("/planner list the steps");
    const { request: next, end } = await runningTurn("list the steps");
    assert.deepEqual([next!.settings!.mode, bridge.calls("chatApproval")], ["planner", []]);
    end("First the form.");
    await runningTurn("then run the tests");
  }
});

test("when the reason doesn't reach the agent, the words follow as a message", async () => {
  await openComposer();
  (await startTurn()).save(request({ reasonReaches: false }));
  const take = bridge.hold("chatApproval");
  await send("keep it");
  await person.type("then");
  take();
  await becomes(queue, ["keep it: Waits until the agent finishes"]);
  assert.deepEqual([bridge.calls("chatApproval").length, box().value], [1, "then"]);
});

test("a picture that is pasted with the reason goes with it, and not with the next message", async () => {
  await openComposer();
  (await startTurn()).save(request({}));
  Object.assign(window.zpAgent, { filePath: () => "" });
  bridge.answer("saveDroppedFile", () => ({ ok: true, path: "/drops/shot.png" }));
  const release = bridge.hold("saveDroppedFile");
  await person.type("like this");
  void acceptFiles(focusedPane(), [new File(["x"], "shot.png")], "paste");
  for (const key of ["Home", "Enter"]) await person.press(key);
  await until(() => bridge.calls("chatApproval").length === 1);
  await person.type("then");
  // It waits for its picture there, while the user looks at another chat.
  await openChat("b");
  release();
  await frame();
  await openChat("a");
  await becomes(queue, ["like this: Waits until the agent finishes"]);
  assert.deepEqual(readComposer(focusedPane()), { text: "then", attachments: [], pastes: [] });
});

test("where a no ends the turn, the words go next, and then what has waited", async () => {
  await openComposer();
  const turn = await startTurn();
  await send("then run the tests");
  turn.save(request({ reasonReaches: false, denyEnds: true }));
  await send("keep it");
  await until(() => queue().length === 2);
  turn.end("", { ok: false, stopped: true });
  (await runningTurn("keep it")).end("Kept.");
  await runningTurn("then run the tests");
});

test("after Deny and stop, what has waited is left to the user", async () => {
  await openComposer();
  const turn = await startTurn();
  await send("then publish it");
  turn.save(request({ denyEnds: true }));
  // The second one stands below the field for a reason.
  for (const button of [".agent-approval-deny", ".agent-approval .t-btn--destructive"]) {
    await until(() => document.querySelector(button));
    await person.click(document.querySelector(button)!);
  }
  await until(() => bridge.calls("chatApproval").length === 1);
  turn.end("", { ok: false, stopped: true });
  await send("first the tests");
  (await runningTurn("first the tests")).end("They pass.");
  await becomes(queue, ["then publish it: Not sent yet"]);
});
