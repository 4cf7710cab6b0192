import assert from "node:assert/strict";
import { type TestContext, test } from "node:test";
import { setTimeout as sleep } from "node:timers/promises";
import type { XEvent } from "x11";
import { lacks, lacksDisplay, openOwnDisplay } from "../../../test/own-display.ts";
import { until } from "../../../test/until.ts";
import type { Size } from "../../common/contract/records/geometry.ts";
import type { Cover } from "../../common/contract/records/web-view.ts";
import { cardinals, connectToX, type XConnection } from "./connection.ts";
import { holdWindows } from "./hold-windows.ts";
import { followLayout, readKeyboard } from "./keyboard.ts";
import { PageWindow, uncovered } from "./page-window.ts";

const KEYS = 0x3;
const PAINTING = 0x8000;
const SIZE = { width: 400, height: 300 };

/**
 * A window, and what its program hears of the keyboard. On a desktop with a compositor, browsers make theirs with an
 * alpha channel.
 */
async function listenIn(x: XConnection, hasAlpha = false) {
  const [window, colormap] = [x.newId(), x.newId()];
  const [depth, visual] = hasAlpha ? [32, x.alphaVisual!] : [0, 0];
  const { nameOf } = await readKeyboard(x);
  // Like a browser, it then hears in which layout each key is typed.
  await x.extension("xkb");
  const heard: string[] = [];
  const layouts: number[] = [];
  x.onEvent(({ name, keycode, buttons }: XEvent) => {
    if (name === "KeyPress" || name === "KeyRelease") heard.push(`${name} ${nameOf(keycode) || "Ctrl"}`);
    if (name === "KeyPress") layouts.push(buttons >> 13);
  });
  x.send((client) => {
    if (hasAlpha) client.CreateColormap(colormap, x.root, visual, 0);
    client.CreateWindow(window, x.root, 0, 0, SIZE.width, SIZE.height, 0, depth, 0, visual, {
      eventMask: KEYS | PAINTING,
      overrideRedirect: 1,
      ...(hasAlpha && { colormap, borderPixel: 0 }),
    });
    client.MapWindow(window);
  });
  // Other connections can only use the window once the server has it.
  await x.request((client, done) => client.GetGeometry(window, done));
  return { window, heard, layouts };
}

/** A page that fills the app's window. */
async function openPage(t: TestContext) {
  const display = await openOwnDisplay();
  t.after(display.close);
  const connect = async () => (await connectToX(display.env.DISPLAY))!;
  const [x, appsBrowser, pagesBrowser] = await Promise.all([connect(), connect(), connect()]);
  const app = await listenIn(appsBrowser, true);
  const page = await listenIn(pagesBrowser, true);
  const shelf = (await listenIn(x)).window;
  const shape = (await x.extension("shape"))!;
  const input = await x.extension("xinput");
  const layout = await followLayout(x);
  const appKeys = () => [{ key: "`", control: true }, { key: "F6" }];
  const hears = { pressed() {}, escaped() {}, lost() {} };
  const pageWindow = new PageWindow(
    { x, shape, input, hold: holdWindows(x), shelf, appKeys, layout },
    page.window,
    SIZE,
    hears,
  );
  const fill = (size: Size, covers: Cover[] = []) =>
    pageWindow.show({ window: app.window, x: 0, y: 0, ...size, covers, isBehind: false });
  fill(SIZE);
  const takeKeyboard = async () => {
    await pageWindow.setKeyboard(true);
    await until(async () => {
      await display.xdotool("key", "a");
      return page.heard.includes("KeyRelease a");
    }, "the page to have the keyboard");
  };
  return { display, connect, x, app, page, pagesBrowser, takeKeyboard, fill };
}

test("a page keeps the keyboard where the window manager takes it from a program that has helped itself to it", {
  skip: lacksDisplay(),
}, async (t) => {
  const { connect, app, page, takeKeyboard } = await openPage(t);
  const manager = await connect();
  manager.watchEnd(page.window, () => {});
  manager.onEvent(({ name }) => {
    if (name === "FocusIn") manager.send((client) => client.SetInputFocus(app.window, 0));
  });
  await manager.readProperty(page.window, "WM_CLASS");
  await takeKeyboard();
});

