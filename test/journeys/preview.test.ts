import assert from "node:assert/strict";
import { mkdirSync, readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { test } from "node:test";
import { setTimeout as sleep } from "node:timers/promises";
import { portAnswers } from "../../src/main/preview/servers/ports.ts";
import { openApp } from "../app.ts";
import { savePicture } from "../page-runner.ts";
import { pdfIn } from "../site.ts";
import { until } from "../until.ts";
import { openTab, webPageOf } from "./previewing.ts";
import { makeProject, newChat, projectRow, visitAgents } from "./visitor.ts";

const [RED, GREEN, BLUE] = ["100", "010", "001"];
const POSIX = { skip: process.platform === "win32" };
const TAB = "#agentPreviewTabs [role=tab]";

const SERVER = `require("node:http").createServer((request, response) => {
  const colour = request.headers.cookie ? "lime" : "red";
  if (request.url === "/login") response.setHeader("set-cookie", "user=ada");
  response.setHeader("content-type", "text/html").end('<body style="background:' + (request.url === "/login" ? "blue" : colour) + '">');
}).listen(0, "127.0.0.1", function () { console.log("ready at http://localhost:" + this.address().port) })`;

test("the preview", async (t) => {
  let open = await openApp(t);
  let visitor = await visitAgents(open);
  let address = "";
  let plan = "";

  async function startServer(): Promise<string> {
    await openTab(visitor);
    await visitor.use("[aria-label='Start web']");
    const address = () => visitor.page.run("document.querySelector('#agentPreviewAddress').value");
    return String(await until(address));
  }
  async function makeServedProject(name: string): Promise<void> {
    const folder = join(await makeProject(open, visitor, name), ".claude");
    const configurations = [
      { name: "web", runtimeExecutable: process.execPath, runtimeArgs: ["-e", SERVER] },
    ];
    mkdirSync(folder);
    writeFileSync(join(folder, "launch.json"), JSON.stringify({ configurations }));
  }

  await t.test("a dev server starts from the empty tab, and somebody logs in there", async () => {
    await makeServedProject("shop");
    address = await startServer();
    await webPageOf(visitor).shows(RED);
    await visitor.page.run("document.querySelector('#agentPreviewAddress').select()");
    await visitor.fill(`${address}login`);
    await webPageOf(visitor).shows(BLUE);
    assert.deepEqual(open.app.preview.running?.(), { servers: 1 });
  });

  await t.test(
    "a PDF that is written anew stays at its page, and in sight until the new one is drawn",
    async () => {
      const file = join(open.computer.home, "code", "shop", "print.pdf");
      writeFileSync(file, pdfIn(RED, GREEN, RED));
      await openTab(visitor);
      await visitor.fill(file);
      const page = webPageOf(visitor);
      await page.shows(RED);
      await page.click({ x: 100, y: 200 });
      await visitor.press("ArrowRight");
      await page.shows(GREEN);
      writeFileSync(file, pdfIn(RED, BLUE));
      assert.deepEqual(await page.shows(BLUE), [GREEN, BLUE]);
    },
  );

  await t.test("an edit is begun in a file that an agent has made", POSIX, async () => {
    plan = join(await makeProject(open, visitor, "plans"), "plan.md");
    open.computer.stage.play({
      claude: { turns: [[{ shell: `echo 'The plan' > '${plan}' && open '${plan}'` }]] },
    });
    await newChat(visitor);
    await visitor.fill("Show me the plan");
    await visitor.reads("#agentPreviewDom", "The plan");
    // The end of a turn gives the caret to the message box.
    await visitor.sees("#agentStopBtn[hidden]");
    await visitor.use('[data-tip="Edit this file"]');
    await visitor.sees(".agent-editor textarea:focus");
    await visitor.type("My words");
    await until(() => visitor.page.run(`localStorage.tamsel_preview_unsaved?.includes("My words")`));
  });

  await open.quit();
  await until(async () => !(await portAnswers(Number(new URL(address).port))), "the server's end");
  if (plan) writeFileSync(plan, "A newer plan");
  open = await open.computer.open();
  visitor = await visitAgents(open);

  await t.test("the edit is there again, and never replaces the newer file unasked", POSIX, async () => {
    await visitor.readsAll(TAB, ["plan.md"]);
    await visitor.reads(".agent-editor article", "My words");
    await savePicture(visitor.page, "edit-after-quit");
    await visitor.use(".agent-editor-foot .t-btn--primary");
    await visitor.reads(".agent-editor-status", "This file changed on disk");
    // Nobody can have read that and pressed in less time, so an earlier press is dropped.
    await sleep(600);
    await visitor.use(".agent-editor-foot .t-btn--primary");
    await visitor.readsAll(".agent-editor", []);
    assert.equal(readFileSync(plan, "utf8"), "The plan\nMy words");
    assert.equal(await visitor.page.run("localStorage.tamsel_preview_unsaved"), undefined);
  });

  await t.test("the login has lasted, in its project alone", async () => {
    await visitor.use(projectRow("shop"));
    await visitor.readsAll("#agentCrumbProject", ["shop"]);
    await startServer();
    await webPageOf(visitor).shows(GREEN);
    await makeServedProject("blog");
    await startServer();
    await webPageOf(visitor).shows(RED);
  });

  await t.test("Tasks lists the dev servers that a quit would stop, and stops one", async () => {
    await visitor.use("#agentCrumbTasks");
    await visitor.readsAll(".agent-tasks-label-text", ["Started by you"]);
    await visitor.reads(".agent-tasks", "1 more task running in other projects and worktrees.");
    assert.deepEqual(open.app.preview.running?.(), { servers: 2 });
    await visitor.use(".agent-task-stop");
    await visitor.reads(".agent-tasks", "Nothing is running");
    assert.deepEqual(open.app.preview.running?.(), { servers: 1 });
  });
});
