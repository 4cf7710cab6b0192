import assert from "node:assert/strict";
import { existsSync, mkdirSync, readFileSync, utimesSync, writeFileSync } from "node:fs";
import { dirname, join } from "node:path";
import { type TestContext, test } from "node:test";
import { turnedClock } from "../../../test/clock.ts";
import { scratchFolder } from "../../../test/folders.ts";
import { isRunning } from "../../../test/processes.ts";
import { until } from "../../../test/until.ts";
import type { AgentProfile } from "../../common/contract/records/clis.ts";
import { perCli } from "../../common/rules/clis/agent-clis.ts";
import { agentsFor } from "../turns/agents.fixture.ts";
import { createUsageWindowsReader } from "./allowances/windows-reader.ts";
import { usageBeside } from "./usage.fixture.ts";

const CLAUDE = `case "$1" in
  auth) echo '{"loggedIn": true, "email": "ada@example.com", "subscriptionType": "Max"}' ;;
  *) echo "Welcome to my shell"; echo '{"result": "Current session: 40% used"}' ;;
esac`;
const GROK = `read line; echo 'nonsense'; echo '{"id": 2, "method": "ask"}'; echo '{"id": 1, "result": {}}'
read line; echo '{"id": 2, "result": {"creditUsagePercent": 7}}'; read line`;
const HANGS = `trap '' TERM; echo $$ > "$HOME/$(basename "$0").pid"; exec sleep 600`;

/** A computer that has only these programs, each a shell script. */
function computerWith(t: TestContext, programs: Record<string, string>) {
  const home = scratchFolder(t);
  const write = (path: string, text: string) => {
    mkdirSync(dirname(join(home, path)), { recursive: true });
    writeFileSync(join(home, path), text, { mode: 0o755 });
    return join(home, path);
  };
  const install = (name: string, script: string) =>
    write(`bin/${name}`, `#!/bin/sh\necho "${name} $* in $PWD" >> "$HOME/runs"\n${script}\n`);
  for (const [name, script] of Object.entries(programs)) install(name, script);
  const PATH = `${home}/bin:/usr/bin:/bin`;
  write(".profile", `PATH='${PATH}'\n`);
  const clock = turnedClock();
  const app = usageBeside(agentsFor(t, { clock, env: { HOME: home, SHELL: "/bin/sh", PATH } }));
  t.after(app.close);
  const text = (path: string) =>
    existsSync(join(home, path)) ? readFileSync(join(home, path), "utf8").trim() : "";
  async function rows(force = false) {
    const { accounts } = await app.ask("usageWindows", { force });
    // This computer may have real agents in a folder where they are always looked for.
    return accounts.filter(({ cli }) => cli in programs);
  }
  return { ...app, clock, write, install, text, rows };
}

test("each login is asked only for its report, in a folder of the app's own, and at most once a minute", async (t) => {
  const groups = [{ name: "Gemini", buckets: [{ window: "5h", remaining_fraction: 0.5 }] }];
  const agy = `echo '${JSON.stringify({ command: { data: { groups } } })}'`;
  const { rows, text, write, clock, host } = computerWith(t, { claude: CLAUDE, agy, grok: GROK });
  write(".gemini/antigravity-cli/log/cli-1.log", "authenticated successfully as grace@example.com.\n");
  write(".gemini/antigravity-cli/log/cli-2.log", "starting\n");

  const [first] = await Promise.all([rows(), rows(true)]);
  assert.deepEqual(
    first.map(({ cli, plan, account, windows, error }) => [
      cli,
      plan,
      account,
      windows[0]?.usedPercent,
      error,
    ]),
    [
      ["claude", "max", "ada@example.com", 40, ""],
      ["agy", "", "grace@example.com", 50, ""],
      ["grok", "", "", 7, ""],
    ],
  );
  const reports = () =>
    text("runs")
      .split("\n")
      .filter((run) => !run.includes("auth status"))
      .sort();
  const folder = join(host.dataDir, "usage-runs");
  assert.deepEqual(reports(), [
    `agy -p /usage --output-format json --print-timeout 30s in ${folder}`,
    `claude -p /usage --output-format json in ${folder}`,
    `grok agent stdio in ${folder}`,
  ]);
  await clock.turn(59_000);
  assert.deepEqual([await rows(), reports().length], [first, 3]);
  await rows(true);
  assert.equal(reports().length, 6);
});

