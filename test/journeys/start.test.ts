import assert from "node:assert/strict";
import { type ChildProcess, execFileSync, spawn } from "node:child_process";
import { once } from "node:events";
import { existsSync, mkdtempSync, readdirSync, readFileSync, readlinkSync, rmSync } from "node:fs";
import { createServer } from "node:net";
import { platform, tmpdir } from "node:os";
import { join } from "node:path";
import { after, before, beforeEach, test } from "node:test";
import { BUILD, build } from "../../scripts/build.ts";

/** These journeys end processes the hard way, so the app runs on its own, as `npm start` runs it. */
let home: string;
const running: ChildProcess[] = [];

before(async () => {
  if (!process.env.TAMSEL_BUILT) await build();
});
beforeEach(() => {
  home = mkdtempSync(join(tmpdir(), "tamsel-journey-"));
});
after(() => {
  for (const child of running) child.kill("SIGKILL");
});

function start(extra: Record<string, string> = {}): ChildProcess {
  const env = {
    ...process.env,
    ZP_USER_DATA_DIR: home,
    TAMSEL_LOG_DIR: join(home, "logs"),
    TAMSEL_HEADLESS: "1",
    ...extra,
  };
  const child = spawn(process.execPath, [join(BUILD, "main.js")], { env, stdio: "ignore" });
  running.push(child);
  return child;
}

async function freePort(): Promise<number> {
  const server = createServer().listen(0, "127.0.0.1");
  await once(server, "listening");
  const { port } = server.address() as { port: number };
  server.close();
  return port;
}

async function until<Found>(look: () => Promise<Found> | Found, what: string): Promise<NonNullable<Found>> {
  for (
    const end = Date.now() + 15_000;
    Date.now() < end;
    await new Promise((resolve) => setTimeout(resolve, 25))
  ) {
    const found = await Promise.resolve()
      .then(look)
      .catch(() => null);
    if (found) return found;
  }
  throw new Error(`It never happened: ${what}`);
}

/** What a browser-automation client sees on the port. */
async function pagesAt(port: number): Promise<{ title: string; url: string }[]> {
  return (await (await fetch(`http://127.0.0.1:${port}/json`)).json()) as { title: string; url: string }[];
}

/** The processes of the browser that draws this app, each line its id and its arguments. */
const browsersOf = (folder: string) =>
  execFileSync("ps", ["-Ao", "pid=,args="], { encoding: "utf8" })
    .split("\n")
    .filter((line) => line.includes(`--user-data-dir=${folder}`));

/** How many TCP ports those processes listen on. */
function openPorts(folder: string): number {
  const tables = ["/proc/net/tcp", "/proc/net/tcp6"]
    .filter(existsSync)
    .map((file) => readFileSync(file, "utf8"));
  const rows = tables.flatMap((table) => table.split("\n").map((row) => row.trim().split(/\s+/)));
  const listening = new Set(rows.filter((row) => row[3] === "0A").map((row) => `socket:[${row[9]}]`));
  const held = browsersOf(folder).flatMap((line) => {
    const folder = `/proc/${line.trim().split(" ")[0]}/fd`;
    return readdirSync(folder).map((file) => {
      try {
        return readlinkSync(join(folder, file));
      } catch {
        return "";
      }
    });
  });
  return new Set(held.filter((socket) => listening.has(socket))).size;
}

test("the app opens its window, and a second start only brings the first forward", async () => {
  const port = await freePort();
  const first = start({ TAMSEL_DEVTOOLS_PORT: String(port) });
  const window = await until(
    async () => (await pagesAt(port)).find((page) => page.title === "Tamsel"),
    "the window",
  );
  assert.match(window.url, /^https:/);
  if (platform() === "linux") assert.equal(openPorts(home), 1);
  assert.deepEqual(await once(start(), "exit"), [0, null]);
  assert.equal(first.exitCode, null);
  const log = () => readFileSync(join(home, "logs/backend.log"), "utf8");
  await until(() => log().includes("Another start"), "the first hears of the second");

  first.kill("SIGTERM");
  assert.deepEqual(await once(first, "exit"), [0, null]);
  assert.deepEqual(browsersOf(home), []);
  rmSync(home, { recursive: true });
});

test("an app that is killed leaves no browser behind, and its next start isn't held up", async () => {
  const port = await freePort();
  const first = start({ TAMSEL_DEVTOOLS_PORT: String(port) });
  await until(async () => (await pagesAt(port)).length > 0, "the window");
  first.kill("SIGKILL");
  await until(() => browsersOf(home).length === 0, "the browser's end");
  assert.ok(existsSync(join(home, "instance.sock")));

  const second = start();
  await until(() => browsersOf(home).some((line) => line.includes("--type=renderer")), "the browser, again");
  if (platform() === "linux") assert.equal(openPorts(home), 0, "no port without the setting");
  second.kill("SIGTERM");
  await once(second, "exit");
  rmSync(home, { recursive: true });
});
