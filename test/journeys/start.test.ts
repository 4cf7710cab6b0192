/** These journeys end processes the hard way, so the app runs on its own, as `npm start` runs it. */
import assert from "node:assert/strict";
import { execFileSync } from "node:child_process";
import { once } from "node:events";
import { existsSync, readdirSync, readFileSync, readlinkSync, writeFileSync } from "node:fs";
import { createServer } from "node:net";
import { platform } from "node:os";
import { join } from "node:path";
import { test } from "node:test";
import { instanceSocket } from "../../src/main/app/running-copy.ts";
import { hostOs } from "../../src/main/base/system.ts";
import { type Computer, newComputer } from "../app.ts";
import { isRunning } from "../processes.ts";
import { until } from "../until.ts";

test("an app that is killed leaves nothing running, and the next one opens, is the only one, and quits clean", async (t) => {
  const computer = await newComputer(t);
  const { dataDir } = computer;

  // The first app is started quietly, by a variable that has the product's earlier name, and with a fault
  // that nobody catches.
  const slip = join(computer.home, "slip.mjs");
  writeFileSync(
    slip,
    `import { pathToFileURL } from "node:url";
    await import(pathToFileURL(process.argv[2]).href);
    Promise.reject(new Error("a slip"));`,
  );
  const killed = computer.spawn({ QUENBAR_QUIET_LAUNCH: "1" }, slip);
  const presented = await until(() => computer.log().match(/\[present\] reason=launch.*/), "the window");
  assert.match(presented[0], /userAsked=false .* plan=show-inactive/);
  await until(() => /main-process.*a slip/.test(computer.log()), "the fault to be filed");
  await until(() => browsersOf(dataDir).some((line) => line.includes("--type=renderer")), "the page");
  if (platform() === "linux") assert.equal(openPorts(dataDir), 0, "no port without the setting");

  const [orphan] = await backends(computer, 1);
  killed.kill("SIGKILL");
  await until(() => browsersOf(dataDir).length === 0 && !isRunning(orphan!), "the end of both");
  assert.ok(existsSync(instanceSocket(dataDir, hostOs())));
  assert.equal(toldBeforeUpdate(dataDir), "");

  const port = await freePort();
  const next = computer.spawn({ TAMSEL_DEVTOOLS_PORT: String(port) });
  // A window has its title before it has its address.
  await until(
    async () =>
      (await pagesAt(port)).some(({ title, url }) => title === "Tamsel" && url.startsWith("https:")),
    "the window, again",
  );
  if (platform() === "linux") {
    assert.equal(openPorts(dataDir), 1);
    assert.doesNotMatch(
      readFileSync(`/proc/${next.pid}/cmdline`, "utf8"),
      /node/,
      "`pkill -f node` finds it",
    );
  }

  assert.match(toldBeforeUpdate(dataDir), /^Tamsel runs already/);
  assert.deepEqual(await once(computer.spawn(), "exit"), [0, null]);
  await until(() => /reason=second-instance userAsked=true .* plan=activate/.test(computer.log()));
  const [, backend] = await backends(computer, 2);
  assert.equal(computer.backend.starts().length, 2, "one for each app");

  next.kill("SIGTERM");
  assert.deepEqual(await once(next, "exit"), [0, null]);
  assert.match(computer.log(), /stopping what runs.*chats are saved.*backend exit .*reason="app shutdown"/s);
  assert.deepEqual([browsersOf(dataDir), isRunning(backend!)], [[], false]);
});

/** What `npm start` finds out before it installs packages or builds. */
function toldBeforeUpdate(dataDir: string): string {
  const env = { ...process.env, ZP_USER_DATA_DIR: dataDir };
  const script = join(import.meta.dirname, "../../scripts/give-way.ts");
  return execFileSync(process.execPath, [script], { encoding: "utf8", env });
}

/** The process ids of the backends so far, once that many have said their first word. */
function backends(computer: Computer, count: number): Promise<number[]> {
  return until(() => {
    const pids = [...computer.log().matchAll(/\[backend\] \[pid=(\d+)\]/g)].map(([, pid]) => Number(pid));
    const different = [...new Set(pids)];
    return different.length >= count ? different : null;
  }, `${count} backends`);
}

async function freePort(): Promise<number> {
  const server = createServer().listen(0, "127.0.0.1");
  await once(server, "listening");
  const { port } = server.address() as { port: number };
  server.close();
  return port;
}

/** What a browser-automation client sees on the port. */
async function pagesAt(port: number): Promise<{ title: string; url: string }[]> {
  return (await (await fetch(`http://127.0.0.1:${port}/json`)).json()) as { title: string; url: string }[];
}

/** The processes of the browser that draws this app, each line its id and its arguments. */
function browsersOf(folder: string): string[] {
  // In another locale, `ps` leaves out the letters that only this one has.
  const env = { ...process.env, LC_ALL: "C.UTF-8" };
  return execFileSync("ps", ["-Ao", "pid=,args="], { encoding: "utf8", env })
    .split("\n")
    .filter((line) => line.includes(`--user-data-dir=${folder}`));
}

/** How many TCP ports the browser's processes listen on. */
function openPorts(folder: string): number {
  const tables = ["/proc/net/tcp", "/proc/net/tcp6"]
    .filter(existsSync)
    .map((file) => readFileSync(file, "utf8"));
  const rows = tables.flatMap((table) => table.split("\n").map((row) => row.trim().split(/\s+/)));
  const listening = new Set(rows.filter((row) => row[3] === "0A").map((row) => `socket:[${row[9]}]`));
  const held = browsersOf(folder).flatMap((line) => {
    const folder = `/proc/${line.trim().split(" ")[0]}/fd`;
    // A browser's helper may have ended since it was listed.
    return (existsSync(folder) ? readdirSync(folder) : []).map((file) => {
      try {
        return readlinkSync(join(folder, file));
      } catch {
        return "";
      }
    });
  });
  return new Set(held.filter((socket) => listening.has(socket))).size;
}
