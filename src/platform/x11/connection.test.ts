import assert from "node:assert/strict";
import { test } from "node:test";
import { lacksDisplay, openOwnDisplay } from "../../../test/own-display.ts";
import { until } from "../../../test/until.ts";
import { connectToX } from "./connection.ts";
import { startThread } from "./thread.ts";

test("a display that isn't there, or is no display at all, gives no connection and no error", async () => {
  for (const display of ["unix/:4711", "nonsense"]) assert.equal(await connectToX(display), null, display);
});

test("what is kept of a window ends with it, though the next program's has the same number", {
  skip: lacksDisplay(),
}, async (t) => {
  const display = await openOwnDisplay();
  const connect = async () => (await connectToX(display.env.DISPLAY))!;
  const x = await connect();
  t.after(async () => {
    x.close();
    await display.close();
  });
  async function startProgram() {
    const program = await connect();
    const window = program.newId();
    program.send((client) => client.CreateWindow(window, x.root, 0, 0, 9, 9, 0, 0, 0, 0, {}));
    await program.readProperty(window, "WM_NAME");
    return { program, window };
  }
  const heard: string[] = [];

  const former = await startProgram();
  x.watchProperty(former.window, "WM_NAME", () => heard.push("former"));
  const isThere = x.follow(former.window);
  await x.readProperty(former.window, "WM_NAME");
  assert.ok(isThere());
  former.program.close();
  await until(() => !isThere(), "the end of its window");
  x.watchProperty(former.window, "WM_NAME", () => heard.push("too late"));
  x.watchEnd(former.window, () => heard.push("gone already"));
  await until(() => heard.length > 0);

  const next = await startProgram();
  assert.equal(next.window, former.window);
  x.watchProperty(next.window, "WM_NAME", () => heard.push("next"));
  // Once the server has answered this, it knows that somebody watches.
  await x.readProperty(next.window, "WM_NAME");
  await next.program.writeProperty(next.window, "WM_NAME", {
    type: "STRING",
    format: 8,
    data: Buffer.from("A"),
  });
  await until(() => heard.includes("next"));
  assert.deepEqual(heard, ["gone already", "next"]);
  next.program.close();
});

test("whoever asks a thread that has ended is told at once", async () => {
  const thread = startThread<{ id: number }, null>("new-windows-worker", { display: ":4321", marks: {} });
  const asked = thread.ask({ id: thread.newId() });
  thread.close();
  await thread.ended;
  assert.deepEqual([await asked, await thread.ask({ id: thread.newId() })], [null, null]);
});
