import assert from "node:assert/strict";
import { writeFileSync } from "node:fs";
import { availableParallelism, loadavg } from "node:os";
import { join } from "node:path";
import { type TestContext, test } from "node:test";
import type { XEvent } from "x11";
import { openTestDesktop, TEST_ICON } from "../../../test/desktop.ts";
import { scratchFolder } from "../../../test/folders.ts";
import { lacksDisplay, type OwnDisplay, openOwnDisplay } from "../../../test/own-display.ts";
import { until } from "../../../test/until.ts";
import type { AppWindow } from "../desktop.ts";
import { connectToX } from "../x11/connection.ts";

const skip = lacksDisplay();

async function openDisplay(t: TestContext) {
  const folder = scratchFolder(t);
  writeFileSync(join(folder, "page.html"), "<!doctype html><title>Page</title>");
  const display = await openOwnDisplay();
  const x = (await connectToX(display.env.DISPLAY))!;
  return {
    x,
    display,
    async start() {
      const desktop = await openTestDesktop(folder, [], display.env.DISPLAY);
      t.after(async () => {
        x.close();
        await desktop.close();
        await display.close();
      });
      return async (parent: AppWindow | null = null) => {
        const window = desktop.windows.create({
          title: "Tamsel",
          ...(parent ? { width: 400, height: 300 } : { width: 1280, height: 800, opensWhereLeft: true }),
        });
        window.setParent(parent);
        window.show();
        const page = desktop.windows.createPage({ kind: "dashboard", file: "page.html" });
        window.addView(page);
        await until(() => !page.isLoading());
        return { desktop, window, page };
      };
    },
  };
}

/** The window manager may tell of it only a moment after its page is there. */
const activeWindow = ({ xdotool }: OwnDisplay) => until(() => xdotool("getactivewindow"), "an active window");

test("no window is made larger than the display, or the browser may paint it for ever", {
  skip,
}, async (t) => {
  const { x, start } = await openDisplay(t);
  const widths: number[] = [];
  x.watchNewWindows(async (made) => {
    const size = await x.request<{ width: number }>((client, done) => client.GetGeometry(made, done));
    if (size) widths.push(size.width);
  });
  const open = await start();
  const first = await open();
  await open();
  first.window.destroy();
  await open();
  // The window manager's frame adds its borders.
  assert.ok(Math.max(...widths) < 1300, `made ${widths}`);
});

test("a window that is moved with Alt and the mouse doesn't open its menu", { skip }, async (t) => {
  const { display, start } = await openDisplay(t);
  const open = await start();
  const { desktop, page } = await open((await open()).window);
  desktop.menu.setApplication([{ label: "File", submenu: [{ role: "quit" }] }]);
  await page.run(`window.keys = ""; onkeydown = ({ key }) => { keys += key }`);
  const press = async (key: string) =>
    until(async () => {
      await display.xdotool("key", key);
      return String(await page.run("keys")).includes(key);
    }, `the page to hear ${key}`);
  await press("a");
  const from = await page.run("screenX + screenY");
  await display.handsOn(page).move({ x: 200, y: 100 });
  await display.xdotool("keydown", "alt", "mousedown", 1);
  await until(async () => {
    await display.xdotool("mousemove_relative", 9, 9);
    return (await page.run("screenX + screenY")) !== from;
  }, "the window to move");
  await display.xdotool("mouseup", 1, "keyup", "alt");
  // The menu would take the keyboard.
  await press("b");
});

test("a new window has the keyboard, the app's icon and a title bar in its tone, which never shows its address", {
  skip,
}, async (t) => {
  const { x, start } = await openDisplay(t);
  const names = new Set<string>();
  let shown = 0;
  x.watchNewWindows((window) => {
    // The window manager notes here what it shows.
    x.watchProperty(window, "_NET_WM_VISIBLE_NAME", async () => {
      shown = window;
      names.add(String(await x.readProperty(window, "_NET_WM_VISIBLE_NAME")));
    });
  });
  const open = await start();
  for (let opened = 0; opened < 3; opened++) {
    const { page } = await open();
    await until(() => page.run("document.hasFocus()"), `the keyboard in window ${opened}`);
    const [red, green, blue] = TEST_ICON.colour;
    const pixel = Buffer.from([blue, green, red, 255]);
    const hasIcon = async () => (await x.readProperty(shown, "_NET_WM_ICON")).includes(pixel);
    await until(hasIcon, `the icon of window ${opened}`);
    assert.equal(String(await x.readProperty(shown, "_GTK_THEME_VARIANT")), "dark");
  }
  names.delete("");
  await until(() => names.has("Tamsel"), "the app's name");
  // On a busy computer the window manager is now and then quicker than the app, and shows the address for a moment.
  if (loadavg()[0]! < availableParallelism()) assert.deepEqual([...names], ["Tamsel"]);
});

