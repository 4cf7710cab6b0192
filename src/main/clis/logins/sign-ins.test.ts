import assert from "node:assert/strict";
import { existsSync, mkdirSync, readdirSync, readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import test, { type TestContext } from "node:test";
import { turnedClock } from "../../../../test/clock.ts";
import { scratchFolder } from "../../../../test/folders.ts";
import { isRunning } from "../../../../test/processes.ts";
import { until } from "../../../../test/until.ts";
import type { AgentCli, SignInOutput } from "../../../common/contract/records/clis.ts";
import { noAnalytics } from "../../base/host.fixture.ts";
import { given } from "../../turns/agents.fixture.ts";
import { scratchComputer } from "../launch/computer.fixture.ts";
import { shellQuote } from "../launch/posix-line.ts";
import { statusFor } from "./agent-auth.ts";
import { ProfileStore } from "./agent-profiles.ts";
import { createSignIns } from "./sign-ins.ts";

const STOPPED = /^This sign-in stopped before your browser finished/;

function setUp(t: TestContext) {
  t.after(() => signIns.close());
  const computer = scratchComputer(t);
  const shell = computer.openBlinkeredShell();
  const clock = turnedClock();
  const profiles = new ProfileStore({ dir: scratchFolder(t), shell, clock, report: assert.fail });
  const told: SignInOutput[] = [];
  const signIns = createSignIns({
    shell,
    profiles,
    clock,
    analytics: noAnalytics,
    tell: (output) => told.push(output),
  });
  const printed = () => told.map((output) => (output.done ? "" : output.text)).join("");
  return {
    ...computer,
    shell,
    clock,
    profiles,
    signIns,
    told,
    printed,
    /** A Claude whose status is the file `status` in the home folder, and whose sign-in runs these lines. */
    claude(status: string, signIn: string) {
      computer.write("status", status);
      computer.script(
        ".local/bin/claude",
        `if [ "$2" = status ]; then cat ~/status; else echo "pid $$."; ${signIn}; fi`,
      );
    },
    start: (cli: AgentCli, profileId = "default", provider?: string) =>
      signIns.start({ cli, profileId, provider }),
    pid: async () => Number(await until(() => /pid (\d+)\./.exec(printed())?.[1])),
    result: () => until(() => told.find((output) => output.done === true), "the result"),
  };
}

const IN = '{"loggedIn":true,"email":"jo@example.com"}';
const OUT = '{"loggedIn":false}';

test("a sign-in runs in a terminal on its own login, takes a pasted code, and ends when the status says so", async (t) => {
  const { claude, start, signIns, profiles, printed, pid, clock, result } = setUp(t);
  claude(
    OUT,
    `[ -t 0 ] && read code; echo '${IN}' > ~/status; echo "got $code in $CLAUDE_CONFIG_DIR"; sleep 600`,
  );
  const { id, dir } = given(profiles.add("claude")).profile;
  given(await start("claude", id));
  assert.deepEqual(signIns.type({ text: "x", raw: true }), {
    ok: false,
    error: "This sign-in does not accept menu input.",
  });
  given(signIns.type({ text: "the-code" }));
  await until(() => printed().includes(`got the-code in ${dir}`));
  await clock.turn(3_000);

  assert.deepEqual(await result(), {
    cli: "claude",
    profileId: id,
    done: true,
    loggedIn: true,
    account: "jo@example.com",
  });
  assert.equal(profiles.get("claude", id)?.account, "jo@example.com");
  const ran = await pid();
  await until(() => !isRunning(ran));
  assert.deepEqual(signIns.type({ text: "late" }), { ok: false, error: "No sign-in is waiting." });
});

test("how a sign-in that has exited is judged", async (t) => {
  const cases: [name: string, before: string, lines: string, signedIn: boolean][] = [
    ["abandoned with code 0", OUT, "true", false],
    ["signed in, whatever the code", OUT, `echo '${IN}' > ~/status; exit 1`, true],
    ["a status that never tells", "garbled", "true", false],
    ["an expired login, renewed", IN, "true", true],
    ["an expired login whose renewal failed", IN, "exit 1", false],
  ];
  for (const [name, before, lines, signedIn] of cases) {
    await t.test(name, async (t) => {
      const { claude, start, result } = setUp(t);
      claude(before, lines);
      given(await start("claude"));
      const ended = await result();
      assert.equal(ended.loggedIn, signedIn);
      if (!ended.loggedIn) assert.match(ended.error, STOPPED);
    });
  }
});

test("a login that still reads as signed in is not reported so while its renewal runs", async (t) => {
  const { claude, start, signIns, clock, pid, told, result, printed } = setUp(t);
  claude(IN, "read one; echo again; read two");
  given(await start("claude"));
  await pid();
  await clock.turn(9_000);
  signIns.type({ text: "" });
  await until(() => printed().includes("again"));
  given(signIns.type({ text: "" }));
  await result();
  assert.deepEqual(
    told.slice(-2).map((output) => output.done || output.exited),
    [true, true],
  );
});

test("a sign-in that nobody finishes or cancels ends after half an hour", async (t) => {
  const { claude, start, clock, pid, result } = setUp(t);
  claude(IN, "sleep 600");
  given(await start("claude"));
  const ran = await pid();
  await clock.turn(31 * 60_000);
  assert.equal((await result()).loggedIn, false);
  await until(() => !isRunning(ran));
});

test("a newer sign-in, a cancel and the removal of its login each end a sign-in, of which nothing more is told", async (t) => {
  const { claude, start, signIns, profiles, pid, told } = setUp(t);
  claude(OUT, "sleep 600");
  const { id } = given(profiles.add("claude")).profile;
  async function running(): Promise<number> {
    told.length = 0;
    given(await start("claude", id));
    return pid();
  }

  const first = await running();
  const second = await running();
  assert.equal(isRunning(first), false);
  await signIns.endFor("claude", "default");
  assert.equal(isRunning(second), true);
  await signIns.endFor("claude", id);
  assert.equal(isRunning(second), false);
  assert.ok(told.every((output) => !output.done && !output.exited));

  told.length = 0;
  const starting = start("claude", id);
  signIns.cancel();
  assert.deepEqual([(await starting).ok, told], [false, []]);
});

test("OpenCode's older sign-in proves nothing, and a provider that is no id starts nothing", async (t) => {
  for (const [words, signedIn] of [
    ["Cancelled", false],
    ["Login successful", true],
    ["└  Done", true],
  ] as const) {
    const { script, start, result, printed } = setUp(t);
    script(".local/bin/opencode", `[ "$2" = list ] && echo '●  Older api' || printf '%s\\n' "$*" '${words}'`);
    for (const provider of ["a b", "a;b", "-a"])
      assert.deepEqual(await start("opencode", "default", provider), {
        ok: false,
        error: "Choose a provider from the list.",
      });
    given(await start("opencode", "default", "maker-1"));
    assert.equal((await result()).loggedIn, signedIn, words);
    assert.match(printed(), /^auth login --provider maker-1\r/);
  }
});

test("signing out touches only that login, and one that is gone never stands for the default", async (t) => {
  const { write, script, home, profiles, signIns, start } = setUp(t);
  script(".local/bin/claude", 'touch "$HOME/ran"');
  const own = write(".kimi-code/credentials/own.json", "");
  const { id, dir } = given(profiles.add("kimi")).profile;
  mkdirSync(join(dir, "credentials"));
  for (const name of ["a.json", "b.json", "notes"]) writeFileSync(join(dir, "credentials", name), "");

  assert.deepEqual(await signIns.signOut({ cli: "kimi", profileId: id }), {
    ok: true,
    output: "Signed out.",
  });
  assert.deepEqual(await signIns.signOut({ cli: "kimi", profileId: id }), {
    ok: true,
    output: "Already signed out.",
  });
  assert.deepEqual(readdirSync(join(dir, "credentials")), ["notes"]);

  const gone = { ok: false, error: "That login is gone." };
  for (const cli of ["kimi", "claude"] as const)
    assert.deepEqual(await signIns.signOut({ cli, profileId: "gone" }), gone);
  assert.deepEqual(
    [await start("claude", "gone"), await signIns.providers({ cli: "opencode", profileId: "gone" })],
    [gone, gone],
  );
  assert.deepEqual([existsSync(own), existsSync(join(home, "ran"))], [true, false]);
});

test("a file or a key tells whether Muse and Kimi are signed in", async (t) => {
  const { shell, write } = setUp(t);
  write(".config/muse/auth.json", "");
  const states = [
    await statusFor(shell, "muse", {}),
    await statusFor(shell, "kimi", {}),
    await statusFor(shell, "kimi", { KIMI_API_KEY: "k" }),
  ];
  assert.deepEqual(
    states.map(({ loggedIn, method }) => loggedIn && method),
    ["Meta account", false, "API key"],
  );
});

test("OpenCode's providers come from a server that wants its password and is stopped; only a good list is kept", async (t) => {
  const { script, write, home, signIns, clock } = setUp(t);
  const server = write(
    "server.cjs",
    `const answers = {
      "/provider": { all: [{ id: "z", name: "zeta" }, { id: "a", name: "Alpha" }, { id: "o" }, { id: "a/b" }] },
      "/provider/auth": { a: [{ type: "oauth" }, { type: "api" }], o: [{ type: "oauth" }] },
    };
    const wanted = "Basic " + btoa("opencode:" + process.env.OPENCODE_SERVER_PASSWORD);
    require("http")
      .createServer((asked, reply) => reply.writeHead(asked.headers.authorization === wanted ? 200 : 401).end(JSON.stringify(answers[asked.url])))
      .listen(0, "127.0.0.1", function () { console.log("listening on http://127.0.0.1:" + this.address().port); });`,
  );
  const ask = () => signIns.providers({ cli: "opencode", profileId: "" });
  const pidFile = join(home, "pid");
  const isGone = () => !isRunning(Number(readFileSync(pidFile, "utf8")));

  script(".local/bin/opencode", "echo $$ > ~/pid.new; mv ~/pid.new ~/pid; sleep 600");
  const silent = ask();
  await until(() => existsSync(pidFile));
  await clock.turn(30_000);
  assert.equal((await silent).ok, false);
  await until(isGone);

  script(
    ".local/bin/opencode",
    `echo $$ > ~/pid; exec ${shellQuote(process.execPath)} ~/${server.slice(home.length + 1)}`,
  );
  const { providers } = given(await ask());
  assert.deepEqual(
    providers.map(({ name, browser, key }) => [name, browser, key]),
    [
      ["Alpha", true, true],
      ["o", true, false],
      ["zeta", false, true],
    ],
  );
  await until(isGone);
  script(".local/bin/opencode", "exit 1");
  assert.equal((await ask()).ok, true);
  await clock.turn(600_000);
  assert.equal((await ask()).ok, false);
});
