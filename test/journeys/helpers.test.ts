import assert from "node:assert/strict";
import { test } from "node:test";
import { openApp } from "../app.ts";
import { CONVERSATION, makeProject, newChat, savedRows, visitAgents } from "./visitor.ts";

test("a subagent works on after its turn, is watched and written to, and a restart sends no note again", async (t) => {
  const open = await openApp(t);
  const { computer } = open;
  let visitor = await visitAgents(open);
  const shop = await makeProject(open, visitor, "shop");
  const chatId = await newChat(visitor);
  const scout = { helper: "Scout", background: true, steps: [{ run: "ls src" }, { until: "found" }] };
  const replies = {
    Delegate: [scout, { say: "It is under way." }],
    "also Europe": [{ say: "I told nobody." }],
  };
  computer.stage.play({ claude: { replies } });
  await visitor.fill("Delegate");
  await visitor.reads(CONVERSATION, "It is under way.");
  await visitor.reads(".agent-helper-line-text", "Running ls src");
  await visitor.use(".agent-helper-line");
  await visitor.reads(".agent-helper-steps", "Running ls src");

  await visitor.page.run("document.querySelector('.agent-helper-box textarea').focus()");
  await visitor.fill("also Europe");
  await visitor.reads(".agent-helper-delivery", "Delivery unknown");
  await visitor.reads(CONVERSATION, "I told nobody.");
  await open.quit();

  visitor = await visitAgents(await computer.open());
  await visitor.reads(CONVERSATION, "I told nobody.");
  await visitor.use(".agent-turn-work > summary");
  await visitor.use(".agent-helper-group > summary");
  await visitor.reads(".agent-helper-state", "stopped");
  await visitor.use(".agent-helper-watch");
  await visitor.reads(".agent-helper-delivery", "Delivery unknown");
  assert.equal(savedRows(shop, chatId).filter((row) => row.startsWith("Message to Scout")).length, 1);
});
