import assert from "node:assert/strict";
import { existsSync, readFileSync } from "node:fs";
import { join } from "node:path";
import test, { type TestContext } from "node:test";
import { turnedClock } from "../../../../test/clock.ts";
import { isRunning } from "../../../../test/processes.ts";
import { until } from "../../../../test/until.ts";
import { SYSTEM_PATH, scratchComputer } from "./computer.fixture.ts";

/** The clock stands still, so nothing here can pass by running into a time limit. */
function withShell(t: TestContext, body: string) {
  const { home, script, openShell } = scratchComputer(t);
  const clock = turnedClock();
  const rewrite = (text: string) => script("zsh", `echo "$*" >> "$HOME/asked"\n${text}`);
  const linesOf = (file: string) =>
    existsSync(join(home, file)) ? readFileSync(join(home, file), "utf8").split("\n").filter(Boolean) : [];
  script(".local/bin/claude", "true");
  return { home, script, clock, rewrite, linesOf, shell: openShell({ SHELL: rewrite(body) }, clock) };
}

const firstOf = (pathValue: string) => pathValue.split(":")[0];

test("shells that fail, print banners or ask questions still give a PATH", async (t) => {
  const cases: [body: string, first: string, starts: number][] = [
    ["echo Welcome; echo PATH=/banner; echo A=b; echo 'PATH=/real:/bin  '", "/real", 1],
    ['[ "$1" = -i ] && exit 1; echo PATH=/not-interactive', "/not-interactive", 3],
    ["echo PATH=/before-failing; exit 3", "/before-failing", 1],
    ["read answer; echo PATH=/after-asking", "/after-asking", 1],
    ['[ "$2" = -l ] && exec yes; echo PATH=/after-chatter', "/after-chatter", 2],
    ["echo PATH=; exit 1", "/usr/bin", 4],
  ];
  for (const [body, first, starts] of cases) {
    const { home, shell, linesOf } = withShell(t, body);
    const found = await shell.warmLoginPath();
    assert.deepEqual([firstOf(found), linesOf("asked").length], [first, starts], body);
    for (const folder of [join(home, ".local/bin"), "/usr/bin"])
      assert.ok(found.split(":").includes(folder), body);
  }
});

test("without the user's shell the plain one is asked", async (t) => {
  const { write, openShell } = scratchComputer(t);
  write(".profile", 'PATH="/from/profile:$PATH"');
  assert.equal(
    firstOf(await openShell({ SHELL: "/no/such/zsh" }, turnedClock()).warmLoginPath()),
    "/from/profile",
  );
});

test("a shell that hangs holds nobody up for long, is ended with its children, and the next way answers", async (t) => {
  const hangs = `trap '' TERM; sleep 600 & echo $! > "$HOME/child"; wait`;
  const { home, shell, clock, linesOf } = withShell(
    t,
    `if [ "$2" = -l ]; then ${hangs}; fi; echo PATH=/late`,
  );

  const warmed = shell.warmLoginPath();
  await until(() => linesOf("child").length > 0);
  assert.ok(shell.loginPath().startsWith(SYSTEM_PATH));
  await clock.turn(10_000);
  assert.ok((await warmed).includes(join(home, ".local/bin")));
  assert.equal(await shell.warmLoginPath(), await warmed);

  await clock.turn(5_000);
  await until(() => firstOf(shell.loginPath()) === "/late");
  await until(() => !isRunning(Number(linesOf("child")[0])));
});

test("a helper that the shell leaves running doesn't hold up the answer", async (t) => {
  const { shell, clock, linesOf } = withShell(
    t,
    `sleep 600 & echo $! $$ > "$HOME/pids"; echo PATH=/answered`,
  );
  const warmed = shell.warmLoginPath();
  await until(() => linesOf("pids").length > 0);
  const [helper, itself] = linesOf("pids")[0]!.split(" ").map(Number);
  t.after(() => process.kill(helper!));

  await until(() => !isRunning(itself!));
  await until(async () => {
    await clock.turn(10);
    return firstOf(shell.loginPath()) === "/answered";
  });
  assert.equal(firstOf(await warmed), "/answered");
  assert.ok(isRunning(helper!));
});

