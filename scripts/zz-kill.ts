import { mkdtempSync, readdirSync, readFileSync } from "node:fs";
import { join } from "node:path";
import { setTimeout as sleep } from "node:timers/promises";
import { ownerOf, webViewsIn } from "../src/platform/chromium/web/web-views.fixture.ts";
import { provideBuild } from "../test/build.ts";
import { BUILD } from "./build.ts";

await provideBuild();
const folder = mkdtempSync("/tmp/w3-signin/kill-");
const pidOf = () =>
  readdirSync("/proc")
    .filter((p) => /^\d+$/.test(p))
    .map(Number)
    .find((p) => {
      try {
        const c = readFileSync(`/proc/${p}/cmdline","utf8"`.replace('","utf8"', ""), "utf8");
        return (
          c.includes(folder) &&
          !c.includes("--type=") &&
          c.includes("--user-data-dir") &&
          !c.includes("crashpad")
        );
      } catch {
        return false;
      }
    });
const views = webViewsIn(folder, { frameScript: readFileSync(join(BUILD, "host", "web-frame.js"), "utf8") });
for (const signal of ["SIGTERM", "SIGKILL", "SIGINT", "SIGHUP"] as const) {
  const log: string[] = [];
  const open = (n: string) =>
    views.open(
      "one",
      ownerOf({ gone: (r) => log.push(n + " gone " + r), closed: () => log.push(n + " closed") }),
    );
  const a = open("a"),
    b = open("b");
  await a.load("data:text/html,<title>A</title>a");
  await b.load("data:text/html,b");
  await sleep(500);
  const pid = pidOf();
  process.kill(pid!, signal);
  await sleep(3000);
  console.log(signal, pid, log, a.state().url, b.state().url);
  a.close();
  b.close();
  await sleep(500);
}
await views.close();
