import assert from "node:assert/strict";
import test from "node:test";
import { hostIn } from "../../base/host.fixture.ts";
import { callsFrom } from "../../base/page-calls.fixture.ts";
import { createDesktopOperations } from "./index.ts";
import { openUrl } from "./open-url.ts";

test("only web and mail addresses reach the system, as they were checked", async () => {
  const opened: string[] = [];
  const shell = {
    async openExternal(url: string) {
      if (url.endsWith("/closed")) throw new Error("no browser");
      opened.push(url);
    },
  };

  for (const url of [
    " HTTPS://Example.com/a b ",
    "http://localhost:3000",
    "mailto:ada@example.com?attach=/etc/passwd&cc=b@example.com",
  ])
    assert.deepEqual(await openUrl(shell, url), { ok: true });
  for (const [url, error] of [
    ["  ", "A link is required"],
    [undefined, "A link is required"],
    ["--help", "That link is not a valid address"],
    ["java\nscript:alert(1)", "Tamsel does not open javascript: links"],
    ["file:///etc/passwd", "Tamsel does not open file: links"],
    ["https://example.com/closed", "no browser"],
  ])
    assert.deepEqual(await openUrl(shell, url), { ok: false, error });
  assert.deepEqual(opened, [
    "https://example.com/a%20b",
    "http://localhost:3000/",
    "mailto:ada@example.com?cc=b@example.com",
  ]);
});

test("onboarding opens links too, under the same rule", async () => {
  const opened: string[] = [];
  const host = hostIn("", {
    desktop: { app: { resourcesPath: "" }, shell: { openExternal: async (url) => void opened.push(url) } },
  });
  const { request } = callsFrom(
    "onboarding",
    createDesktopOperations(host, { terminals: { folderOf: () => "" } }).operations!,
  );
  assert.deepEqual(await request("zp.openUrl", "https://example.com/guide"), { ok: true });
  await request("zp.openUrl", "file:///bin/sh");
  assert.deepEqual(opened, ["https://example.com/guide"]);
});
