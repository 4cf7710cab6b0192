import { type TestContext, test } from "node:test";
import { setTimeout as sleep } from "node:timers/promises";
import { lacksDisplay, openOwnDisplay } from "../../../test/own-display.ts";
import { until } from "../../../test/until.ts";
import { cardinals, connectToX, type XConnection } from "./connection.ts";
import { createPageWindows } from "./page-windows.ts";
import { parentOf } from "./window-hints.ts";

/** Two other programs on a display, and what keeps the windows of the one away from the other. */
async function openPrograms(t: TestContext) {
  const display = await openOwnDisplay();
  const connect = async () => (await connectToX(display.env.DISPLAY))!;
  const [browser, manager] = await Promise.all([connect(), connect()]);
  const windows = createPageWindows(display.env.DISPLAY);
  t.after(async () => {
    windows.close();
    for (const x of [browser, manager]) x.close();
    await display.close();
  });
  /** The display's own manager writes its list too, which these windows aren't in. So this is done until it is heard. */
  const list = (window: number) =>
    manager.writeProperty(manager.root, "_NET_CLIENT_LIST", {
      type: "WINDOW",
      format: 32,
      data: cardinals(window),
    });
  return { browser, manager, windows, list };
}

test("a browser's first window stays away, also when its slow manager first gives up the frame around it", {
  skip: lacksDisplay(),
}, async (t) => {
  const { browser, manager, windows, list } = await openPrograms(t);
  const [window, frame] = [browser.newId(), manager.newId()];
  manager.send((client) => {
    client.CreateWindow(frame, manager.root, 0, 0, 300, 200, 0, 0, 0, 0, { overrideRedirect: 1 });
    client.MapWindow(frame);
  });
  // The browser can make its window there once the server has the frame.
  await manager.readProperty(frame, "WM_CLASS");
  // On the screen, the display's own manager would frame the window too, if it is still starting.
  browser.send((client) => {
    client.CreateWindow(window, frame, 0, 0, 300, 200, 0, 0, 0, 0, {});
    client.MapWindow(window);
  });
  await browser.writeProperty(window, "WM_CLASS", { type: "STRING", format: 8, data: Buffer.from("pages") });
  await browser.readProperty(window, "WM_CLASS");

  let isGivenUp = false;
  manager.watchEnd(window, () => {});
  manager.onEvent(async ({ name, wid }) => {
    if (name !== "UnmapNotify" || wid !== window || isGivenUp) return;
    await sleep(100);
    manager.send((client) => {
      client.ReparentWindow(window, manager.root, 0, 0);
      client.DestroyWindow(frame);
    });
    isGivenUp = true;
  });
  windows.awaitBrowser("pages", () => {});

  await until(async () => {
    await list(window);
    return isGivenUp;
  }, "the window to be withdrawn");
  await until(async () => {
    const found = await manager.request<{ parent: number }>((client, done) => client.QueryTree(window, done));
    return found && found.parent !== manager.root;
  }, "the window to leave the screen for good");
});

test("a page stays in the app, also when a slow manager frames its window only there, and gives it up", {
  skip: lacksDisplay(),
}, async (t) => {
  const { browser, manager, windows, list } = await openPrograms(t);
  const size = { width: 300, height: 200 };
  const make = async (x: XConnection, name: string) => {
    const window = x.newId();
    x.send((client) => client.CreateWindow(window, x.root, 0, 0, size.width, size.height, 0, 0, 0, 0, {}));
    for (const property of ["WM_CLASS", "WM_NAME"])
      await x.writeProperty(window, property, { type: "STRING", format: 8, data: Buffer.from(name) });
    // Other programs can only use the window once the server has it.
    await x.readProperty(window, "WM_NAME");
    return window;
  };
  const [app, frame, first] = [
    await make(manager, "app"),
    await make(manager, "frame"),
    await make(browser, "pages"),
  ];
  const { id } = windows.awaitBrowser("pages", () => {});
  await until(async () => {
    await list(first);
    return (await parentOf(manager, first)) !== manager.root;
  }, "the browser to be known");
  const page = await make(browser, "page");
  windows.take(id, size, "page").show({ window: app, x: 0, y: 0, ...size, covers: [], isBehind: false });
  const isInApp = async () => {
    let around: number | undefined = page;
    while (around && around !== app) around = await parentOf(manager, around);
    return around === app;
  };
  await until(isInApp, "the page to be in the app");

  manager.send((client) => {
    client.ReparentWindow(page, frame, 0, 0);
    client.ReparentWindow(page, manager.root, 0, 0);
  });
  await until(isInApp, "the page to come back into the app");
});
