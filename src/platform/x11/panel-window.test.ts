import assert from "node:assert/strict";
import { test } from "node:test";
import { lacksDisplay, openOwnDisplay } from "../../../test/own-display.ts";
import { until } from "../../../test/until.ts";
import { connectToX } from "./connection.ts";
import { createPanelWindow } from "./panel-window.ts";

test("a panel stays above a window that is put above all others", { skip: lacksDisplay() }, async (t) => {
  const display = await openOwnDisplay();
  const connect = async () => (await connectToX(display.env.DISPLAY))!;
  const [x, program] = await Promise.all([connect(), connect()]);
  const panel = await createPanelWindow(x, { name: "Panel", isManaged: false }, () => {});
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

test("a panel that the window manager looks after lies where it was put, has the keys, and hears that the user went on elsewhere", {
  skip: lacksDisplay(),
}, async (t) => {
  const display = await openOwnDisplay();
  const x = (await connectToX(display.env.DISPLAY))!;
  t.after(async () => {
    x.close();
    await display.close();
  });
  const editor = await display.openEditor();
  const heard = new Set<string>();
  const panel = await createPanelWindow(x, { name: "Tamsel", isManaged: true }, ({ name }) =>
    heard.add(name),
  );
  const size = { width: 200, height: 100 };
  for (const left of [700, 900]) {
    const bounds = { x: left, y: 500, ...size };
    panel.place(bounds);
    panel.paint({ ...size, pixels: Buffer.alloc(size.width * size.height * 4, 255) });
    panel.show();
    await panel.takeKeyboard();
    assert.deepEqual(await display.windowOf(size.width, size.height), bounds);
    await until(async () => !(await editor.hasKeyboard()), "the keyboard in the panel");
    await display.xdotool("key", "p");
    await until(() => heard.has("KeyPress"), "a key in the panel");

    heard.clear();
    await editor.activate();
    await until(() => heard.has("FocusOut"), "the panel hears that the user has left it");
    panel.hide();
    heard.clear();
  }
  assert.equal(editor.typed(), "");
});