test("a CLI that hangs or prints nonsense costs only its own row, which keeps its figures and says why", async (t) => {
  const { rows, text, install, clock } = computerWith(t, {
    claude: CLAUDE,
    agy: "echo '[<html>'",
    grok: GROK,
  });
  const [before, agy] = await rows();
  const noReport = "Agy gave no usage report. Check that it is signed in.";
  assert.deepEqual([before?.error, agy?.error], ["", noReport]);
  await clock.turn(60_000);
  install("claude", `[ "$1" = auth ] && exit 1; ${HANGS}`);
  install("grok", HANGS);
  const reading = rows();
  await until(() => text("claude.pid") && text("grok.pid"));
  await clock.turn(30_000);
  const [claude, , grok] = await reading;

  assert.deepEqual(claude, { ...before, error: "claude did not answer /usage in time." });
  assert.deepEqual([grok?.error, grok?.windows.length], ["Grok did not report its usage in time.", 1]);
  for (const name of ["claude", "grok"])
    await until(() => !isRunning(Number(text(`${name}.pid`))), `${name} is gone`);
});

test("Codex's limits come from its newest log that has some, less the windows that have reset", async (t) => {
  const { rows, write, text, clock } = computerWith(t, { codex: "" });
  assert.equal((await rows())[0]?.error, "No Codex turn has reported its limits yet.");
  const seconds = clock.now() / 1000;
  const line = (rate_limits: unknown) => `${JSON.stringify({ payload: { rate_limits } })}\n`;
  const limits = {
    plan_type: "plus",
    primary: { used_percent: 91, window_minutes: 300, resets_at: seconds + 60 },
    secondary: { used_percent: 20, resets_at: seconds + 600 },
  };
  utimesSync(write(".codex/sessions/rollout-old.jsonl", line({ primary: { used_percent: 1 } })), 1, 1);
  utimesSync(
    write(
      ".codex/sessions/2026/01/05/rollout-a.jsonl",
      `${"x".repeat(300_000)}\n${line(limits)}${line(null)}`,
    ),
    2,
    2,
  );
  write(".codex/sessions/2026/01/05/rollout-new.jsonl", "{}\n");

  const seen = async () =>
    (await rows(true)).flatMap(({ windows, error }) => [...windows.map(({ label }) => label), error]);
  assert.deepEqual(await seen(), ["5 hours", "secondary", ""]);
  await clock.turn(60_000);
  assert.deepEqual(await seen(), ["secondary", ""]);
  await clock.turn(600_000);
  assert.match((await seen()).join(), /^Codex's limits have reset/);
  assert.deepEqual([(await rows())[0]?.plan, text("runs")], ["plus", ""]);
});

test("of a dozen logins only three are read at once, and one that throws frees its place", async () => {
  let [now, most] = [0, 0];
  const sources = perCli(() => ({
    async read({ ID }: Record<string, string>) {
      most = Math.max(most, ++now);
      for (let round = 0; round < 20; round++) await new Promise(setImmediate);
      now -= 1;
      if (Number(ID) < 3) throw new Error("It broke.");
      return { windows: [], error: "" };
    },
  }));
  const list = () =>
    Array.from(
      { length: 12 },
      (_, id) => ({ cli: "claude", id: `${id}`, account: "api_key" }) as AgentProfile,
    );
  const logins = { list, envFor: (_: string, ID: string) => ({ ID }) };
  const { accounts } = await createUsageWindowsReader({ logins, sources, clock: turnedClock(), log() {} })(
    ["claude"],
    false,
  );
  assert.deepEqual(
    [
      most,
      accounts.filter(({ error }) => error === "Its usage could not be read.").length,
      accounts[11]?.account,
    ],
    [3, 3, ""],
  );
});
