import { test } from "node:test";
import { setTimeout as sleep } from "node:timers/promises";
import { lacksDisplay, openOwnDisplay } from "../../../test/own-display.ts";
import { until } from "../../../test/until.ts";
import { cardinals, connectToX } from "./connection.ts";
import { createPageWindows } from "./page-windows.ts";

test("a browser's first window stays away, also when its slow manager first gives up the frame around it", {
  skip: lacksDisplay(),
}, async (t) => {
  const display = await openOwnDisplay();
  const connect = async () => (await connectToX(display.env.DISPLAY))!;
  const [browser, manager] = await Promise.all([connect(), connect()]);
  const windows = createPageWindows(display.env.DISPLAY);
  t.after(async () => {
    windows.close();
    for (const x of [browser, manager]) x.close();
    await display.close();
  });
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

  const data = cardinals(window);
  await until(async () => {
    // The display's own manager writes its list too, which this window isn't in.
    await manager.writeProperty(manager.root, "_NET_CLIENT_LIST", { type: "WINDOW", format: 32, data });
    return isGivenUp;
  }, "the window to be withdrawn");
  await until(async () => {
    const found = await manager.request<{ parent: number }>((client, done) => client.QueryTree(window, done));
    return found && found.parent !== manager.root;
  }, "the window to leave the screen for good");
});
