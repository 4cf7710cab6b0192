import assert from "node:assert/strict";
import { writeFileSync } from "node:fs";
import { join } from "node:path";
import { test } from "node:test";
import { openTestDesktop } from "../../../test/desktop.ts";
import { scratchFolder } from "../../../test/folders.ts";
import { lacksDisplay, openOwnDisplay } from "../../../test/own-display.ts";
import { until } from "../../../test/until.ts";
import { connectToX } from "../x11/connection.ts";

test("no window is made larger than the display, or the browser may paint it for ever", {
  skip: lacksDisplay(),
}, async (t) => {
  const folder = scratchFolder(t);
  writeFileSync(join(folder, "page.html"), "<!doctype html><title>Page</title>");
  const display = await openOwnDisplay();
  const x = (await connectToX(display.env.DISPLAY))!;
  const widths: number[] = [];
  x.watchNewWindows(async (made) => {
    const size = await x.request<{ width: number }>((client, done) => client.GetGeometry(made, done));
    if (size) widths.push(size.width);
  });
  const desktop = await openTestDesktop(folder, [], display.env.DISPLAY);
  t.after(async () => {
    x.close();
    await desktop.close();
    await display.close();
  });

  const open = async () => {
    const window = desktop.windows.create({ width: 1280, height: 800, opensWhereLeft: true });
    const page = desktop.windows.createPage({ kind: "dashboard", file: "page.html" });
    window.addView(page);
    await until(() => !page.isLoading());
    return window;
  };
  const first = await open();
  await open();
  first.destroy();
  await open();
  assert.ok(Math.max(...widths) <= 1280, `made ${widths}`);
});
