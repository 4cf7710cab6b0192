import { test } from "node:test";
import { lacksDisplay, openOwnDisplay } from "../../../test/own-display.ts";
import { until } from "../../../test/until.ts";
import { connectToX } from "./connection.ts";
import { holdBack } from "./window-hints.ts";

test("a window that was held back comes, however late its manager had heard of it", {
  skip: lacksDisplay(),
}, async (t) => {
  const display = await openOwnDisplay();
  const x = (await connectToX(display.env.DISPLAY))!;
  const owner = (await connectToX(display.env.DISPLAY))!;
  t.after(async () => {
    x.close();
    owner.close();
    await display.close();
  });
  const manager = (await x.readProperty(x.root, "_OPENBOX_PID")).readUInt32LE(0);
  for (let times = 0; times < 12; times++) {
    const window = owner.newId();
    process.kill(manager, "SIGSTOP");
    owner.send((client) => {
      client.CreateWindow(window, owner.root, 0, 0, 300, 200, 0, 0, 0, 0, {});
      client.MapWindow(window);
    });
    await owner.atom("an answer tells that all before is done");
    process.kill(manager, "SIGCONT");
    const letGo = await holdBack(x, window);
    await letGo();
    await until(async () => {
      const seen = await display.xdotool("search", "--onlyvisible", "--name", "");
      return seen.split("\n").includes(String(window));
    }, `window ${times}`);
    owner.send((client) => client.DestroyWindow(window));
  }
});
