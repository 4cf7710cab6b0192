import assert from "node:assert/strict";
import { existsSync, mkdirSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { createServer } from "node:net";
import { join } from "node:path";
import { before, type TestContext, test } from "node:test";
import { pathToFileURL } from "node:url";
import { BUILD } from "../../../../scripts/build.ts";
import { provideBuild } from "../../../../test/build.ts";
import { scratchFolder } from "../../../../test/folders.ts";
import { until } from "../../../../test/until.ts";
import type { Page } from "../../../platform/desktop.ts";
import { hostIn } from "../../base/host.fixture.ts";
import { runProgram } from "../../base/programs/run-program.ts";
import { createTools } from "../../tools/index.ts";
import type { ChatAgent, Turn, TurnParticipant } from "../../turns/index.ts";
import { createOpenCommand } from "./command.ts";

type Launch = Parameters<NonNullable<TurnParticipant["launch"]>>[0];

const ONLY_HERE = { skip: process.platform !== "linux" && "the system's opener is played for Linux" };

before(provideBuild);

/** A chat's shell in a folder with some files, on a computer whose opener writes down what it is asked. */
async function openShell(t: TestContext, mode = "build") {
  const folder = scratchFolder(t);
  const [dataDir, work, bin] = ["data", "it's work", "bin"].map((name) => join(folder, name));
  for (const made of [dataDir!, work!, bin!]) mkdirSync(made);
  for (const name of ["page.html", "notes.md", "b.zip", "c.png"]) writeFileSync(join(work!, name), "x");
  const log = join(folder, "opened");
  const opener = `#!/bin/sh\nprintf '%s|' "$#" "$BROWSER" "$@" >> '${log}'; echo >> '${log}'; exit 4\n`;
  writeFileSync(join(bin!, "xdg-open"), opener, { mode: 0o755 });

  const shown: unknown[] = [];
  const world = { hasWindow: true };
  const host = hostIn(folder, {
    os: "linux",
    dataDir: dataDir!,
    desktop: { app: { execPath: process.execPath, resourcesPath: BUILD } },
    mainWindow: {
      window: () => null,
      dashboard: () => (world.hasWindow ? ({} as Page) : null),
      openDashboard: async () => true,
    },
  });
  host.pages.push = (_, payload) => void shown.push(payload);
  const tools = createTools(host, {
    commands: [createOpenCommand(host, { placeOf: () => null })],
  });
  const close = () => tools.quitSteps?.stopIntake?.sockets?.();
  await tools.startSteps?.serve?.sockets?.();
  t.after(close);
  const launch = { address: { repoPath: work!, chatId: "c1" }, chat: {}, settings: { mode } } as Launch;
  const turn = { ...launch, onDispose() {} } as unknown as Turn;
  await tools.participant.begin?.(turn)?.beforeSend?.({} as ChatAgent);
  const { env: { PATH: commands, ...variables } = {} } = (await tools.participant.launch!(launch)) ?? {};
  const env = { ...variables, PATH: `${commands}:${bin}:${process.env.PATH}` };

  return {
    work: work!,
    log,
    world,
    close,
    env,
    commands,
    /** What the line exits with, and what the app showed for it. */
    async run(line: string, more: Record<string, string> = {}) {
      const program = { command: "/bin/sh", args: ["-c", line], env: { ...env, ...more }, cwd: work! };
      const { code } = await runProgram(program, { timeoutMs: 60_000 });
      return [code, shown.splice(0)];
    },
    /** Each call of the system's opener: how many words, BROWSER, the words. */
    async opened() {
      // Nobody waits for the opener that `tamsel-open` starts.
      await until(() => readFileSync(log, "utf8").endsWith("\n"));
      const lines = readFileSync(log, "utf8").trim().split("\n");
      rmSync(log);
      return lines;
    },
  };
}

test("what the preview can show opens beside the chat that asked, the rest as ever", ONLY_HERE, async (t) => {
  const { work, run, opened } = await openShell(t);
  const from = { chat: "c1", place: "" };
  const page = pathToFileURL(join(work, "page.html")).href;
  const file = (name: string) => ({ path: join(work, name), ...from });

  assert.deepEqual(await run('"$BROWSER" --new-window http://localhost:5173/'), [
    0,
    [{ url: "http://localhost:5173/", ...from }],
  ]);
  assert.deepEqual(await run(`tamsel-open '${page.replace("'", "%27")}?a=1#b'`), [
    0,
    [{ url: `${page}?a=1#b`, ...from }],
  ]);
  assert.deepEqual(await run("open notes.md b.zip c.png gone.md"), [4, [file("notes.md"), file("c.png")]]);
  assert.deepEqual(await opened(), ["1||b.zip|", "1||gone.md|"]);
  assert.deepEqual(await run("xdg-open notes.md"), [0, [file("notes.md")]]);
  assert.deepEqual(await run("xdg-open b.zip"), [4, []]);
  assert.deepEqual(await opened(), ["1||b.zip|"]);
  assert.deepEqual(await run("open -a Preview notes.md"), [4, []]);
  assert.deepEqual(await opened(), ["3||-a|Preview|notes.md|"]);
  assert.deepEqual(await run("tamsel-open mailto:sam@test"), [0, []]);
  assert.deepEqual(await opened(), ["1||mailto:sam@test|"]);
});

test("no link is lost while no window is open, the app is silent, or it is closed", ONLY_HERE, async (t) => {
  const { work, world, run, opened, close, env, commands } = await openShell(t);
  world.hasWindow = false;
  assert.deepEqual(await run("tamsel-open http://a.test"), [0, []]);
  assert.deepEqual(await opened(), ["1||http://a.test|"]);

  const silent = createServer(() => {}).listen(join(work, "silent"));
  t.after(() => silent.close());
  const connections: { destroy(): void }[] = [];
  silent.on("connection", (socket) => connections.push(socket));
  await run("open notes.md", { TAMSEL_OPEN_SOCK: join(work, "silent") });
  for (const socket of connections) socket.destroy();
  assert.deepEqual(await opened(), ["1||notes.md|"]);

  close();
  for (const line of ["open notes.md", "xdg-open notes.md", "tamsel-open notes.md"]) {
    await run(line, { PATH: `${env.PATH}:${commands}` });
    assert.deepEqual(await opened(), ["1||notes.md|"], line);
  }
});

test("in a sandbox that keeps it from the app, nothing is said to be open", ONLY_HERE, async (t) => {
  const { run, log } = await openShell(t);
  const refusing = `import { Socket } from "node:net";
    const refused = Object.assign(new Error(), { code: "EPERM" });
    Socket.prototype.connect = function () { return this.destroy(refused); };`;
  const NODE_OPTIONS = `--import=data:text/javascript,${encodeURIComponent(refusing)}`;
  for (const line of ["tamsel-open notes.md", "xdg-open notes.md"])
    assert.deepEqual(await run(line, { NODE_OPTIONS }), [1, []], line);
  assert.equal(existsSync(log), false);
});

test("for an agent that only reads, what the preview can't show stays closed", ONLY_HERE, async (t) => {
  const { work, run, log } = await openShell(t, "planner");
  writeFileSync(join(work, "deploy.desktop"), "[Desktop Entry]");
  assert.deepEqual(await run("tamsel-open notes.md"), [
    0,
    [{ path: join(work, "notes.md"), chat: "c1", place: "" }],
  ]);
  for (const line of ["b.zip", "deploy.desktop", "mailto:sam@test", "--as-open -n -a Terminal b.zip"])
    assert.deepEqual(await run(`tamsel-open ${line}`), [1, []], line);
  assert.equal(existsSync(log), false);
});
