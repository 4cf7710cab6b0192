import assert from "node:assert/strict";
import { spawn } from "node:child_process";
import { once } from "node:events";
import { existsSync, readlinkSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import test from "node:test";
import { until } from "../../../../test/until.ts";
import { systemClock } from "../../base/clock.ts";
import { SYSTEM_PATH, scratchComputer } from "../launch/computer.fixture.ts";
import { createShellRunner } from "./shell-runner.ts";

test("a command gets its words and a closed input, and its failure is a result", async (t) => {
  const { script, openShell } = scratchComputer(t);
  script(".local/bin/claude", 'cat; echo "$1" >&2; exit 4');
  const result = await createShellRunner(openShell(), systemClock).runShell(["claude", "it's $HOME"], 0);
  assert.deepEqual(result, { ok: false, code: 4, stdout: "", stderr: "it's $HOME\n" });
});

test("a version counts only from a run that went well", async (t) => {
  const { script, openShell } = scratchComputer(t);
  const { versionOf } = createShellRunner(openShell(), systemClock);
  const cases: [body: string, version: string][] = [
    ["echo '2.1.271 (Claude Code)'", "2.1.271"],
    ["echo 'cli v1.4.7-beta.2, built today' >&2", "1.4.7-beta.2"],
    ["echo 2.1", ""],
    ["echo 'Node.js v22.3.0'; exit 1", ""],
  ];
  for (const [body, version] of cases) {
    script(".local/bin/claude", body);
    assert.equal(await versionOf("claude"), version);
  }
});

test("only the real Cursor is run, and its update leaves another CLI's `agent` in place", async (t) => {
  const { script, link, openShell } = scratchComputer(t);
  const { runInstall } = createShellRunner(openShell(), systemClock);
  script(".local/bin/cursor-agent", "echo Some other agent");
  assert.deepEqual(await runInstall(["cursor-agent", "update"]), {
    ok: false,
    code: 1,
    stdout: "",
    stderr: "This command is not a working Cursor CLI. Reinstall Cursor in Settings, Agents.",
  });

  const alias = link(".local/bin/agent", "/another/cli");
  script(
    ".local/bin/cursor-agent",
    `[ "$1" = --help ] && exec echo Start the Cursor Agent
     ln -sf /opt/cursor-agent/versions/2/cursor-agent "$HOME/.local/bin/agent"; exit 5`,
  );
  assert.deepEqual(
    [(await runInstall(["cursor-agent", "update"])).code, readlinkSync(alias)],
    [5, "/another/cli"],
  );
});

test("an update that asks a question gets Enter for an answer", async (t) => {
  const { script, openShell } = scratchComputer(t);
  const { runInstall } = createShellRunner(openShell(), systemClock);
  script(".local/bin/opencode", `[ "$(tr '\\r' x)" = x ] && exit 5`);
  assert.equal((await runInstall(["opencode", "upgrade"])).code, 5);
});

test("an update for which the disk has no room has failed, and no more", async (t) => {
  const { script, openShell } = scratchComputer(t);
  script(".local/bin/claude", "");
  const newScratch = () => assert.fail("The disk is full.");
  const { runInstall } = createShellRunner({ ...openShell(), newScratch }, systemClock);
  const { ok, stderr } = await runInstall(["claude", "update"]);
  assert.deepEqual([ok, stderr], [false, "The disk is full."]);
});

test("an update goes on to its end when the app ends first, and the next start waits for the program", async (t) => {
  const { home, script, openShell } = scratchComputer(t);
  script(
    ".local/bin/claude",
    `echo Downloading; mv "$0" "$0-old"; echo > "$HOME/begun"
     while [ ! -e "$HOME/app-gone" ]; do sleep 0.05; done
     for step in 1 2 3; do echo "Step $step" || exit 1; echo "Step $step" >&2 || exit 1; done; mv "$0-old" "$0"`,
  );
  const module = (file: string) => JSON.stringify(import.meta.resolve(file));
  const app = spawn(
    process.execPath,
    [
      "--input-type=module",
      "-e",
      `const { createAgentShell } = await import(${module("../launch/index.ts")});
       const { createShellRunner } = await import(${module("./shell-runner.ts")});
       const { systemClock } = await import(${module("../../base/clock.ts")});
       await createShellRunner(createAgentShell({ scratch: process.env.HOME + "/scratch" }), systemClock).runInstall(["claude", "update"]);`,
    ],
    { env: { HOME: home, SHELL: "/bin/sh", PATH: SYSTEM_PATH }, stdio: "ignore" },
  );
  const { updateOf, resolveExecutable, warmLoginPath } = openShell();
  await warmLoginPath();
  await until(() => existsSync(join(home, "begun")) && updateOf("claude") !== undefined, "the update");
  app.kill("SIGKILL");
  await once(app, "exit");
  const update = updateOf("claude");
  assert.deepEqual([update !== undefined, updateOf("codex")], [true, undefined]);
  writeFileSync(join(home, "app-gone"), "");
  await update;
  assert.notEqual(resolveExecutable("claude"), "");
});
