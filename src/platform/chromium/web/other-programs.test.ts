import assert from "node:assert/strict";
import { writeFileSync } from "node:fs";
import { join } from "node:path";
import { test } from "node:test";
import { openTestDesktop } from "../../../../test/desktop.ts";
import { scratchFolder } from "../../../../test/folders.ts";
import { lacksDisplay, openOwnDisplay } from "../../../../test/own-display.ts";
import { serveSite } from "../../../../test/site.ts";
import { until } from "../../../../test/until.ts";
import { ownerOf } from "./web-views.fixture.ts";

const PLACE = { x: 300, y: 100, width: 400, height: 300 };

test("once a browser of web pages has ended, the next program keeps its window and the keyboard, and the next page has a window too", {
  skip: lacksDisplay(),
}, async (t) => {
  const folder = scratchFolder(t);
  writeFileSync(join(folder, "page.html"), "<!doctype html><title>App</title>");
  const display = await openOwnDisplay();
  const desktop = await openTestDesktop(folder, [], display.env.DISPLAY);
  const site = await serveSite({
    "/wide": `<body style="background: #f00"><script>(onresize = () => say("wide: " + innerWidth))()</script>`,
  });
  t.after(async () => {
    site.close();
    await desktop.close();
    await display.close();
  });
  const window = desktop.windows.create({ title: "App", width: 900, height: 600 });
  const page = desktop.windows.createPage({ kind: "dashboard", file: "page.html" });
  window.addView(page);
  await until(() => !page.isLoading());
  const views = await desktop.webViews();

  async function openPage() {
    let pictures = 0;
    site.said.length = 0;
    const view = views.open("one", ownerOf());
    view.watch({
      size: PLACE,
      draw: () => void pictures++,
      receive() {},
      place: { page: page.id, ...PLACE, covers: [], isBehind: false },
    });
    await view.load(site.url("/wide"));
    const isSeen = async () => Buffer.from(await display.colourAt(page, { x: 350, y: 300 })).toString("hex");
    await until(async () => pictures > 0 || (await isSeen()) === "ff0000", "the page");
    assert.equal(pictures, 0, "it has a window");
    await until(() => site.said.at(-1) === `wide: ${PLACE.width}`, `its width, not ${site.said}`);
    return view;
  }

  (await openPage()).close();
  // Otherwise the browser would run on for half a minute.
  await views.clear("one");
  const terminal = await display.openEditor();
  // The terminal must not cover the page.
  await display.xdotool("getwindowfocus", "windowmove", 0, 500);
  const view = await openPage();

  // Only after a click does the app's page hear that it has lost the keyboard.
  await display.handsOn(page).click({ x: 350, y: 300 });
  view.input({ type: "focus", on: true });
  await terminal.activate();
  view.input({ type: "focus", on: false });
  await display.xdotool("type", "--delay", 50, "mine, ");
  await until(() => terminal.typed() === "mine, ", "the terminal to get its words");

  await desktop.close();
  await terminal.activate();
  await display.xdotool("type", "still here");
  await until(() => terminal.typed() === "mine, still here");
});
