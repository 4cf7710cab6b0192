import { bridge } from "../../../../../test/pages/agents/view.ts";
import { assert, frame, person, test, until } from "../../../../../test/pages/harness.ts";
import { h } from "../../../design/elements.ts";
import { openComposer, startTurn } from "../composer/composer.fixture.ts";
import { loadChat } from "../model/chats/chat-loading.ts";
import { draftOf, focusComposer, messageBox } from "../model/chats/message-box.ts";
import { closePane } from "../model/chats/pane-focus.ts";
import { element } from "../model/frame.ts";
import { focusedPane, paneSlots } from "../model/panes.ts";
import { redraw } from "../model/redraw.ts";
import { state } from "../model/state.ts";
import { isAnswering } from "../model/work/send-state.ts";
import { openPane } from "./assembly.ts";
import { PANE_PARTS, VIEW_PARTS } from "./parts.ts";

const TASKS = Symbol("tasks");
const drawnFor: string[] = [];
let fails = false;

// The view is built once a file, so these join before its first test.
VIEW_PARTS.unshift({
  slot: "right",
  build: () => [h("aside", { id: "tasks" })],
  hears: { "job-running": () => redraw.topic(TASKS) },
  follows: [TASKS],
  draw() {
    if (fails) throw new Error("No tasks.");
    drawnFor.push("view");
  },
});
VIEW_PARTS.push({ slot: "above-panes", build: () => [h("div", { id: "tabs", style: "height: 30px" })] });
PANE_PARTS.push({ follows: ["changed"], draw: (pane) => drawnFor.push(`pane ${pane.chatId}`) });

/** Chat "a" has the focus, and "b" stands beside it on another model. */
async function openTwoPanes() {
  for (const pane of paneSlots.panes) if (!pane.isFocused) closePane(pane);
  await openComposer({ coderChoiceId: "claude:opus" }, { stored: { "tamsel-composer-draft:b": "For b" } });
  bridge.chats.get("b")!.coderChoiceId = "claude:haiku";
  const panes = [focusedPane(), openPane("b")] as const;
  await loadChat("b");
  await frame();
  return panes;
}

function drawnAfter(change: () => void): string[] {
  redraw.now();
  drawnFor.length = 0;
  change();
  redraw.now();
  return drawnFor;
}

test("a part stands in its slot, and is drawn only for what it follows, in the pane that is concerned", async () => {
  await openTwoPanes();
  const [panes, tasks, tabs] = ["agentSplit", "tasks", "tabs"].map((id) =>
    element(id)!.getBoundingClientRect(),
  );
  assert.deepEqual(
    [tasks!.left, tasks!.top, tabs!.bottom, tabs!.width],
    [panes!.right, element("agentWorkspace")!.getBoundingClientRect().top, panes!.top, panes!.width],
  );
  const cases: [change: () => void, drawn: string[]][] = [
    [redraw.lists, []],
    [() => redraw.workingLine("a"), []],
    [() => bridge.tell("a", { kind: "job-running", running: true }), ["view"]],
    [() => redraw.chatLive("b"), ["pane b"]],
    [redraw.all, ["view", "pane a", "pane b"]],
  ];
  for (const [change, drawn] of cases) assert.deepEqual(drawnAfter(change), drawn);
});

test("a part that fails is reported, and the parts after it are drawn", async () => {
  await openTwoPanes();
  let reported = "";
  const listen = (event: ErrorEvent) => {
    event.preventDefault();
    reported = event.error.message;
  };
  window.addEventListener("error", listen, { once: true });
  fails = true;
  const drawn = drawnAfter(redraw.all);
  fails = false;
  assert.deepEqual([reported, drawn], ["No tasks.", ["pane a", "pane b"]]);
});

test("a part that can't be built costs a new pane nothing else", async () => {
  await openTwoPanes();
  window.addEventListener("error", (event) => event.preventDefault(), { once: true });
  PANE_PARTS.push({
    slot: "head",
    build() {
      throw new Error("No heading.");
    },
  });
  try {
    assert.ok(messageBox(openPane(null)).isConnected);
  } finally {
    PANE_PARTS.pop();
  }
});

test("each pane's composer shows its own chat, and Escape stops only the focused one", async () => {
  const panes = await openTwoPanes();
  const looks = () => {
    redraw.now();
    return panes.map((pane) => [
      pane.part("agentModelLabel").textContent,
      messageBox(pane).value,
      pane.part("agentStopBtn").hidden ? "idle" : "answering",
    ]);
  };
  bridge.begin("b");
  await person.press("Escape");
  assert.deepEqual(looks(), [
    ["Opus 5", "", "idle"],
    ["Haiku 4.5", "For b", "answering"],
  ]);

  await startTurn();
  await person.press("Escape");
  await until(() => !isAnswering("a"));
  assert.deepEqual(
    bridge.calls("chatStop").map(([{ chatId }]) => chatId),
    ["a"],
  );
});

test("closing the focused pane loses neither draft, and typing goes on in the other", async () => {
  const [first, second] = await openTwoPanes();
  await person.type("For a");
  closePane(first);
  focusComposer();
  await person.type(" too");
  assert.deepEqual([state.activeChatId, element("agentComposerInput") === messageBox(second)], ["b", true]);
  assert.deepEqual([draftOf("a").text, draftOf("b").text], ["For a", "For b too"]);
});
