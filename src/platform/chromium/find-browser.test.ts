import assert from "node:assert/strict";
import test from "node:test";
import { findBrowser } from "./find-browser.ts";

test("a browser is found by its name on PATH or in its usual place, unless one is named", () => {
  const cases = [
    { os: "linux", env: { PATH: "/usr/bin:/snap/bin" }, has: "/snap/bin/chromium" },
    {
      os: "darwin",
      env: { PATH: "", HOME: "/Users/a" },
      has: "/Users/a/Applications/Google Chrome.app/Contents/MacOS/Google Chrome",
    },
    {
      os: "win32",
      env: { Path: "C:\\x", ProgramFiles: "C:\\Program Files" },
      has: "C:\\Program Files\\Google\\Chrome\\Application\\chrome.exe",
    },
  ] as const;
  for (const { os, env, has } of cases) {
    assert.equal(findBrowser({ os, env, isProgram: (path) => path === has }), has);
    assert.equal(findBrowser({ os, env, isProgram: () => false }), null);
    assert.equal(
      findBrowser({ os, env: { ...env, TAMSEL_BROWSER: "/mine" }, isProgram: () => false }),
      "/mine",
    );
  }
});