test("after a page, i3 can give the keyboard to a new window, with the time of the last event that it has heard of", {
  skip: lacksDisplay(),
}, async (t) => {
  const { display, connect, app, takeKeyboard } = await openPage(t);
  const [program, manager] = await Promise.all([connect(), connect()]);
  const opened = await listenIn(program);
  let time = 0;
  manager.watchEnd(app.window, () => {});
  manager.onEvent((event) => {
    if (event.name === "PropertyNotify") time = event.time;
  });
  await until(async () => {
    await program.writeProperty(app.window, "WM_NAME", {
      type: "STRING",
      format: 8,
      data: Buffer.from("App"),
    });
    return time > 0;
  }, "the window manager to hear of the app");
  // The server's time has whole milliseconds.
  await sleep(50);
  await takeKeyboard();

  await until(async () => {
    // The package can only give the keyboard on with the present time.
    const request = Buffer.from([42, 1, 3, 0, ...cardinals(opened.window, time)]);
    manager.send(({ stream }) => void stream.write(request));
    await display.xdotool("key", "b");
    return opened.heard.includes("KeyRelease b");
  }, "the new window to have the keyboard");
});

test("over a page, a key of the app is the app's until its modifier is let go, and what follows is the page's", {
  skip: lacksDisplay(),
}, async (t) => {
  const { display, app, page, takeKeyboard } = await openPage(t);
  await takeKeyboard();
  const taps: [keys: string[], heard: string[]][] = [
    [
      ["keydown", "ctrl", "key", "grave", "keyup", "ctrl"],
      ["KeyPress `", "KeyRelease `", "KeyRelease Ctrl"],
    ],
    // A letter that is still held down from typing.
    [
      "keydown a keydown ctrl keydown grave keyup a keyup grave keyup ctrl".split(" "),
      ["KeyPress `", "KeyRelease a", "KeyRelease `", "KeyRelease Ctrl"],
    ],
    [
      ["key", "F6"],
      ["KeyPress F6", "KeyRelease F6"],
    ],
  ];
  for (const [keys, heard] of [...taps, ...taps, ...taps]) {
    app.heard.length = page.heard.length = 0;
    await display.xdotool(...keys);
    await until(() => app.heard.join() === heard.join(), `the app to hear ${heard}`);
    await display.xdotool("key", "b");
    await until(() => page.heard.includes("KeyRelease b"), "the page to hear what follows");
  }
});

test("with the pointer over a page, the desktop's own keys work for somebody who types beside it", {
  skip: lacksDisplay(),
}, async (t) => {
  const { display, connect, app, page } = await openPage(t);
  const manager = await connect();
  const [letter, alt] = [(await readKeyboard(manager)).keycodeOf("d")!, 8];
  const taken: string[] = [];
  manager.onEvent(({ name }) => void taken.push(name));
  manager.send((client) => client.GrabKey(manager.root, 0, alt, letter, 1, 1, () => true));
  await display.xdotool("mousemove", 100, 100, "windowraise", app.window, "windowfocus", app.window);
  await until(async () => {
    await display.xdotool("key", "a");
    return app.heard.includes("KeyRelease a");
  }, "the app to have the keyboard");
  app.heard.length = page.heard.length = 0;
  // As fast as a hand can be.
  await display.xdotool("keydown", "alt", "sleep", 0.05, "key", "d", "keyup", "alt");
  await until(() => taken.includes("KeyPress"), "the window manager to hear its key");
  // Alt has no name here.
  const last = () => app.heard.slice(-2).join();
  await until(() => last() === "KeyPress Ctrl,KeyRelease Ctrl", "the app to hear Alt let go");
  assert.deepEqual(page.heard, []);
});

