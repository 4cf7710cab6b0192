import assert from "node:assert/strict";
import { mkdirSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import test, { type TestContext } from "node:test";
import { scratchFolder } from "../../../../test/folders.ts";
import type { AgentProfile, AgentStatus, LoginStatus } from "../../../common/contract/records/clis.ts";
import { systemClock } from "../../base/clock.ts";
import { noAnalytics } from "../../base/host.fixture.ts";
import { callsFrom } from "../../base/page-calls.fixture.ts";
import { scratchComputer } from "../launch/computer.fixture.ts";
import { ProfileStore } from "./agent-profiles.ts";
import { registerLoginOperations } from "./login-operations.ts";

function setUp(t: TestContext) {
  const computer = scratchComputer(t);
  const shell = computer.openBlinkeredShell();
  const profiles = new ProfileStore({
    dir: scratchFolder(t),
    shell,
    clock: systemClock,
    report: assert.fail,
  });
  const { request } = callsFrom("dashboard", (registry) =>
    registerLoginOperations(registry, {
      shell,
      profiles,
      clock: systemClock,
      analytics: noAnalytics,
      tell() {},
      modelChecks: () => [],
      onRefresh() {},
    }),
  );
  const loginOf = async (cli: string, profileId: string) =>
    ((await request("zpAgent.loginStatus", { cli, profileId })) as { login: LoginStatus }).login;
  async function list(fresh = false) {
    return ((await request("zpAgent.authStatus", { fresh })) as { agents: AgentStatus[] }).agents;
  }
  /** Once the agent has answered. */
  async function status(cli: string, fresh?: boolean): Promise<AgentStatus> {
    const agent = (await list(fresh)).find(({ id }) => id === cli)!;
    const answers = agent.profiles.map((login) => (login.isLate ? loginOf(cli, login.id) : login));
    return { ...agent, profiles: await Promise.all(answers) };
  }
  const add = async (cli: string) =>
    ((await request("zpAgent.profileAdd", { cli, label: "Work" })) as { profile: AgentProfile }).profile;
  return { ...computer, profiles, request, list, loginOf, status, add };
}

test("each login is asked on its own, past the shell's banner, and its account is remembered", async (t) => {
  const { script, write, profiles, request, status, add } = setUp(t);
  write(".profile", "echo Welcome; echo 'a warning' >&2");
  script(
    ".local/bin/claude",
    `[ "$*" = "auth status" ] && cat "$CLAUDE_CONFIG_DIR/status" || echo '{"loggedIn":false}'`,
  );
  const work = await add("claude");
  writeFileSync(join(work.dir, "status"), '{"loggedIn":true,"email":"jo@work.example"}');
  await request("zpAgent.profileSetActive", { cli: "claude", id: work.id });

  assert.deepEqual(
    (await status("claude")).profiles.map(({ label, loggedIn, account, active }) => [
      label,
      loggedIn,
      account,
      active,
    ]),
    [
      ["Default", false, "", false],
      ["Work", true, "jo@work.example", true],
    ],
  );
  assert.equal(profiles.get("claude", work.id)?.account, "jo@work.example");
  assert.equal(profiles.failover("claude", work.id).ok, false, "the other one is signed out");
});

test("CLIs that hang hold up nobody else, and are told when they answer", async (t) => {
  const { script, list, loginOf } = setUp(t);
  for (const cli of ["claude", "codex", "cursor-agent"])
    script(`.local/bin/${cli}`, `until [ -e "$HOME/go" ]; do sleep 0.1; done; echo '{"loggedIn":true}'`);
  script(".local/bin/opencode", "echo '● zai  api'");
  const hanging = (await list()).filter(({ profiles }) => profiles[0]?.isLate).map(({ id }) => id);
  assert.deepEqual(
    hanging.filter((id) => id !== "opencode"),
    ["claude", "codex", "cursor"],
  );
  assert.equal((await loginOf("opencode", "default")).loggedIn, true);
  const answer = loginOf("claude", "default");
  script("go", "");
  assert.equal((await answer).loggedIn, true);
});

test("Muse and Kimi are never started for it: a key or a file tells", async (t) => {
  const { script, write, status, add } = setUp(t);
  for (const cli of ["muse", "kimi"]) script(`.local/bin/${cli}`, "exit 1");
  const states = async (cli: string, fresh?: boolean) =>
    (await status(cli, fresh)).profiles.map(({ loggedIn, method }) => loggedIn && method);
  await add("muse");
  write(".config/muse/auth.json", "");
  write(".kimi-code/credentials/notes.txt", "");
  const credentials = join((await add("kimi")).dir, "credentials");
  mkdirSync(credentials);
  writeFileSync(join(credentials, "a.json"), "");
  assert.deepEqual(
    [await states("muse"), await states("kimi")],
    [
      ["Meta account", false],
      [false, "Kimi account"],
    ],
  );

  write(".profile", "export KIMI_API_KEY=k");
  assert.deepEqual(await states("kimi", true), ["API key", "API key"]);
});

test("a missing CLI has a note and no logins, until a fresh look finds it; a false Cursor stays missing", async (t) => {
  const { script, status } = setUp(t);
  const { installed, note, profiles } = await status("codex");
  assert.deepEqual([installed, note, profiles], [false, "You need to install Codex first.", []]);

  const path = script(".local/bin/codex", "echo Logged in");
  script(".local/bin/cursor-agent", "echo Some other agent");
  assert.equal((await status("codex", true)).path, path);
  assert.equal((await status("cursor")).installed, false);
});
