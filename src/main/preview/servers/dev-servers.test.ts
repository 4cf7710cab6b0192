import assert from "node:assert/strict";
import { spawn } from "node:child_process";
import { once } from "node:events";
import { existsSync, mkdirSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { type AddressInfo, createServer } from "node:net";
import { join } from "node:path";
import { type TestContext, test } from "node:test";
import { turnedClock } from "../../../../test/clock.ts";
import { scratchFolder } from "../../../../test/folders.ts";
import { isRunning } from "../../../../test/processes.ts";
import { until } from "../../../../test/until.ts";
import type { DevServer, DevServerState } from "../../../common/contract/records/preview.ts";
import { neighboursServer, skip } from "../../../platform/neighbour.fixture.ts";
import { processStart } from "../../base/programs/process-start.ts";
import { createAgentShell } from "../../clis/index.ts";
import { createDevServers } from "./dev-servers.ts";
import { createGroups } from "./groups.ts";
import { freePortNear, isPortFree, portAnswers } from "./ports.ts";

const LISTENS = `require("node:net").createServer().listen(process.env.PORT, "127.0.0.1")`;
const IDLES = "setInterval(() => {}, 1000)";
/** As a package manager does, it leaves the work to a child. That one ignores the request to end. */
const STUBBORN = `require("node:child_process").spawn(process.execPath, ["-e", \`
  process.on("SIGTERM", () => {}); require("node:fs").writeFileSync("child", String(process.pid)); ${IDLES}\`]); ${IDLES}`;

/** A server that prints one line at once, and the other when it is told to. */
const speaks = (first: string, then: string) => `
  require("node:http").createServer().listen(0, "127.0.0.1", function () {
    const say = (line) => console.log(line.replace("PORT", this.address().port));
    process.on("SIGUSR2", () => say("${then}"));
    say("${first}");
    require("node:fs").writeFileSync("child", String(process.pid));
  })`;

function setUp(t: TestContext) {
  const home = scratchFolder(t);
  const clock = turnedClock();
  const stateFile = join(home, "dev-servers.json");
  const changes: DevServerState[] = [];
  const shell = createAgentShell({ env: { HOME: home, SHELL: "/bin/sh", PATH: process.env.PATH } });
  const onChange = (state: DevServerState) => changes.push(state);
  const servers = createDevServers({ shell, clock, stateFile, onChange });
  t.after(servers.stopAll);
  return {
    home,
    clock,
    stateFile,
    servers,
    changes,
    /** A folder whose server "launch:web" runs this script. */
    project(name: string, script: string, entry: object = {}): string {
      const configurations = [
        { name: "web", runtimeExecutable: process.execPath, runtimeArgs: ["-e", script], ...entry },
      ];
      mkdirSync(join(home, name, ".claude"), { recursive: true });
      writeFileSync(join(home, name, ".claude", "launch.json"), JSON.stringify({ configurations }));
      return join(home, name);
    },
    reaches: (status: string, step = 0) =>
      until(async () => {
        await clock.turn(step);
        return changes.find((state) => state.status === status);
      }, status),
  };
}

const childIn = (folder: string) => until(() => Number(readFileSync(join(folder, "child"), "utf8")));

test("a taken port is refused or passed over, and two starts at once make one server", async (t) => {
  const { servers, project, changes, stateFile, clock } = setUp(t);
  const other = createServer().listen(0, "127.0.0.1");
  t.after(() => other.close());
  await once(other, "listening");
  const { port } = other.address() as AddressInfo;

  const refused = await servers.start(project("fixed", LISTENS, { port }), "launch:web");
  assert.match(refused.ok ? "" : refused.error, new RegExp(`^Port ${port} is already in use`));
  assert.deepEqual(servers.running(), []);

  const script = `process.env.BROWSER === "none" && process.env.OWN && ${LISTENS}`;
  const folder = project("auto", script, { port, autoPort: true, env: { PORT: port, BROWSER: "x", OWN: 1 } });
  const [first, second] = await Promise.all([1, 2].map(() => servers.start(folder, "launch:web")));
  assert.deepEqual(first, second);
  assert.equal(JSON.parse(readFileSync(stateFile, "utf8")).groups.length, 1);
  // The clock must not run out before a busy computer has started the server.
  const given = changes[0]!.port!;
  await until(() => portAnswers(given));
  await until(async () => {
    await clock.turn(400);
    return (await servers.list(folder)).servers[0]?.status === "running";
  });
  assert.notEqual(given, port);
  assert.deepEqual(
    changes.map(({ status, url }) => [status, url]),
    [
      ["starting", ""],
      ["running", `http://localhost:${given}/`],
    ],
  );
});

test("a server that was started by hand is running, unless its port is another folder's or any will do", async (t) => {
  const { servers, project } = setUp(t);
  const port = await freePortNear(20_000 + (process.pid % 12_000), isPortFree);
  const folder = project("app", LISTENS, { port });
  const worktree = project("tree", LISTENS, { port });
  const anyPort = project("any", LISTENS, { port, autoPort: true });
  const row = async (of: string) => {
    const [{ status, url, isForeign }] = (await servers.list(of)).servers as [DevServer];
    return [status, url, isForeign];
  };
  const isIdle = ["idle", "", false];

  const byHand = spawn(process.execPath, ["-e", LISTENS], { env: { PORT: String(port) } });
  t.after(() => byHand.kill());
  await until(() => portAnswers(port));
  assert.deepEqual(await row(folder), ["running", `http://localhost:${port}/`, true]);
  assert.deepEqual(await row(anyPort), isIdle);
  byHand.kill();
  await once(byHand, "exit");
  assert.deepEqual(await row(folder), isIdle);

  await servers.start(folder, "launch:web");
  await until(() => portAnswers(port));
  assert.deepEqual(await row(worktree), isIdle);
  const refused = await servers.start(worktree, "launch:web");
  assert.match(refused.ok ? "" : refused.error, / is already in use by web in “app”\. Stop that server, or/);
});

test("of two folders with one script the second runs at a free port, or hears who has the first", async (t) => {
  const { servers, home, changes, reaches } = setUp(t);
  const port = await freePortNear(20_000 + (process.pid % 12_000), isPortFree);
  const start = async (name: string, wanted: string) => {
    const folder = join(home, name);
    mkdirSync(folder);
    const line = `require("node:http").createServer().listen(${wanted}, "127.0.0.1")
      .on("listening", function () { console.log("http://localhost:" + this.address().port) })`;
    writeFileSync(join(folder, "serve.cjs"), line);
    writeFileSync(join(folder, "package.json"), JSON.stringify({ scripts: { dev: "node serve.cjs" } }));
    changes.length = 0;
    assert.equal((await servers.start(folder, "script:dev")).ok, true);
  };

  await start("shop", `process.env.PORT ?? ${port}`);
  assert.equal((await reaches("running", 20))!.port, port);
  await start("checkout", `process.env.PORT ?? ${port}`);
  const { port: other, url } = (await reaches("running", 20))!;
  assert.notEqual(other, port);
  assert.equal(url, `http://localhost:${other}/`);
  assert.equal(servers.folderOf(`${url}cart`), join(home, "checkout"));

  await start("search", String(port));
  const { error } = (await reaches("error", 20))!;
  assert.match(error, new RegExp(`Port ${port} is already in use by npm run dev in “shop”\\. Stop that`));
});

test("a server whose port another user takes meanwhile is running where it says, and never there", {
  skip,
}, async (t) => {
  const { servers, project, reaches } = setUp(t);
  const port = await freePortNear(20_000 + (process.pid % 20_000), isPortFree);
  const script = `process.stdin.resume(); const fs = require("node:fs"); const wait = setInterval(() => {
    if (!fs.existsSync("built")) return;
    clearInterval(wait);
    const server = require("node:http").createServer().listen(0, "127.0.0.1", () => {
      console.log("Ready on http://localhost:" + server.address().port + "/");
      fs.writeFileSync("ready", "");
    });
  }, 20)`;
  const folder = project("moves", script, { port });
  assert.equal((await servers.start(folder, "launch:web")).ok, true);
  await neighboursServer(t, port);
  writeFileSync(join(folder, "built"), "");
  await until(() => existsSync(join(folder, "ready")));
  const { url, port: shown } = (await reaches("running", 400))!;
  assert.notEqual(shown, port);
  assert.equal(url, `http://localhost:${shown}/`);

  const [row] = (await servers.list(project("waits", script, { port }))).servers;
  assert.equal(row!.status, "idle");
});

test("a server that is started again while it still shuts down gets its port back", async (t) => {
  const { servers, project, clock } = setUp(t);
  const port = await freePortNear(20_000 + (process.pid % 12_000), isPortFree);
  const slow = `process.on("SIGTERM", () => setTimeout(process.exit, 300)); ${LISTENS}`;
  const folder = project("app", slow, { port });
  await servers.start(folder, "launch:web");
  await until(() => portAnswers(port));
  servers.stop(folder, "launch:web");

  let answer: Awaited<ReturnType<typeof servers.start>> | undefined;
  void servers.start(folder, "launch:web").then((given) => {
    answer = given;
  });
  await until(async () => {
    await clock.turn(1);
    return answer;
  });
  assert.equal(answer?.ok && answer.server.port, port, JSON.stringify(answer));
});

test("a server that ends with its input goes on until it is stopped", async (t) => {
  const { servers, project, reaches } = setUp(t);
  const script = `process.stdin.resume().on("end", process.exit); setTimeout(() => {${speaks("http://localhost:PORT", "")}}, 200)`;
  const folder = project("watches", script);
  await servers.start(folder, "launch:web");
  const child = await childIn(folder);
  await reaches("running", 20);
  servers.stop(folder, "launch:web");
  await until(() => !isRunning(child));
});

test("a server that can't start or dies says why", async (t) => {
  const { servers, project, changes, reaches } = setUp(t);
  const missing = await servers.start(
    project("a", "", { runtimeExecutable: "no-such-program" }),
    "launch:web",
  );
  assert.match(missing.ok ? "" : missing.error, /^Could not find "no-such-program"/);
  const nowhere = await servers.start(project("b", "", { cwd: "gone" }), "launch:web");
  assert.match(nowhere.ok ? "" : nowhere.error, /^Could not start web: /);

  const dies = `process.stdout.write("line\\n".repeat(30) + "unfinished"); process.exitCode = 3`;
  await servers.start(project("c", dies), "launch:web");
  const { error, log } = await reaches("error");
  assert.equal(error, "The server stopped before it was ready (exit code 3).");
  assert.equal(log, `${"line\n".repeat(19)}unfinished`);

  const other = createServer().listen(0);
  t.after(() => other.close());
  await once(other, "listening");
  const { port } = other.address() as AddressInfo;
  changes.length = 0;
  await servers.start(project("taken", `require("node:http").createServer().listen(${port})`), "launch:web");
  assert.match(
    (await reaches("error")).error,
    new RegExp(`ready \\(exit code 1\\)\\. Port ${port} is already in use\\.`),
  );

  const url = `http://localhost:${port}/`;
  const already = ` Another one is running already. Enter its address above: ${url}`;
  for (const [name, line, why] of [
    ["vite", `Found another Vite dev process for this project at ${url} (PID 7).`, already],
    ["next", `Another next dev server is already running.\\n- Local: ${url}`, already],
    ["proxy", `Proxy created: /api -> ${url}`, ""],
  ]) {
    changes.length = 0;
    await servers.start(project(name!, `console.error("${line}"); process.exit(1)`), "launch:web");
    assert.equal(
      (await reaches("error")).error,
      `The server stopped before it was ready (exit code 1).${why}`,
    );
  }

  // A server that has gone on with another port, and fails later, doesn't fail because the first was taken.
  changes.length = 0;
  const free = await freePortNear(20_000 + (process.pid % 12_000), isPortFree);
  const moves = `console.log("Port ${port} is already in use. Local: http://localhost:${free}/");
    require("node:net").createServer(() => {}).listen(${free}, "127.0.0.1"); process.on("SIGUSR2", () => process.exit(1));
    require("node:fs").writeFileSync("child", String(process.pid))`;
  const moving = project("moves", moves);
  await servers.start(moving, "launch:web");
  const child = await childIn(moving);
  await reaches("running", 400);
  process.kill(child, "SIGUSR2");
  assert.equal((await reaches("error")).error, "The server stopped (exit code 1).");
});

test("a server that prints no address goes on, and has its page as soon as it names a port", async (t) => {
  const { servers, project, changes, reaches } = setUp(t);
  const folder = project("app", speaks("Ready", "Server listening on port PORT"));
  await servers.start(folder, "launch:web");
  const child = await childIn(folder);
  const { error, log } = await reaches("running", 50_000);
  assert.match(error, /^The server did not print a local address after 90 seconds\. Enter its address/);
  assert.deepEqual([log, isRunning(child), servers.running().length], ["Ready", true, 1]);

  changes.length = 0;
  process.kill(child, "SIGUSR2");
  const { url, port, error: none } = await reaches("running", 400);
  assert.deepEqual([url, none], [`http://localhost:${port}/`, ""]);
});

test("a port that is only named doesn't win over an address that soon follows", async (t) => {
  const { servers, project, clock, reaches } = setUp(t);
  const folder = project("app", speaks("API listening on port PORT", "Local: http://localhost:PORT/page"));
  await servers.start(folder, "launch:web");
  const child = await childIn(folder);
  await clock.turn(400);
  process.kill(child, "SIGUSR2");
  await until(() => servers.running()[0]!.log().includes("/page"));
  assert.match((await reaches("running", 400)).url, /\/page$/);
});

test("a port that is only named opens when it has a page, and an API's gives way to the page's address", async (t) => {
  for (const [answer, path] of [
    ["<h1>Shop</h1>", "/"],
    ["API is running", "/page"],
  ]) {
    const { servers, project, clock, reaches } = setUp(t);
    const script = `${speaks("Server running on port PORT", "Local: http://localhost:PORT/page")}
      .on("request", (_, reply) => console.log("asked") ?? reply.end("${answer}"))`;
    await servers.start(project("app", script), "launch:web");
    const child = await childIn(servers.running()[0]!.cwd);
    const hasSaid = (words: string) => servers.running()[0]!.log().includes(words);
    // A busy server takes a while to answer, and must not have had all its time by then.
    const end = clock.now() + 20_000;
    await until(async () => {
      if (clock.now() < end) await clock.turn(400);
      return hasSaid("asked");
    });
    if (path === "/page") {
      process.kill(child, "SIGUSR2");
      await until(() => hasSaid(path));
    }
    assert.equal(new URL((await reaches("running", 400)).url).pathname, path);
  }
});

test("a port that is named before the server listens there isn't taken for an API's", async (t) => {
  const { servers, project, clock } = setUp(t);
  const port = await freePortNear(20_000 + (process.pid % 12_000), isPortFree);
  const script = `console.log("Server running on port ${port}"); ${IDLES}`;
  await servers.start(project("app", script), "launch:web");
  // The clock must not run out before a busy computer has started the server.
  await until(() => servers.running()[0]!.log());
  const end = clock.now() + 20_000;
  await until(async () => {
    if (clock.now() < end) await clock.turn(400);
    return servers.running()[0]!.url;
  });
});

test("a stop ends the whole group, by force after three seconds, and is no error", async (t) => {
  const { servers, project, changes, clock, stateFile } = setUp(t);
  const folder = project("app", STUBBORN);
  await servers.start(folder, "launch:web");
  const child = await childIn(folder);
  servers.stop(folder, "launch:web");
  assert.deepEqual([isRunning(child), existsSync(stateFile)], [true, false]);
  await clock.turn(3000);
  await until(() => !isRunning(child));
  assert.deepEqual(
    changes.map(({ status, error }) => status + error),
    ["starting", "stopped"],
  );

  // An orphan may stay in the process table.
  await clock.turn(3000);
  const starting = servers.start(folder, "launch:web");
  servers.stopAll();
  await starting;
  assert.equal(existsSync(stateFile), false, "a server that is stopped as it starts is never launched");
});

test("a server that had to be killed is waited for until it has ended", async (t) => {
  const { stateFile, clock, home } = setUp(t);
  const script = `process.on("SIGTERM", () => {}); require("node:fs").writeFileSync("child", "1"); ${IDLES}`;
  const server = spawn(process.execPath, ["-e", script], { cwd: home, detached: true, stdio: "ignore" });
  await childIn(home);
  const groups = createGroups({ stateFile, clock });
  groups.add(server, { folder: "", name: "" });
  groups.stop(server);
  const end = groups.ended().then(() => server.signalCode);
  let isOver = false;
  void end.then(() => {
    isOver = true;
  });
  await until(async () => {
    await clock.turn(50);
    return isOver;
  });
  assert.equal(await end, "SIGKILL");
});

test("a server stops with its folder, and not with a folder whose name begins alike", async (t) => {
  const { servers, project, changes, clock, home } = setUp(t);
  for (const name of ["app/tree", "app2"]) await servers.start(project(name, IDLES), "launch:web");
  assert.deepEqual(["", "/", join(home, "app")].map(servers.stopIn), [0, 0, 1]);
  rmSync(join(home, "app2"), { recursive: true });
  await clock.turn(5000);
  assert.equal(changes.at(-1)?.error, "Its folder was removed, so the server was stopped.");
  await clock.turn(3000);
  assert.deepEqual([servers.running(), clock.waiting()], [[], 0]);
});

test("the guard ends the servers of an app that is killed", async (t) => {
  const { home, stateFile } = setUp(t);
  const script = `
    import { execFileSync, spawn } from "node:child_process";
    import { writeFileSync } from "node:fs";
    import { createGroups } from ${JSON.stringify(import.meta.resolve("./groups.ts"))};
    const server = spawn(process.execPath, ["-e", ${JSON.stringify(STUBBORN)}], { detached: true, stdio: "ignore" });
    createGroups({ stateFile: ${JSON.stringify(stateFile)} }).add(server, { folder: "", name: "" });
    // The guard starts by a timer too, an earlier one.
    setTimeout(() => writeFileSync("guarded", ""), 50);`;
  const app = spawn(process.execPath, ["--input-type=module", "-e", script], { cwd: home, stdio: "ignore" });
  const child = await childIn(home);
  await until(() => existsSync(join(home, "guarded")));
  app.kill("SIGKILL");
  await until(() => !isRunning(child), "the end of the server's child");
});

test("the next start stops what was left, but no process that has only the same id", async (t) => {
  const { stateFile, clock } = setUp(t);
  const [left, other] = [1, 2].map(() =>
    spawn(process.execPath, ["-e", IDLES], { detached: true, stdio: "ignore" }),
  );
  t.after(() => other!.kill());
  createGroups({ stateFile, clock }).add(left!, { folder: "", name: "" });
  const [recorded] = JSON.parse(readFileSync(stateFile, "utf8")).groups;
  // Both may have begun within one tick of the system's clock, and this process began before.
  const reused = { ...recorded, pgid: other!.pid, startedAt: processStart(process.pid) };
  const groups = [recorded, reused, { pgid: 1, startedAt: "x" }];
  writeFileSync(stateFile, JSON.stringify({ groups }));

  assert.equal(createGroups({ stateFile, clock }).cleanupLeftovers(), 1);
  await until(() => left!.signalCode === "SIGTERM");
  assert.deepEqual([other!.signalCode, existsSync(stateFile)], [null, false]);
});
