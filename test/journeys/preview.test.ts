import assert from "node:assert/strict";
import { mkdirSync, readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { test } from "node:test";
import { portAnswers } from "../../src/main/preview/servers/ports.ts";
import { openApp } from "../app.ts";
import { answerDialog } from "../dialogs.ts";
import { savePicture } from "../page-runner.ts";
import { row, serveSite } from "../site.ts";
import { until } from "../until.ts";
import { openTab, visitPreviewWindow, webPageOf } from "./previewing.ts";
import { makeProject, newChat, projectRow, visitAgents } from "./visitor.ts";

const [RED, GREEN, BLUE] = ["100", "010", "001"];
const POSIX = { skip: process.platform === "win32" };
const TAB = "#agentPreviewTabs [role=tab]";

const SHOP = `<title>Shop</title><body style="background: red; height: 3000px" onscroll="say('scrolled')"
  onresize="say('wide ' + innerWidth)">
  <p class="row">cart</p>
  <input class="row" oninput="say(this.value)">
  <select class="row" onchange="say(this.value)"><option>small<option>large</select>
  <input class="row" type="file" onchange="say(this.files[0].name)">
  <button class="row" onclick="open('/sign-in', '', 'width=400,height=300')">Sign in</button>
  <a class="row" href="/invoice">Invoice</a>
  <button class="row" onclick="say('asked: ' + confirm('Sure?'))">Ask</button>
  <script>onmessage = () => { document.body.style.background = "lime" }</script>`;

const SERVER = `require("node:http").createServer((request, response) => {
  const colour = request.headers.cookie ? "lime" : "red";
  if (request.url === "/login") response.setHeader("set-cookie", "user=ada");
  response.setHeader("content-type", "text/html").end('<body style="background:' + (request.url === "/login" ? "blue" : colour) + '">');
}).listen(0, "127.0.0.1", function () { console.log("ready at http://localhost:" + this.address().port) })`;

test("the preview", async (t) => {
  const site = await serveSite({
    "/shop": SHOP,
    "/sign-in": `<title>Sign in</title><body style="background: blue">
      <button class="row" onclick="opener.postMessage('done', '*'); window.close()">Allow</button>`,
    "/next": `<title>Next</title><body style="background: blue">`,
    "/invoice": (response) => response.writeHead(200, { "content-disposition": "attachment" }).end(),
  });
  t.after(site.close);
  const hears = (text: string) => until(() => site.said.includes(text), `the page to say ${text}`);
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

  await t.test("a page is used as in a browser, and moves to a window and back as it is", async () => {
    const { desktop } = open.app;
    const page = webPageOf(visitor);
    await openTab(visitor);
    await visitor.fill(site.url("/shop"));
    await page.shows(RED);
    await visitor.reads(TAB, "Shop");

    // A selection is copied by itself, and pasted from the system's clipboard.
    await page.click({ x: 10, y: 8 }, { count: 2 });
    await until(async () => (await visitor.page.run("navigator.clipboard.readText()")) === "cart");
    await page.click(row(1));
    await visitor.press("Control+v");
    await hears("cart");
    await visitor.type(" 1");
    await visitor.compose("に");
    await hears("cart 1に");
    await visitor.page.debugger.send("Input.insertText", { text: "日本" });
    await hears("cart 1日本");
    // The browser says which key follows an accent, and only the text has the letter that the two write.
    const strike = (key: object) => visitor.page.debugger.send("Input.dispatchKeyEvent", key);
    await strike({ type: "rawKeyDown", key: "Dead", code: "Equal" });
    await strike({ type: "keyDown", key: "e", code: "KeyE", text: "é" });
    await hears("cart 1日本é");

    await page.click(row(2));
    await visitor.readsAll(".t-menu [role=menuitemradio]", ["small", "large"]);
    await visitor.press("ArrowDown");
    await visitor.enter();
    await hears("large");

    const upload = join(open.computer.home, "photo.png");
    writeFileSync(upload, "");
    await page.click(row(3));
    await answerDialog(desktop, "Choose what to upload", [upload]);
    await hears("photo.png");
    const dropped = join(open.computer.home, "chart.png");
    writeFileSync(dropped, "");
    await visitor.dropFiles(await page.inWindow(row(3)), [dropped]);
    await hears("chart.png");

    await page.click(row(6));
    await visitor.sees(".web-view__question [type=submit]:focus");
    await visitor.press("Escape");
    await hears("asked: false");

    await page.click(row(5));
    await visitor.reads("#toast", "Downloads are blocked");

    await page.click(row(4));
    const signIn = webPageOf(await visitPreviewWindow(open));
    await signIn.shows(BLUE);
    await signIn.click(row(0)).catch(() => {});
    await page.shows(GREEN);
    await until(() => desktop.windows.all().every((window) => window.views()[0]?.kind !== "preview-window"));

    await visitor.use("#agentPreviewPopOut");
    const own = await visitPreviewWindow(open);
    await webPageOf(own).shows(GREEN);
    await own.wheel({ x: 500, y: 500 }, { y: 200 });
    await hears("scrolled");
    const width = () => Number(/\d+$/.exec(site.said.findLast((text) => text.startsWith("wide"))!)![0]);
    const full = width();
    await own.press("Control+=");
    await until(() => width() === Math.ceil(full / 1.1), "the page to be zoomed");
    await own.press("Control+l");
    await own.sees("input:focus");
    await own.press("Control+0");
    await until(() => width() === full, "the page at its own size");
    await own.fill("mailto:ada");
    await own.reads(".note", "Enter a web address or a local HTML page.");
    await own.press("Escape");
    // The key closes the window before it is let go.
    await own.press("Control+w").catch(() => {});
    await until(() => own.page.isDestroyed());
    await page.shows(GREEN);
    const loads = () => site.asked.filter((path) => path === "/shop").length;
    assert.equal(loads(), 1);

    await page.click({ x: 320, y: 300 });
    await visitor.press("Control+r");
    await until(() => loads() === 2, "Ctrl+R to reload the page");
    await page.shows(RED);
    await visitor.press("F5");
    await until(() => loads() === 3, "F5 to reload the page");
    await visitor.page.run("document.getElementById('agentPreviewAddress').select()");
    await visitor.fill(site.url("/next"));
    await page.shows(BLUE);
    await page.click({ x: 320, y: 300 }, { button: "back" });
    await page.shows(RED);
    await page.click({ x: 320, y: 300 }, { button: "forward" });
    await page.shows(BLUE);

    await page.click({ x: 320, y: 300 });
    await visitor.press("Control+w");
    // With its last tab the column closes, and the window stays.
    await visitor.sees("#agentComposerInput:focus");
  });

  await t.test("a dev server starts from the empty tab, and somebody logs in there", async () => {
    await makeServedProject("shop");
    address = await startServer();
    await webPageOf(visitor).shows(RED);
    await visitor.page.run("document.querySelector('#agentPreviewAddress').select()");
    await visitor.fill(`${address}login`);
    await webPageOf(visitor).shows(BLUE);
    assert.deepEqual(open.app.preview.running?.(), { servers: 1 });
  });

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
