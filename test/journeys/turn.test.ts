/** What a user does while an agent is at work. */
import assert from "node:assert/strict";
import { existsSync, readFileSync } from "node:fs";
import { join } from "node:path";
import { type TestContext, test } from "node:test";
import type { Action, AgentScript } from "../../stand-ins/agent-cli/script.ts";
import { openApp } from "../app.ts";
import { answerDialog } from "../dialogs.ts";
import { until } from "../until.ts";
import {
  AT_REST,
  CONVERSATION,
  makeProject,
  newChat,
  QUESTIONS,
  savedChat,
  savedRows,
  visitAgents,
  WORKING_LINE,
} from "./visitor.ts";

async function inChat(t: TestContext, script: AgentScript) {
  const open = await openApp(t);
  open.computer.stage.play({ claude: script });
  const visitor = await visitAgents(open);
  const folder = await makeProject(open, visitor, "shop");
  const chatId = await newChat(visitor);
  return {
    open,
    visitor,
    folder,
    chatId,
    stage: open.computer.stage,
    rows: () => savedRows(folder, chatId),
    keptProcesses: () =>
      open.computer.stage.calls("claude").filter((call) => call.arguments.includes("--input-format")),
  };
}

/** The first words of a block that never comes whole. */
const begins = (text: string): Action => ({
  print: {
    type: "stream_event",
    event: { type: "content_block_delta", delta: { type: "text_delta", text } },
  },
});

test("Escape stops a turn and keeps its words, and no message waits for a process that could have run already", async (t) => {
  const { visitor, rows, keptProcesses } = await inChat(t, {
    turns: [
      [begins("Starting on it."), { hang: true }],
      [{ say: "Something else, then." }],
      [{ say: "Here at once." }],
    ],
  });
  await visitor.type("do a long thing\n");
  await visitor.reads(CONVERSATION, "Starting on it.");
  await visitor.press("Escape");
  await visitor.readsAll(WORKING_LINE, []);
  await visitor.reads(".agent-turn-footer", "Stopped");
  await visitor.readsAll(".agent-msg-text", ["Starting on it."]);
  await visitor.sees(AT_REST);

  await visitor.type("never mind\n");
  await visitor.reads(CONVERSATION, "Something else, then.");
  await visitor.sees(AT_REST);
  assert.deepEqual(rows(), [
    "do a long thing",
    "Starting on it.",
    "meta",
    "never mind",
    "Something else, then.",
    "meta",
  ]);
  assert.equal(keptProcesses().length, 1);

  await newChat(visitor);
  await visitor.type("hel");
  await until(() => keptProcesses().length === 2, "a process that is started while the user types");
  await visitor.type("lo\n");
  await visitor.reads(CONVERSATION, "Here at once.");
  assert.equal(keptProcesses().length, 2);
});

test("a message sent meanwhile joins the running turn", async (t) => {
  const { visitor, stage, rows } = await inChat(t, {
    turns: [[{ run: "npm test" }, { until: "joined" }]],
    replies: { "and the lint": [{ say: "Tests and lint pass." }] },
  });
  await visitor.type("run the tests\n");
  await visitor.reads(CONVERSATION, "npm test");
  await visitor.type("and the lint\n");
  await until(() => stage.calls("claude").some(({ input }) => String(input).includes("and the lint")));
  stage.release("joined");
  await visitor.reads(CONVERSATION, "Tests and lint pass.");
  await visitor.readsAll(".agent-queued", []);
  await visitor.sees(AT_REST);
  assert.deepEqual(rows(), ["run the tests", "tool", "and the lint", "Tests and lint pass.", "meta"]);
});

test("queued messages go one after the other, and steering sends one at once", async (t) => {
  const { visitor, stage, rows } = await inChat(t, {
    turns: [[{ say: "One." }, { until: "one" }], [begins("Two."), { hang: true }], [{ say: "Three." }]],
  });
  await visitor.type("first\n");
  await visitor.reads(CONVERSATION, "One.");
  // At another effort a message can't join the running turn, so it waits.
  await visitor.press("Shift+Tab");
  await visitor.type("second\nthird\n");
  await visitor.readsAll(".agent-queued__text", ["second", "third"]);

  stage.release("one");
  await visitor.reads(CONVERSATION, "Two.");
  // A press right after the list has changed counts as meant for what stood there before. So this waits as
  // long as a person would.
  const seenAt = performance.now();
  await until(() => performance.now() > seenAt + 600);
  await visitor.use(".agent-queued:not(.is-leaving) .agent-queued__send");
  await visitor.reads(CONVERSATION, "Three.");
  await visitor.sees(AT_REST);
  assert.deepEqual(rows(), ["first", "One.", "meta", "second", "Two.", "meta", "third", "Three.", "meta"]);
});

