import assert from "node:assert/strict";
import { spawn, spawnSync } from "node:child_process";
import { once } from "node:events";
import { mkdirSync, readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { type TestContext, test } from "node:test";
import type { Action } from "../../../../stand-ins/agent-cli/script.ts";
import { openStage, type Stage } from "../../../../stand-ins/stage.ts";
import { scratchFolder } from "../../../../test/folders.ts";
import { isRunning } from "../../../../test/processes.ts";
import { until } from "../../../../test/until.ts";
import { guardFor } from "./orphan-guard.ts";

test("no agent outlives an app that is killed, whatever it was doing and whoever killed its guard", async (t) => {
  const stage = openStage();
  const say = { say: "Here." };
  const replies: Record<string, Action[]> = {
    done: [say],
    working: [say, { hang: true }],
    helped: [{ helper: "watcher", background: true, steps: [{ hang: true }] }, say],
    deaf: [say, { hang: "deaf" }],
  };
  stage.play({ claude: { replies } });
  const running = () => stage.pids("claude").filter(isRunning);
  const app = startApp(t, stage, running, Object.keys(replies));
  const guard = () =>
    Number(
      spawnSync("pgrep", ["-P", String(app.pid), "-f", "tamsel-orphan-guard"], { encoding: "utf8" }).stdout,
    );

  await once(app.stdout, "data");
  assert.ok(running().length >= 7, "All but the one-shot run that is done are still there.");
  const first = guard();
  assert.ok(first > 0);
  process.kill(first, "SIGKILL");
  await until(() => guard() && guard() !== first, "another guard");
  app.kill("SIGKILL");
  await until(() => running().length === 0, "the end of every agent");
});

test("a command ends with its agent or with the app, and what an earlier one left behind stays", async (t) => {
  const folder = scratchFolder(t);
  const looked = join(folder, "looked");
  const real = spawnSync("which", ["ps"], { encoding: "utf8" }).stdout.trim();
  writeFileSync(join(folder, "ps"), `#!/bin/sh\n${real} "$@" | tee -a ${looked}\n`, { mode: 0o755 });
  for (const [victim, manner] of [
    ["agent", "talks"],
    ["app", "talks"],
    ["app", "is silent"],
  ] as const) {
    const app = spawn(process.execPath, [join(import.meta.dirname, "agent-commands.fixture.ts"), manner], {
      env: { ...process.env, PATH: `${folder}:${process.env.PATH}` },
      stdio: ["ignore", "pipe", "inherit"],
    });
    let printed = "";
    app.stdout.on("data", (piece) => {
      printed += piece;
    });
    const ids = await until(() => {
      const found = printed.match(/\d+(?=\n)/g) ?? [];
      return found.length === 3 ? found.map(Number) : null;
    });
    const [agent, server, command] = ids as [number, number, number];
    t.after(() => {
      for (const pid of [app.pid!, ...ids]) if (isRunning(pid)) process.kill(pid, "SIGKILL");
    });
    const hasSeenIt = () => new RegExp(`^ *${command} `, "m").test(readFileSync(looked, "utf8"));
    if (manner === "talks") await until(hasSeenIt, "the guard's look at what the agent runs");
    process.kill(victim === "app" ? app.pid! : agent, "SIGKILL");
    await until(() => !isRunning(command), `the end of the command of a killed ${victim}`);
    assert.ok(isRunning(server));
  }
});

test("a CLI that hangs when it is asked for its models, login or version doesn't outlive the app either", async (t) => {
  const stage = openStage(["claude"]);
  const home = stage.env.HOME!;
  const programs = join(home, ".local", "bin");
  mkdirSync(programs, { recursive: true });
  const hanging = "#!/bin/sh\necho $$ >> ~/asked\nexec sleep 600\n";
  writeFileSync(join(programs, "codex"), hanging, { mode: 0o755 });
  const running = () =>
    (readFileSync(join(home, "asked"), "utf8").match(/\d+/g) ?? []).map(Number).filter(isRunning);
  const app = startApp(t, stage, running);

  await once(app.stdout, "data");
  app.kill("SIGKILL");
  await until(() => running().length === 0, "the end of every question");
});

test("on Windows, what a guarded program has started is ended with all below it", (t) => {
  const folder = scratchFolder(t);
  const program = (name: string, line: string) =>
    writeFileSync(join(folder, name), `#!/bin/sh\n${line}\n`, { mode: 0o755 });
  program("taskkill", `echo "$*" >> '${folder}/ended'`);
  // The parent of 72 has ended long ago, and had the id that a guarded program has now.
  program("list", "printf '70 7 1001\\r\\n71 70 1002\\r\\n72 7 900\\r\\n80 8 1001\\r\\n90 1 1\\r\\n'");
  const { command, args } = guardFor("win32");
  const words = args.map((word) => (word.endsWith("powershell.exe") ? join(folder, "list") : word));
  spawnSync(command, words, {
    input: "+ 1 7 1000\n+ 2 8 1000\n- 2\n",
    env: { PATH: `${folder}:/usr/bin:/bin` },
  });
  assert.equal(readFileSync(join(folder, "ended"), "utf8"), "/pid 70 /T /F\n");
});

function startApp(t: TestContext, stage: Stage, running: () => number[], messages: string[] = []) {
  const app = spawn(process.execPath, [join(import.meta.dirname, "orphan-guard.fixture.ts"), ...messages], {
    env: { ...process.env, ...stage.env },
    stdio: ["ignore", "pipe", "inherit"],
  });
  t.after(() => {
    app.kill("SIGKILL");
    for (const pid of running()) process.kill(pid, "SIGKILL");
    stage.close();
  });
  return app;
}