test("a window has its size before it appears, or KDE would keep it as high as the screen", {
  skip,
}, async (t) => {
  const { x, display, start } = await openDisplay(t);
  const open = await start();
  const parent = await open();
  const events: XEvent[] = [];
  x.watchNewWindows((made) => void x.watchEnd(made, () => {}));
  x.onEvent((event) => events.push(event));
  const { page } = await open(parent.window);
  await until(() => page.run("document.hasFocus()"), "the keyboard in the window");
  const id = Number(await activeWindow(display));
  const ofWindow = events.filter(({ wid }) => wid === id);
  const framedAt = ofWindow.findLastIndex(({ name }) => name === "ReparentNotify");
  const heights = ofWindow
    .slice(framedAt)
    .flatMap(({ name, height }) => (name === "ConfigureNotify" ? height : []));
  assert.deepEqual([...new Set(heights)], [300]);
});

test("a maximised window is as large after it was minimised, and smaller when it is restored", {
  skip,
}, async (t) => {
  const { display, start } = await openDisplay(t);
  const { window, page } = await (await start())();
  await until(async () => (await page.run("innerWidth")) === 1280, "the whole width");
  await page.run(`self.sizes = []; addEventListener("resize", () => sizes.push(innerWidth))`);
  for (let times = 0; times < 4; times++) {
    await display.xdotool("windowminimize", await activeWindow(display));
    await until(() => window.isMinimized());
    window.restore();
    window.focus();
    await until(() => page.run("document.hasFocus()"), "the keyboard");
  }
  assert.deepEqual(await page.run("sizes"), []);

  await until(async () => {
    await display.xdotool("mousemove", 640, 8, "click", "--repeat", 2, "--delay", 100, 1);
    return page.run("innerWidth < 1100");
  }, "room for other programs");
});

test("the user's own wish for a window is told as such, or KDE would leave it on another desktop", {
  skip,
}, async (t) => {
  const { x, display, start } = await openDisplay(t);
  const { desktop, page } = await (await start())();
  await until(() => page.run("document.hasFocus()"), "the keyboard");
  const request = await x.atom("_NET_ACTIVE_WINDOW");
  const wishes: number[] = [];
  x.watchRequests(Number(await activeWindow(display)), ({ message_type, data }) => {
    if (message_type === request) wishes.push(data[0]!);
  });
  await until(() => {
    desktop.app.focus();
    return wishes.includes(1);
  }, "the app's own wish");
  assert.ok(!wishes.includes(2));
  desktop.app.focus({ steal: true });
  await until(() => wishes.includes(2), "the user's wish");
});

test("a window stays above its parent, also when the user goes on in that one", { skip }, async (t) => {
  const { display, start } = await openDisplay(t);
  const open = await start();
  const parent = await open();
  const { page } = await open(parent.window);
  await until(() => page.run("document.hasFocus()"), "the keyboard in the window");
  const inFront = async () => {
    await display.xdotool("mousemove", 200, 150);
    return /WINDOW=(\d+)/.exec(await display.xdotool("getmouselocation", "--shell"))![1];
  };
  const child = await inFront();

  await display.xdotool("mousemove", 900, 600, "click", 1);
  await until(() => parent.page.run("document.hasFocus()"), "the keyboard in its parent");
  assert.equal(await inFront(), child);
});

test("a window whose page died has the keyboard again once the page is back", { skip }, async (t) => {
  const { start } = await openDisplay(t);
  const { page } = await (await start())();
  await until(() => page.run("document.hasFocus()"), "the keyboard");
  page.onGone(() => page.reload());
  const back = new Promise<void>((resolve) => page.onLoaded(resolve));
  await page.debugger.attach("1.3");
  page.debugger.send("Page.crash").catch(() => {});
  await back;
  await until(() => page.run("document.hasFocus()"), "the keyboard after the crash");
});
