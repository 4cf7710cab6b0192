import assert from "node:assert/strict";
import { test } from "node:test";
import { openApp } from "../app.ts";
import { savePicture } from "../page-runner.ts";
import { until } from "../until.ts";
import { CONVERSATION, QUESTIONS, visitAgents } from "./visitor.ts";

const WAITING = ".agent-queued:not(.is-leaving) :is(.agent-queued__text, .agent-queued__status)";

test("a message that waits behind a turn outlasts a reload and a restart, and goes once, when the user says so", async (t) => {
  const first = await openApp(t);
  const { computer } = first;
  computer.stage.play({ claude: { turns: [[{ say: "Looking." }, { until: "never" }]] } });
  let view = await visitAgents(first);
  await view.type("fix the cart\n\n");
  await view.reads(CONVERSATION, "Looking.");
  // At another effort the next message can't join the running turn, so it waits.
  await view.press("Shift+Tab");
  await view.type("then the tests\nhalf a thought");
  await view.readsAll(WAITING, ["then the tests", "Waits until the agent finishes"]);

  view.page.reload();
  view = await visitAgents(first);
  await view.readsAll(WAITING, ["then the tests", "Waits until the agent finishes"]);
  const appRun = await view.page.run("zpDash.appRun");
  await first.quit();

  computer.stage.play({ claude: { turns: [[{ say: "Tests added." }]] } });
  view = await visitAgents(await computer.open());
  assert.notEqual(await view.page.run("zpDash.appRun"), appRun);
  await view.readsAll(WAITING, ["then the tests", "Not sent yet"]);
  await view.readsAll(QUESTIONS, ["fix the cart"]);
  assert.equal(await view.page.run("document.activeElement.value"), "half a thought");
  await savePicture(view.page, "queue-after-restart");

  await view.use(".agent-queued__send");
  await view.reads(CONVERSATION, "Tests added.");
  await view.readsAll(QUESTIONS, ["fix the cart", "then the tests"]);
  await view.readsAll(WAITING, []);
});

test("a message goes on behind a turn that ended while the dashboard's process was being brought back", async (t) => {
  const open = await openApp(t);
  const { stage } = open.computer;
  stage.play({ claude: { turns: [[{ say: "Looking." }, { until: "gone" }], [{ say: "Tests added." }]] } });
  let view = await visitAgents(open);
  await view.type("fix the cart\n\n");
  await view.reads(CONVERSATION, "Looking.");
  // At another effort the next message can't join the running turn, so it waits.
  await view.press("Shift+Tab");
  await view.type("then the tests\n");
  await view.readsAll(WAITING, ["then the tests", "Waits until the agent finishes"]);

  view.page.debugger.send("Page.crash").catch(() => {});
  await until(() => view.page.isCrashed());
  stage.release("gone");
  await until(() => open.app.turns.running().agents === 0);

  view = await visitAgents(open);
  await view.reads(CONVERSATION, "Tests added.");
  await view.readsAll(WAITING, []);
});