test("a key that is held down is one key, in the app and in a page, wherever the pointer is", {
  skip: lacksDisplay(),
}, async (t) => {
  const { display, x, app, page, takeKeyboard } = await openPage(t);
  x.send((client) => client.ChangeKeyboardControl({ autoRepeatMode: 1 }));
  await display.xdotool("windowraise", app.window, "windowfocus", app.window);
  for (const [typedIn, place] of [
    [app, 100],
    [page, 700],
  ] as const) {
    if (typedIn === page) await takeKeyboard();
    await display.xdotool("mousemove", place, place);
    typedIn.heard.length = 0;
    await display.xdotool("keydown", "d");
    await until(() => typedIn.heard.filter((one) => one === "KeyPress d").length > 3, "the key to repeat");
    assert.ok(!typedIn.heard.includes("KeyRelease d"), `the pointer is at ${place}`);
    await display.xdotool("keyup", "d");
    await until(() => typedIn.heard.includes("KeyRelease d"), "the key to be let go");
  }
});

test("what somebody types is in the layout that they have chosen, in the app and in a page, wherever the pointer is", {
  skip: lacksDisplay() || lacks("setxkbmap"),
}, async (t) => {
  const { display, app, page, takeKeyboard } = await openPage(t);
  await display.run("setxkbmap", "-layout", "us,ru");
  await display.xdotool("windowraise", app.window, "windowfocus", app.window);
  for (const [typedIn, place] of [
    [app, 100],
    [page, 100],
    [page, 700],
  ] as const) {
    if (typedIn === page) await takeKeyboard();
    await display.xdotool("mousemove", place, place);
    typedIn.layouts.length = 0;
    await until(async () => {
      await display.xdotool("key", "Cyrillic_ef");
      return typedIn.layouts.length > 0;
    });
    assert.deepEqual([...new Set(typedIn.layouts)], [1], `the pointer is at ${place}`);
  }
});

test("a page fills the window around it, whether that changes its size before or after the page is placed", {
  skip: lacksDisplay(),
}, async (t) => {
  const { x, app, page, fill } = await openPage(t);
  const sizeOf = (window: number) => x.request<Size>((client, done) => client.GetGeometry(window, done));
  async function resize({ width, height }: Size): Promise<Size> {
    x.send((client) => client.ConfigureWindow(app.window, { width, height }));
    // The page is moved on the news of this change, which comes before this answer.
    await sizeOf(app.window);
    const size = (await sizeOf(page.window))!;
    return { width: size.width, height: size.height };
  }
  await sizeOf(app.window);
  const large = { width: 700, height: 500 };
  assert.deepEqual(await resize(large), large);
  for (const size of [SIZE, large]) {
    fill(size);
    assert.deepEqual(await resize(size), size);
  }
});

test("a page paints what a menu has covered, or a desktop with a compositor could go on showing the menu", {
  skip: lacksDisplay(),
}, async (t) => {
  const { display, x, app, page, pagesBrowser, fill } = await openPage(t);
  await display.xdotool("windowraise", app.window);
  const painted: string[] = [];
  pagesBrowser.onEvent(({ name, width, height }) => {
    if (name === "Expose") painted.push(`${width} x ${height}`);
  });
  fill(SIZE, [{ x: 50, y: 40, width: 200, height: 100, radius: 0 }]);
  // By these answers, the page has heard of all that went before.
  for (const one of [x, pagesBrowser])
    await one.request((client, done) => client.GetGeometry(page.window, done));
  painted.length = 0;
  fill(SIZE);
  await until(() => painted.join() === "200 x 100", "the page to paint what the menu has covered");
});

test("at 125 %, what is left of a page around a menu has no gaps", () => {
  const parts = uncovered({ x: 0, y: 0, ...SIZE }, [{ x: 50, y: 40, width: 200, height: 100, radius: 12.5 }]);
  // The server drops what is behind the point, and with it a line of the page.
  assert.deepEqual(
    parts.flat().filter((number) => !Number.isInteger(number)),
    [],
  );
});
