import { writeFileSync } from "node:fs";
import { join } from "node:path";
import { test } from "node:test";
import { openTestDesktop } from "../../../test/desktop.ts";
import { scratchFolder } from "../../../test/folders.ts";
import { lacksDisplay, openOwnDisplay } from "../../../test/own-display.ts";
import { until } from "../../../test/until.ts";

test("a window opens again right after the browser's only one has closed", {
  skip: lacksDisplay(),
}, async (t) => {
  const folder = scratchFolder(t);
  writeFileSync(join(folder, "page.html"), "<!doctype html><title>Page</title>");
  const display = await openOwnDisplay();
  const desktop = await openTestDesktop(folder, [], display.env.DISPLAY);
  t.after(async () => {
    await desktop.close();
    await display.close();
  });
  for (let opened = 0; opened < 2; opened++) {
    const window = desktop.windows.create({ width: 400, height: 300 });
    const page = desktop.windows.createPage({ kind: "dashboard", file: "page.html" });
    window.addView(page);
    await until(() => !page.isLoading(), `window ${opened}`);
    window.destroy();
    page.close();
  }
});