test("a file is written only once that is allowed, and a typed no reaches the agent", async (t) => {
  const { visitor, stage, folder } = await inChat(t, {
    turns: [
      [
        { write: "wanted.txt", content: "yes" },
        { write: "unwanted.txt", content: "no", ifDenied: [{ say: "I left it out." }] },
      ],
    ],
  });
  // Does what the switch in Settings does.
  await visitor.page.run(`zpDash.setAgentApprovalPicker(true).then((enabled) =>
    dispatchEvent(new CustomEvent("zp-agent-approval-picker-change", { detail: { enabled } })))`);
  await visitor.use("#agentApprovalBtn:not([hidden])");
  await visitor.sees("[role=menu]");
  await visitor.type("ask\n");
  await visitor.reads("#agentApprovalBtn", "Ask");
  await visitor.type("write two files\n");

  await visitor.reads(".agent-approval", "wanted.txt");
  assert.equal(existsSync(join(folder, "wanted.txt")), false);
  await visitor.use(".agent-approval .t-btn--primary");
  await visitor.reads(".agent-approval", "unwanted.txt");
  await visitor.type("one is enough\n");
  await visitor.reads(CONVERSATION, "I left it out.");
  await visitor.readsAll(".agent-turn-work > summary", ["Activity · 2 tools · 1 not allowed"]);
  await visitor.use(".agent-turn-work > summary");
  await visitor.readsAll(".agent-tool-refused + *", ["unwanted.txt"]);

  assert.equal(readFileSync(join(folder, "wanted.txt"), "utf8"), "yes");
  assert.equal(existsSync(join(folder, "unwanted.txt")), false);
  assert.match(String(stage.calls("claude").flatMap(({ input }) => input)), /"deny".*one is enough/);
});

test("a turn outlives its window, a quit keeps what was said, and the next start goes on in the same thread", async (t) => {
  const { open, visitor, stage, folder, chatId, rows, keptProcesses } = await inChat(t, {
    turns: [
      [{ say: "Step one." }, { until: "closed" }, { say: "Step two." }, begins("Step thr"), { hang: true }],
    ],
  });
  await visitor.type("take three steps\n");
  await visitor.reads(CONVERSATION, "Step one.");
  open.app.mainWindow.window()!.close();
  stage.release("closed");
  await until(() => rows().includes("Step two."), "the agent goes on without a window");

  await open.app.router.openDashboard(undefined, { userAsked: true });
  const back = await visitAgents(open);
  await back.reads(CONVERSATION, "Step two.");
  await back.sees(WORKING_LINE);
  open.app.desktop.app.quit();
  await answerDialog(open.app.desktop, "Quit Tamsel?", "Quit anyway");
  await open.ended;

  stage.play({ claude: { turns: [[{ say: "Step three." }]] } });
  const tomorrow = await visitAgents(await open.computer.open());
  await tomorrow.readsAll(QUESTIONS, ["take three steps"]);
  await tomorrow.readsAll(WORKING_LINE, []);
  await tomorrow.reads(CONVERSATION, "Step thr");
  await tomorrow.reads(".agent-turn-footer", "Stopped");
  await tomorrow.type("go on\n");
  await tomorrow.reads(CONVERSATION, "Step three.");
  await tomorrow.sees(AT_REST);
  assert.deepEqual(rows(), [
    "take three steps",
    "Step one.",
    "Step two.",
    "Step thr",
    "meta",
    "go on",
    "Step three.",
    "meta",
  ]);
  const words = keptProcesses().at(-1)!.arguments;
  assert.equal(words[words.indexOf("--resume") + 1], savedChat(folder, chatId).sessionId);
});
