import assert from "node:assert/strict";
import { test } from "node:test";
import { openApp } from "../app.ts";
import { savePicture } from "../page-runner.ts";
import { until } from "../until.ts";
import { AT_REST, newChat, visitAgents } from "./visitor.ts";

test("an answer", async (t) => {
  const app = await openApp(t);
  const page = await app.dashboard();
  await page.run(`localStorage.setItem("tamsel.agent.lastApprovalLevel", "ask")`);
  await page.run("zpDash.setAgentApprovalPicker(true)");
  const visitor = await visitAgents(app);

  await t.test("a request is allowed, and its answer read, saved and deleted", async () => {
    const report = `${app.app.host.env.TAMSEL_CLOUD_URL}/report`;
    const say = `They **pass**. See [the report](${report}).`;
    app.computer.stage.play({ claude: { turns: [[{ run: "npm test", output: "ok" }, { say }]] } });
    await visitor.type("run the tests\n");
    await visitor.use(".agent-approval .t-btn--primary");
    await visitor.sees(".agent-approval-done[data-state=allow]");
    await visitor.sees(AT_REST);

    await visitor.use(".agent-md-link");
    await until(() => app.computer.cloud.calls("/report").length > 0, "the link opens in the preview column");
    assert.deepEqual(app.app.desktop.records.opened, []);

    await visitor.use(".agent-save-answer");
    await visitor.sees(".agent-save-answer[aria-pressed=true]");
    await savePicture(page, "answer-saved");

    await visitor.use("[data-analytics-id=agent_delete_exchange]");
    await visitor.sees("[role=alertdialog] button:focus");
    await visitor.use("[role=alertdialog] .t-btn--destructive");
    await visitor.sees(".agent-chat-messages:not(:has(.agent-question, .agent-msg-text))");
  });

  await t.test("a signed-out agent says so, and Try again then brings the answer", async () => {
    const turns = [[{ fail: "Not logged in · Please run /login" }], [{ say: "Back again." }]];
    app.computer.stage.play({ claude: { turns } });
    await newChat(visitor);
    await visitor.type("are you there\n");
    await visitor.reads(".agent-signed-out", "Claude Code is signed out.");

    await visitor.use(".agent-signed-out button:not(.t-btn--primary)");
    await visitor.readsAll(".agent-question, .agent-signed-out, .agent-turn-answer", [
      "are you there",
      "Back again.",
    ]);
    await visitor.sees("#agentComposerInput:focus");
  });
});
