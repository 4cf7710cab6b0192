import assert from "node:assert/strict";
import { mkdtempSync, rmSync, symlinkSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { test } from "node:test";
import { startBrowser } from "./browser-process.ts";
import { findBrowser } from "./find-browser.ts";

test("the browser starts on a profile that was left locked under another host name", async (t) => {
  const profile = mkdtempSync(join(tmpdir(), "tamsel-lock-"));
  symlinkSync("former-name-4242", join(profile, "SingletonLock"));
  const program = findBrowser({ os: "linux", env: process.env })!;
  const { tools, ended } = startBrowser(
    { program, profile, display: false, isRoot: process.getuid?.() === 0 },
    { url: "data:,", look: { tone: "dark", background: "#000000" } },
  );
  t.after(async () => {
    await tools.browser.send("Browser.close").catch(() => {});
    await ended;
    rmSync(profile, { recursive: true, force: true, maxRetries: 5 });
  });
  await assert.doesNotReject(tools.browser.send("Browser.getVersion"));
});
