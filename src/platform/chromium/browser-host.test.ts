import assert from "node:assert/strict";
import { mkdirSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { type TestContext, test } from "node:test";
import { TEST_ICON } from "../../../test/desktop.ts";
import { scratchFolder } from "../../../test/folders.ts";
import { createBrowserHost } from "./browser-host.ts";
import { type BrowserSeat, findBrowser } from "./find-browser.ts";
import type { Origin } from "./origin.ts";

function hostOn(t: TestContext, seats: BrowserSeat[]) {
  const options = { seats, icon: TEST_ICON, display: false, isRoot: process.getuid?.() === 0 };
  const host = createBrowserHost(
    options,
    {} as Origin,
    () => ({ tone: "dark", background: "#000000" }),
    () => {},
  );
  t.after(host.close);
  return host;
}

test("the browser starts on the first seat that it can use, and says why it can use none", async (t) => {
  const folder = scratchFolder(t);
  function browser(name: string, body: string): string {
    writeFileSync(join(folder, name), `#!/bin/sh\n${body}\n`, { mode: 0o755 });
    return join(folder, name);
  }
  const crashing = browser("crashing", `echo "No such library" >&2; exit 127`);
  const confined = browser(
    "confined",
    `case "$*" in *--user-data-dir=*/.hidden*)
       echo "Failed to create ${folder}/.hidden/SingletonLock: Permission denied (13)" >&2; exit 21;;
     esac
     exec '${findBrowser({ os: "linux", env: process.env })}' "$@"`,
  );
  const hidden = join(folder, ".hidden");
  const open = join(folder, "open");
  mkdirSync(hidden);

  const host = hostOn(t, [
    { program: crashing, profile: hidden },
    { program: crashing, profile: open },
    { program: confined, profile: hidden },
    { program: confined, profile: open },
  ]);
  await host.start();
  const { program, profile } = host.running();
  assert.deepEqual([program, profile], [confined, open]);

  const refused = hostOn(t, [
    { program: crashing, profile: hidden },
    { program: confined, profile: hidden },
  ]);
  await assert.rejects(refused.start(), ({ message }: Error) => {
    assert.match(
      message,
      /could not start: .*confined\nNo such library\nFailed to create .*Permission denied/,
    );
    return true;
  });
});
