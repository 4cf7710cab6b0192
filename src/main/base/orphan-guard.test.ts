import assert from "node:assert/strict";
import { spawn, spawnSync } from "node:child_process";
import { once } from "node:events";
import { mkdirSync, readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { type TestContext, test } from "node:test";
import type { Action } from "../../../stand-ins/agent-cli/script.ts";
import { openStage, type Stage } from "../../../stand-ins/stage.ts";
import { isRunning } from "../../../test/processes.ts";
import { until } from "../../../test/until.ts";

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
