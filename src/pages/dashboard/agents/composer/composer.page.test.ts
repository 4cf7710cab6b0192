import { exchange } from "../../../../../test/pages/agents/records.ts";
import { bridge, toastText } from "../../../../../test/pages/agents/view.ts";
import { assert, frame, person, test, until } from "../../../../../test/pages/harness.ts";
import { switches } from "../../../shared/switches.ts";
import { redraw } from "../model/redraw.ts";
import {
  becomes,
  box,
  drawn,
  fillComposer,
  openComposer,
  openWelcome,
  sent,
  startTurn,
} from "./composer.fixture.ts";

const fill = (text: string) => fillComposer({ text, attachments: [], pastes: [] });

test("an empty project has its composer, under the welcome and later", async () => {
  await openWelcome();
  assert.equal(drawn("#agentComposer").hidden, false);
  await openWelcome({ stored: { tamsel_agents_welcome_done: "1" } });
  assert.equal(drawn("#agentComposer").hidden, false);
});

test("the box grows with its text up to its cap, and shrinks again", async () => {
  await openComposer();
  const heightWith = (lines: number) => {
    fill("line\n".repeat(lines));
    return box().offsetHeight;
  };
  const [empty, some, many, emptied] = [0, 4, 60, 0].map(heightWith);
  assert.deepEqual([some! > empty!, many, emptied], [true, 220, empty]);
});

test("the arrow is live for words or a file, and stands beside the square during a turn", async () => {
  await openComposer();
  const arrow = () => drawn("#agentSendBtn");
  await person.type("  ");
  assert.equal(arrow().disabled, true);
  fillComposer({ text: "", attachments: [{ path: "/a.png", name: "a.png" }], pastes: [] });
  assert.equal(arrow().disabled, false);

  fill("go");
  await person.click(arrow());
  await becomes(sent, ["go"]);
  await person.type("more");
  assert.deepEqual([arrow().hidden, drawn("#agentStopBtn").hidden, box().value], [false, false, "more"]);
});

test("a double click on the arrow sends, and doesn't stop what it has sent", async () => {
  await openComposer();
  fill("go");
  await person.click(drawn("#agentSendBtn"));
  await until(() => !drawn("#agentStopBtn").hidden);
  drawn("#agentStopBtn").dispatchEvent(new MouseEvent("click", { detail: 2 }));
  assert.equal(bridge.calls("chatStop").length, 0);
  await person.click(drawn("#agentStopBtn"));
  await until(() => bridge.calls("chatStop").length === 1);
});

test("the square says which helpers end with the turn", async () => {
  const beside = { name: "Reads the tests", shell: false, startedAt: 1 };
  const helper = { ...beside, inTurn: true as const };
  const items = [helper, helper, { ...helper, shell: true }, { ...beside, report: true as const }, beside];
  const title = () => drawn("#agentStopBtn").ariaLabel;
  for (const [coderChoiceId, wanted] of [
    ["claude:opus", "Stop answering. This also stops its 2 background agents"],
    ["kimi:one", "Stop answering"],
  ] as const) {
    await openComposer({ coderChoiceId });
    await startTurn();
    bridge.tell("a", { kind: "background-wait", items });
    redraw.composer();
    assert.equal(title(), wanted);
  }
});

test("the empty box says what a message will do", async () => {
  const cases = [
    ["claude:opus", false, "Add to what the agent is doing"],
    ["kimi:one", false, "Ask a question, or queue a message"],
    ["kimi:one", true, "Steer the agent"],
  ] as const;
  for (const [coderChoiceId, sendNow, wanted] of cases) {
    await openComposer({ coderChoiceId }, { switches: { agentSendNow: sendNow } });
    await startTurn();
    assert.equal(box().placeholder, wanted);
  }
});

test("what the mouse selects in an answer is copied, unless that is switched off; in the box it never is", async () => {
  await openComposer();
  const copied = () => bridge.calls("copyText").map(([text]) => text?.trim());
  const wordIn = (holder: Element) => {
    const { x, y } = holder.getBoundingClientRect();
    return person.click({ x: x + 12, y: y + 10 }, { count: 2 });
  };
  await person.type("basket");
  await wordIn(box());
  assert.equal(getSelection()?.toString(), "basket");

  const answer = [...document.querySelectorAll("p")].find((line) =>
    line.textContent.startsWith("It prices"),
  )!;
  switches.agentSelectionCopy = false;
  await person.click(answer, { count: 3 });
  await frame();
  switches.agentSelectionCopy = true;
  await person.click(answer, { count: 3 });
  await until(() => copied().at(-1) === "It prices each row apart.");
  await becomes(toastText, "Copied");
});