test("the shell is asked once; a fresh read replaces the answer only when it gets one", async (t) => {
  const { shell, rewrite, linesOf } = withShell(t, "echo PATH=/one");
  await Promise.all([shell.warmLoginPath(), shell.warmLoginPath({ fresh: true })]);
  rewrite("echo PATH=/two");
  assert.equal(firstOf(await shell.warmLoginPath()), "/one");
  assert.deepEqual([linesOf("asked").length, linesOf("asked")[0]?.slice(0, 8)], [1, "-i -l -c"]);

  assert.equal(firstOf(await shell.warmLoginPath({ fresh: true })), "/two");
  rewrite("exit 1");
  assert.equal(firstOf(await shell.warmLoginPath({ fresh: true })), "/two");
});

test("a shell's own name for itself, and its own links to the same places, are no change", async (t) => {
  const ownLink =
    'ln -s "$HOME/.local" "$HOME/$$"; echo "PATH=$HOME/$$/bin"; echo "FNM_MULTISHELL_PATH=$HOME/$$"; echo ATUIN_SESSION=$$';
  const { shell, rewrite } = withShell(t, ownLink);
  await shell.warmLoginPath();
  const before = shell.runEnv();
  await shell.warmLoginPath({ fresh: true });
  assert.deepEqual(shell.runEnv(), before);

  rewrite(`${ownLink}; echo KEY=new`);
  await shell.warmLoginPath({ fresh: true });
  assert.equal(shell.runEnv().KEY, "new");
});

test("an agent is found after its installation, also where the shell says the same as before", async (t) => {
  const { shell, script } = withShell(t, "echo PATH=/one");
  await shell.warmLoginPath();
  const grok = script(".grok/bin/grok", "true");
  await shell.warmLoginPath({ fresh: true });
  assert.equal(shell.resolveExecutable("grok"), grok);
});

test("start-up files that start an ssh-agent where there is none start one, however often they are read", async (t) => {
  const { shell, linesOf } = withShell(
    t,
    `if [ -z "$SSH_AUTH_SOCK" ]; then export SSH_AGENT_PID=$$ SSH_AUTH_SOCK="$HOME/$$"; touch "$SSH_AUTH_SOCK"; echo $$ >> "$HOME/agents"; fi
echo PATH=/one; env | grep ^SSH_`,
  );
  for (let reads = 0; reads < 3; reads++) await shell.warmLoginPath({ fresh: true });
  assert.equal(linesOf("agents").length, 1);
});

test("an ssh-agent that the start-up files no longer name isn't used any more", async (t) => {
  const { home, shell, rewrite } = withShell(t, 'echo PATH=/one; echo "SSH_AUTH_SOCK=$HOME/asked"');
  await shell.warmLoginPath();
  assert.equal(shell.runEnv().SSH_AUTH_SOCK, join(home, "asked"));
  rewrite("echo PATH=/one; env | grep ^SSH_");
  await shell.warmLoginPath({ fresh: true });
  assert.equal(shell.runEnv().SSH_AUTH_SOCK, undefined);
});

test("a reset lets the shell that is being asked tidy up, waits for its end, and asks no other", async (t) => {
  const { shell, clock, linesOf } = withShell(
    t,
    `trap 'echo yes > "$HOME/tidied"; exit' HUP; echo $$ > "$HOME/pid"; while :; do sleep 0.05; done`,
  );
  const warmed = shell.warmLoginPath();
  await until(() => linesOf("pid").length > 0);
  await shell.resetLoginPath();
  await warmed;
  assert.deepEqual([linesOf("tidied"), isRunning(Number(linesOf("pid")[0]))], [["yes"], false]);
  assert.deepEqual([linesOf("asked").length, clock.waiting()], [1, 0]);
});
