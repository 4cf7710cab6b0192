/** These journeys end processes the hard way, so the app runs on its own, as `npm start` runs it. */
import assert from "node:assert/strict";
import { execFileSync } from "node:child_process";
import { once } from "node:events";
import { existsSync, readdirSync, readFileSync, readlinkSync, writeFileSync } from "node:fs";
import { createServer } from "node:net";
import { platform } from "node:os";
import { join } from "node:path";
import { test } from "node:test";
import { type Computer, newComputer } from "../app.ts";
import { isRunning } from "../processes.ts";
import { until } from "../until.ts";

test("the app opens its window, a second start only brings it forward, and a quit leaves nothing behind", async (t) => {
  const computer = await newComputer(t);
  const port = await freePort();
  const first = computer.spawn({ TAMSEL_DEVTOOLS_PORT: String(port) });
  // A window has its title before it has its address.
  await until(
    async () =>
      (await pagesAt(port)).some(({ title, url }) => title === "Tamsel" && url.startsWith("https:")),
    "the window",
  );
  if (platform() === "linux") assert.equal(openPorts(computer.dataDir), 1);

  assert.deepEqual(await once(computer.spawn(), "exit"), [0, null]);
  await until(() => /reason=second-instance userAsked=true .* plan=activate/.test(computer.log()));
  const backend = await backendOf(computer);
  assert.equal(computer.backend.starts().length, 1);

  first.kill("SIGTERM");
  assert.deepEqual(await once(first, "exit"), [0, null]);
  assert.match(computer.log(), /stopping what runs.*chats are saved.*backend exit .*reason="app shutdown"/s);
  assert.deepEqual([browsersOf(computer.dataDir), isRunning(backend)], [[], false]);
});

test("an app that is killed leaves neither browser nor backend behind, and its next start isn't held up", async (t) => {
  const computer = await newComputer(t);
  const { dataDir } = computer;
  const first = computer.spawn();
  const backend = await backendOf(computer);
  first.kill("SIGKILL");
  await until(() => browsersOf(dataDir).length === 0 && !isRunning(backend), "the end of both");
  assert.ok(existsSync(join(dataDir, "instance.sock")));

  computer.spawn();
  await until(() => computer.log().match(/reason=launch/g)?.length === 2, "the window, again");
  await until(() => browsersOf(dataDir).some((line) => line.includes("--type=renderer")));
  if (platform() === "linux") assert.equal(openPorts(dataDir), 0, "no port without the setting");
});

test("a variable of the earlier product's name works, and a quiet launch never takes the front", async (t) => {
  const computer = await newComputer(t);
  computer.spawn({ QUENBAR_QUIET_LAUNCH: "1" });
  const presented = await until(() => computer.log().match(/\[present\] reason=launch.*/));
  assert.match(presented[0], /userAsked=false .* plan=show-inactive/);
});

test("a fault that nobody caught during the start is filed, and the app opens all the same", async (t) => {
  const computer = await newComputer(t);
  const slip = join(computer.home, "slip.mjs");
  writeFileSync(
    slip,
    `import { pathToFileURL } from "node:url";
    await import(pathToFileURL(process.argv[2]).href);
    Promise.reject(new Error("a slip"));`,
  );
  computer.spawn({}, slip);
  await until(() => /main-process.*a slip/.test(computer.log()) && computer.log().includes("reason=launch"));
});

/** The backend's process id, once the window is asked for and the backend has said its first word. */
async function backendOf(computer: Computer): Promise<number> {
  await until(() => computer.log().includes("reason=launch"), "the window");
  return Number((await until(() => computer.log().match(/\[backend\] \[pid=(\d+)\]/), "the backend"))[1]);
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
  // In another locale it leaves out the letters that only this one has.
  const env = { ...process.env, LC_ALL: "C.UTF-8" };
  return execFileSync("ps", ["-Ao", "pid=,args="], { encoding: "utf8", env })
    .split("\n")
    .filter((line) => line.includes(`--user-data-dir=${folder}`));
}

/** How many TCP ports those processes listen on. */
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
