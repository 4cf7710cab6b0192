import assert from "node:assert/strict";
import { test } from "node:test";
import { openApp } from "../app.ts";
import { savePicture } from "../pages/runner.ts";
import { personAt } from "../person.ts";
import { until } from "../until.ts";

test("a request is allowed, the answer's link opens, and the answer is saved and then deleted", async (t) => {
  const app = await openApp(t);
  const say = "They **pass**. See [the report](https://example.com/report).";
  app.computer.stage.play({ claude: { turns: [[{ run: "npm test", output: "ok" }, { say }]] } });
  const page = await app.dashboard();
  const person = await personAt(page);
  const found = (selector: string) => `document.querySelector(${JSON.stringify(selector)})`;
  const shows = (selector: string) => until(() => page.run(`${found(selector)} !== null`), selector);
  const press = async (selector: string) => {
    await shows(selector);
    await page.run(`${found(selector)}.focus()`);
    await person.press("Enter");
  };

  await page.run(`localStorage.setItem("tamsel.agent.lastApprovalLevel", "ask")`);
  await page.run("zpDash.setAgentApprovalPicker(true)");
  await press(".rail [data-view=agents]");
  await shows("#agentComposerInput:focus");
  await person.type("run the tests\n");
  await press(".agent-approval .t-btn--primary");
  await shows(".agent-approval-done[data-state=allow]");
  await shows(".agent-chat-messages:has(.agent-turn-footer):not(:has(.agent-working))");

  await press(".agent-md-link");
  await until(() => app.app.desktop.records.opened.length > 0, "the link is opened");
  assert.deepEqual(app.app.desktop.records.opened, ["https://example.com/report"]);

  await press(".agent-save-answer");
  await shows(".agent-save-answer[aria-pressed=true]");
  await savePicture(page, "answer-saved");

  await press("[data-analytics-id=agent_delete_exchange]");
  await shows("[role=alertdialog] button:focus");
  await press("[role=alertdialog] .t-btn--destructive");
  await shows(".agent-chat-messages:not(:has(.agent-question, .agent-msg-text))");
});
