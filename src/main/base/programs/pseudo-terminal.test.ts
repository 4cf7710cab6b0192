import assert from "node:assert/strict";
import test from "node:test";
import { turnedClock } from "../../../../test/clock.ts";
import { isRunning } from "../../../../test/processes.ts";
import { until } from "../../../../test/until.ts";
import { openTerminal } from "./pseudo-terminal.ts";

async function sh(line: string) {
  const seen = { text: "" };
  const clock = turnedClock();
  const terminal = await openTerminal(
    { command: "/bin/sh", args: ["-c", line], env: { PATH: process.env.PATH, UNSET: undefined } },
    { cols: 100, rows: 30, clock, onData: (text) => (seen.text += text) },
  );
  return { terminal, seen, clock };
}

test("a program sees a terminal of the size asked for, and what is typed", async () => {
  const { terminal, seen } = await sh('stty size; read word; stty size; echo "got $word$UNSET."; exit 3');
  await until(() => seen.text.includes("30 100"));
  terminal.resize({ cols: 50, rows: 10 });
  terminal.write("é🙂\r");
  assert.deepEqual(await terminal.exited, { code: 3, signal: 0 });
  assert.match(seen.text, /10 50\r\ngot é🙂\./);
  terminal.resize({ cols: 1, rows: 1 });
  terminal.write("late");
});

test("a program that ignores the first signal is killed after the grace, with all it started", async () => {
  const { terminal, seen, clock } = await sh("trap '' TERM HUP; sleep 600 & echo $!; wait");
  const child = Number(await until(() => /\d+(?=\r)/.exec(seen.text)?.[0]));
  const ended = terminal.end();
  await clock.turn(1_999);
  assert.ok(isRunning(terminal.pid));
  await clock.turn(1);
  assert.deepEqual(await ended, { code: 137, signal: 9 });
  await until(() => !isRunning(child));
});

test("what outlives a program that was told to end goes with it, and no timer stays", async () => {
  const { terminal, seen, clock } = await sh("sh -c 'trap \"\" TERM HUP; echo $$; exec sleep 600' & wait");
  const child = Number(await until(() => /\d+(?=\r)/.exec(seen.text)?.[0]));
  await terminal.end();
  await until(() => !isRunning(child));
  assert.equal(clock.waiting(), 0);
});
