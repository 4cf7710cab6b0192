import assert from "node:assert/strict";
import { writeFileSync } from "node:fs";
import { join } from "node:path";
import { type TestContext, test } from "node:test";
import { setTimeout as sleep } from "node:timers/promises";
import { openApp } from "../app.ts";
import { answerDialog } from "../dialogs.ts";
import { lacksDisplay, type OwnDisplay, openOwnDisplay } from "../own-display.ts";
import { row, serveSite } from "../site.ts";
import { until } from "../until.ts";
import { openTab, visitPreviewWindow, webPageOf } from "./previewing.ts";
import { COMMAND, visitAgents } from "./visitor.ts";

const [RED, GREEN, BLUE] = ["100", "010", "001"];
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

test("a page that comes as pictures is used as in a browser, and moves to a window and back as it is", (t) =>
  browse(t));

test("a page that lies in the window is used in the same way", { skip: lacksDisplay() }, async (t) =>
  browse(t, await openOwnDisplay()),
);

async function browse(t: TestContext, display?: OwnDisplay): Promise<void> {
  const site = await serveSite({
    "/shop": SHOP,
    "/sign-in": `<title>Sign in</title><body style="background: blue">
      <button class="row" onclick="opener.postMessage('done', '*'); window.close()">Allow</button>`,
    "/next": `<title>Next</title><body style="background: blue">`,
    "/invoice": (response) => response.writeHead(200, { "content-disposition": "attachment" }).end(),
  });
  t.after(site.close);
  const hears = (text: string) => until(() => site.said.includes(text), `the page to say ${text}`);
  const open = await openApp(t, { env: display?.env });
  // The display closes after the app.
  t.after(() => display?.close());
  const { desktop } = open.app;
  const visitor = await visitAgents(open);
  const page = webPageOf(visitor, display);
  const { hands } = page;
  await openTab(visitor);
  await visitor.fill(site.url("/shop"));
  await page.shows(RED);
  await visitor.reads(TAB, "Shop");

  // A selection is copied by itself, and pasted from the system's clipboard.
  await until(async () => {
    // On a busy computer the second press may come too late for a double click.
    await page.click({ x: 10, y: 8 }, { count: 2 });
    await sleep(600);
    return (await visitor.page.run("navigator.clipboard.readText()")) === "cart";
  }, "the selected word to be copied");
  await page.click(row(1));
  await hands.press(`${COMMAND}+v`);
  await hears("cart");
  await hands.press("Escape");
  // The caret stays in the field, also once the app has heard of the key.
  await sleep(300);
  await hands.type(" 1");
  await hears("cart 1");
  // Beside the chat a page is a part of the app, so these keys zoom the whole app.
  await hands.press(`${COMMAND}+=`);
  await until(() => visitor.page.zoomLevel() === 0.5, "the app to be zoomed");
  await hands.press(`${COMMAND}+0`);
  await until(() => visitor.page.zoomLevel() === 0, "the app at its own size");
  if (display) {
    // The app hears nothing of a key that is pressed in the page.
    const innerWidth = () => visitor.page.run("innerWidth");
    const before = await innerWidth();
    await hands.move({ x: 600, y: 300 });
    await display.xdotool("keydown", "ctrl", "sleep", 0.1, "click", 5, "sleep", 0.3, "keyup", "ctrl");
    assert.equal(await innerWidth(), before, "Control and the wheel over the chat");
    // A turn that comes together with the key is quicker than the app.
    await visitor.press("Control+L");
    await until(async () => {
      await display.xdotool("keydown", "ctrl", "click", 5, "keyup", "ctrl");
      return (await innerWidth()) !== before;
    }, "the wheel to zoom the browser");
    await display.xdotool("key", "ctrl+0");
    await until(async () => (await innerWidth()) === before, "the browser at its own size");
    await page.click(row(1));
  } else {
    await visitor.compose("に");
    await hears("cart 1に");
    await visitor.page.debugger.send("Input.insertText", { text: "日本" });
    await hears("cart 1日本");
    // For the key after an accent, the browser still names the key itself. Only the text has the letter that
    // the two write.
    const strike = (key: object) => visitor.page.debugger.send("Input.dispatchKeyEvent", key);
    await strike({ type: "rawKeyDown", key: "Dead", code: "Equal" });
    await strike({ type: "keyDown", key: "e", code: "KeyE", text: "é" });
    await hears("cart 1日本é");
  }

  await until(async () => {
    await page.click(row(2));
    // On a display the browser draws the list of choices, and on a busy computer only after the keys.
    if (!display) await visitor.readsAll(".t-menu [role=menuitemradio]", ["small", "large"]);
    await hands.press("ArrowDown");
    await hands.press("Enter");
    return sleep(500, site.said.includes("large"));
  }, "the page to say large");

  const upload = join(open.computer.home, "photo.png");
  writeFileSync(upload, "");
  await until(async () => {
    // The list of choices may still be closing, and then takes the press for itself.
    await page.click(row(3));
    await sleep(1000);
    return desktop.records.dialogs.length > 0;
  }, "a box to choose a file in");
  await answerDialog(desktop, "Choose what to upload", [upload]);
  await hears("photo.png");
  const dropped = join(open.computer.home, "chart.png");
  writeFileSync(dropped, "");
  // The chooser may still be closing.
  await until(async () => {
    await visitor.dropFiles(await page.inWindow(row(3)), [dropped]);
    return sleep(200, site.said.includes("chart.png"));
  }, "the page to take a dropped file");

  await page.click(row(6));
  // On a display the browser asks by itself, and darkens the page behind its question.
  if (display) await page.shows("000");
  else await visitor.sees(".web-view__question [type=submit]:focus");
  await hands.press("Escape");
  await hears("asked: false");

  await page.click(row(5));
  await visitor.reads("#toast", "Downloads are blocked");

  await page.click(row(4));
  const signInWindow = await visitPreviewWindow(open);
  const signIn = webPageOf(signInWindow, display);
  await signIn.shows(BLUE);
  await signInWindow.reads(".site", new URL(site.url("/")).host);
  await signIn.click(row(0)).catch(() => {});
  await page.shows(GREEN);
  await until(() => desktop.windows.all().every((window) => window.views()[0]?.kind !== "preview-window"));

  await visitor.use("#agentPreviewPopOut");
  const own = await visitPreviewWindow(open);
  const { shows, hands: ownHands } = webPageOf(own, display);
  await shows(GREEN);
  await ownHands.wheel({ x: 500, y: 500 }, { y: 200 });
  await hears("scrolled");
  const width = () => Number(/\d+$/.exec(site.said.findLast((text) => text.startsWith("wide"))!)![0]);
  const full = width();
  await ownHands.press(`${COMMAND}+=`);
  await until(() => width() === Math.ceil(full / 1.1), "the page to be zoomed");
  await ownHands.press(`${COMMAND}+l`);
  await own.sees("input:focus");
  await ownHands.press(`${COMMAND}+0`);
  await until(() => width() === full, "the page at its own size");
  if (display) {
    // A page in the browser's own window can also be zoomed by the browser.
    await display.xdotool("keydown", "ctrl", "click", 4, "keyup", "ctrl");
    await until(() => width() < full, "the wheel to zoom the page");
    await ownHands.press(`${COMMAND}+0`);
    await until(() => width() === full, "the page at its own size again");
  }
  await own.fill("mailto:ada");
  await own.reads(".note", "Enter a web address or a local HTML page.");
  await ownHands.press("Escape");
  // The window closes before the keys are let go.
  await ownHands.press(`${COMMAND}+w`).catch(() => {});
  await until(() => own.page.isDestroyed());
  await page.shows(GREEN);
  const loads = () => site.asked.filter((path) => path === "/shop").length;
  assert.equal(loads(), 1);

  await page.click({ x: 320, y: 300 });
  await hands.press(`${COMMAND}+r`);
  await until(() => loads() === 2, "Ctrl+R to reload the page");
  await page.shows(RED);
  await hands.press("F5");
  await until(() => loads() === 3, "F5 to reload the page");
  await visitor.page.run("document.getElementById('agentPreviewAddress').select()");
  await visitor.fill(site.url("/next"));
  await page.shows(BLUE);
  await page.click({ x: 320, y: 300 }, { button: "back" });
  await page.shows(RED);
  await page.click({ x: 320, y: 300 }, { button: "forward" });
  await page.shows(BLUE);

  await page.click({ x: 320, y: 300 });
  await hands.press(`${COMMAND}+w`);
  // With its last tab the column closes, and the window stays.
  await visitor.sees("#agentComposerInput:focus");
}
