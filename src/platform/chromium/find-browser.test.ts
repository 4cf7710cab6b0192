import assert from "node:assert/strict";
import { mkdirSync, writeFileSync } from "node:fs";
import { join, relative } from "node:path";
import test from "node:test";
import { scratchFolder } from "../../../test/folders.ts";
import type { Os } from "../desktop.ts";
import { findBrowser, findSeats } from "./find-browser.ts";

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

test("a browser that may not write in hidden folders gets its profile where snaps keep theirs", (t) => {
  const home = scratchFolder(t);
  const bin = join(home, "bin");
  const write = (name: string, text: string) => writeFileSync(join(bin, name), text, { mode: 0o755 });
  mkdirSync(bin);
  write("chromium-browser", '#!/bin/sh\nexec /snap/bin/chromium "$@"\n');
  write("google-chrome", "#!/bin/sh\n");
  const hidden = join(home, ".local/share/Tamsel/browser");
  const seats = (profile: string, os: Os = "linux") =>
    findSeats({ os, env: { PATH: bin } }, home, profile).map((seat) => relative(home, seat.profile));

  const [snap, chrome, chromeInTheOpen] = seats(hidden);
  assert.match(snap!, /^snap\/chromium\/common\/tamsel-\w+$/);
  assert.equal(chrome, relative(home, hidden));
  assert.match(chromeInTheOpen!, /^snap\/google-chrome\/common\/tamsel-/);
  assert.deepEqual(seats(join(home, "data/browser")), ["data/browser", "data/browser"]);
  assert.deepEqual(new Set(seats(hidden, "darwin")), new Set([chrome]));

  mkdirSync(join(home, chromeInTheOpen!), { recursive: true });
  assert.deepEqual(seats(hidden), [snap, chromeInTheOpen], "what the pages have stored is there");
});