test("after a click in the conversation an input method writes into the box, and the arrows still scroll", async () => {
  await openComposer({ messages: exchange("Go on", "Line\n\n".repeat(40)) });
  const lines = () => [...document.querySelectorAll("p")].filter((line) => line.textContent === "Line");
  const scroller = () => drawn("#agentChatScroll");
  await person.click(lines().at(-1)!);
  await until(() => document.activeElement === box());
  const before = scroller().scrollTop;
  await person.press("ArrowUp");
  assert.deepEqual([scroller().scrollTop < before, box().value], [true, ""]);
  await person.compose("我们");
  assert.equal(box().value, "我们");
});

test("a click with Shift selects from the last one on, and never the draft", async () => {
  await openComposer({ messages: exchange("Go on", "One\n\nTwo\n\nThree") });
  const line = (text: string) =>
    [...document.querySelectorAll("p")].find(({ textContent }) => textContent === text)!;
  fill("then");
  await person.click(line("One"));
  await until(() => document.activeElement === box());
  await person.click(line("Three"), { shift: true });
  assert.equal(getSelection()?.toString().trim(), "Two\n\nThree");
  await person.type("!");
  assert.equal(box().value, "then!");
});

test("after a click on a button of the conversation too, and its keys still go on with what it opened", async () => {
  await openComposer({ messages: exchange("Go on", "Done\n\n```js\n1\n```") });
  const wrap = drawn("#agentChatMessages .agent-md-frame button");
  await person.click(wrap);
  await until(() => document.activeElement === box());
  await person.compose("我们");
  assert.equal(box().value, "我们");

  let presses = 0;
  wrap.addEventListener("click", () => presses++);
  await person.click(wrap);
  await until(() => document.activeElement === box());
  await person.press("Enter");
  assert.deepEqual([presses, box().value], [2, "我们"]);
});

test("the main process is told whether the box, or any other text field, has the caret", async () => {
  await openComposer();
  const told = () => bridge.calls("setComposerFocus").at(-1)?.[0];
  const search = document.body.appendChild(document.createElement("input"));
  const button = document.body.appendChild(document.createElement("button"));
  search.focus();
  assert.equal(told(), true);
  button.focus();
  assert.equal(told(), false);
  // As in a dialog that closes.
  search.focus();
  search.remove();
  await becomes(told, false);
  button.remove();
  box().blur();
  assert.equal(told(), false);
  box().focus();
  assert.equal(told(), true);
  window.dispatchEvent(new Event("blur"));
  assert.equal(told(), false);
  window.dispatchEvent(new Event("focus"));
  assert.equal(told(), true);
});

test("the microphone, where it is offered, starts one dictation and follows the backend", async () => {
  await openComposer();
  const microphone = () => drawn("#agentDictateBtn");
  assert.equal(microphone().hidden, true);
  bridge.push("onAppFeaturesChanged", {
    meetings: false,
    dictation: true,
    dictationOffered: true,
    dictationUnavailableReason: "",
  });
  await becomes(() => microphone().hidden, false);
  bridge.answer("startDictation", () => ({ ok: false, error: "Finish the current dictation first." }));
  const letThrough = bridge.hold("startDictation");
  await person.click(microphone());
  assert.deepEqual([microphone().ariaLabel, document.activeElement], ["Starting dictation...", box()]);
  letThrough();
  await becomes(toastText, "Finish the current dictation first.");

  for (const type of ["backend_offline", "backend_recovering"]) {
    bridge.push("onEvent", { type: "state", state: "locked" });
    assert.equal(microphone().disabled, true);
    bridge.push("onEvent", { type });
    assert.deepEqual([microphone().disabled, microphone().ariaLabel], [false, "Dictate"], type);
  }
});

test("on Windows, where no pill shows, the microphone also ends the dictation", async () => {
  const asked: unknown[] = [];
  const usual = window.zpWindowsDictation;
  const request: typeof usual.request = async (command) => {
    asked.push(command.action);
    return { ok: false, error: "Sign in to Tamsel before using dictation." };
  };
  Object.assign(window.zpDash, { platform: "win32" });
  Object.assign(window, { zpWindowsDictation: { ...usual, request } });
  try {
    await openComposer();
    const features = {
      meetings: false,
      dictation: true,
      dictationOffered: true,
      dictationUnavailableReason: "",
    };
    bridge.push("onAppFeaturesChanged", features);
    const microphone = () => drawn("#agentDictateBtn");
    await person.click(microphone());
    await becomes(toastText, "Sign in to Tamsel before using dictation.");
    bridge.push("onChange", { state: "starting", busy: true });
    assert.equal(microphone().disabled, true);
    bridge.push("onChange", { state: "recording", busy: false });
    assert.equal(microphone().ariaLabel, "Finish dictating");
    await person.click(microphone());
    assert.deepEqual([asked, document.activeElement], [["toggle", "toggle"], box()]);
  } finally {
    Object.assign(window.zpDash, { platform: "linux" });
    Object.assign(window, { zpWindowsDictation: usual });
  }
});
