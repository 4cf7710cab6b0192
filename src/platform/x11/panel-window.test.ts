import { test } from "node:test";
import { lacksDisplay, openOwnDisplay } from "../../../test/own-display.ts";
import { until } from "../../../test/until.ts";
import { connectToX } from "./connection.ts";
import { createPanelWindow } from "./panel-window.ts";

test("a panel stays above a window that is put above all others", { skip: lacksDisplay() }, async (t) => {
  const display = await openOwnDisplay();
  const connect = async () => (await connectToX(display.env.DISPLAY))!;
  const [x, program] = await Promise.all([connect(), connect()]);
  const panel = await createPanelWindow(x, "Panel", () => {});
  t.after(async () => {
    panel.destroy();
    for (const one of [x, program]) one.close();
    await display.close();
  });
  const window = program.newId();
  program.send((client) => client.CreateWindow(window, program.root, 0, 0, 300, 200, 0, 0, 0, 0, {}));
  let raised = 0;
  program.watchEnd(window, () => {});
  program.onEvent(({ name, wid }) => {
    if (name === "ConfigureNotify" && wid === window) raised++;
  });
  const isUnderPanel = async () => {
    const tree = await program.request<{ children: number[] }>((client, done) =>
      client.QueryTree(program.root, done),
    );
    return tree!.children.at(-1) !== window;
  };
  panel.show();
  for (const times of [1, 2]) {
    await until(isUnderPanel, "the panel to lie above it");
    await until(() => {
      // The window manager does this for the program, and misses it while it starts.
      program.send((client) => client.ConfigureWindow(window, { stackMode: 0 }));
      return raised >= times;
    }, "the window to be raised");
  }
  await until(isUnderPanel, "the panel to lie above it again");
});
