import assert from "node:assert/strict";
import { mkdirSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { test } from "node:test";
import { pathToFileURL } from "node:url";
import { scratchFolder } from "../../../test/folders.ts";
import { until } from "../../../test/until.ts";
import { startBrowser } from "./browser-process.ts";
import { findBrowser } from "./find-browser.ts";

for (const [what, locale] of [
  ["no locale", "C"],
  ["a locale that isn't installed", "xx_XX.UTF-8"],
])
  test(`with ${what}, pages keep what they store below a folder named "ü", and can read the names of files`, {
    skip: process.platform !== "linux",
  }, async (t) => {
    const folder = join(scratchFolder(t), "Jürgen");
    const files = join(folder, "files");
    mkdirSync(files, { recursive: true });
    writeFileSync(join(files, "Größe.txt"), "");
    const before = process.env.LC_ALL;
    process.env.LC_ALL = locale;
    t.after(() => {
      if (before === undefined) delete process.env.LC_ALL;
      else process.env.LC_ALL = before;
    });
    const { tools, ended } = startBrowser(
      {
        program: findBrowser({ os: "linux", env: process.env })!,
        profile: join(folder, "profile"),
        display: false,
        isRoot: process.getuid?.() === 0,
      },
      { tone: "dark", background: "#000000" },
      { url: pathToFileURL(files).href },
    );
    t.after(async () => {
      await tools.browser.send("Browser.close").catch(() => {});
      await ended;
    });
    const page = await until(async () => {
      const { targetInfos } = await tools.browser.send("Target.getTargets");
      return targetInfos.find(({ type }: { type: string }) => type === "page");
    });
    const { sessionId } = await tools.browser.send("Target.attachToTarget", {
      targetId: page.targetId,
      flatten: true,
    });
    const read = "localStorage.kept = document.querySelector('#tbody a').textContent";
    const found = await until(async () => {
      const { result } = await tools.session(sessionId).send("Runtime.evaluate", { expression: read });
      return result.value;
    });
    assert.equal(found, "Größe.txt");
  });
