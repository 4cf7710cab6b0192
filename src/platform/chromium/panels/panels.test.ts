import assert from "node:assert/strict";
import { writeFileSync } from "node:fs";
import { join } from "node:path";
import { test } from "node:test";
import { openTestDesktop } from "../../../../test/desktop.ts";
import { scratchFolder } from "../../../../test/folders.ts";
import { lacksDisplay, openOwnDisplay } from "../../../../test/own-display.ts";
import { until } from "../../../../test/until.ts";
import { connectToX } from "../../x11/connection.ts";

const Z_PIXMAP = 2;
const ALL_PLANES = 0xffffffff;

test("a panel that shows again never shows what it had when it was hidden", {
  skip: lacksDisplay(),
}, async (t) => {
  const folder = scratchFolder(t);
  writeFileSync(
    join(folder, "panel.html"),
    `<!doctype html><title>Panel</title><body style="background: #f00">`,
  );
  const display = await openOwnDisplay();
  const desktop = await openTestDesktop(folder, [], display.env.DISPLAY);
  const x = (await connectToX(display.env.DISPLAY))!;
  t.after(async () => {
    x.close();
    await desktop.close();
    await display.close();
  });
  const colour = async () => {
    const image = await x.request<{ data: Buffer }>((client, done) =>
      client.GetImage(Z_PIXMAP, x.root, 150, 150, 1, 1, ALL_PLANES, done),
    );
    return image!.data.subarray(0, 3).toString("hex");
  };

  const window = desktop.windows.create({
    x: 100,
    y: 100,
    width: 100,
    height: 100,
    panel: true,
    show: false,
  });
  const page = desktop.windows.createPage({
    kind: "panel",
    file: "panel.html",
    bridgeScript: "var bridge = { install() {} }",
  });
  window.addView(page);
  await until(() => !page.isLoading());
  window.showInactive();
  await until(async () => (await colour()) === "0000ff", "the panel is red");

  const seen = new Set<string>();
  for (let shown = 0; shown < 8; shown++) {
    const [paint, blueGreenRed] = shown % 2 ? ["#f00", "0000ff"] : ["#00f", "ff0000"];
    window.hide();
    await until(async () => !/ff/.test(await colour()), "it is gone");
    // The page of a busy computer draws late.
    const isBusy = "const end = performance.now() + 400; while (performance.now() < end);";
    await page.run(`document.body.style.background = "${paint}"; setTimeout(() => { ${isBusy} })`);
    window.showInactive();
    const own = new Set<string>();
    await until(async () => {
      const now = await colour();
      own.add(now);
      return now === blueGreenRed;
    });
    for (const now of own) if (/ff/.test(now) && now !== blueGreenRed) seen.add(`${shown}: ${now}`);
  }
  assert.deepEqual([...seen], []);
});
