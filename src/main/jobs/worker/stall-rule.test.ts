import assert from "node:assert/strict";
import { spawn } from "node:child_process";
import { once } from "node:events";
import { test } from "node:test";
import { cpuSeconds, createStallRule, endsInCrash, groupCpuSeconds, type Sample } from "./stall-rule.ts";

const CASES: [what: string, sample: (minute: number) => Partial<Sample>, stoppedAtMinute: number][] = [
  ["idle", () => ({}), 5],
  ["idle after a crash", () => ({ outputTail: "npm ERR! gone" }), 1],
  ["hardly working", (minute) => ({ cpu: new Map([[1, minute * 0.1]]) }), 5],
  ["working", (minute) => ({ cpu: new Map([[1, minute * 0.2]]) }), -1],
  ["printing", (minute) => ({ outputBytes: minute, outputTail: "Error: again" }), -1],
  ["polling with short commands", (minute) => ({ cpu: new Map([[1, 0]]).set(minute + 2, 0) }), 5],
  ["working by short commands", (minute) => ({ cpu: new Map([[1, minute]]).set(minute + 2, 0) }), -1],
  ["unreadable", () => ({ cpu: null }), -1],
];

for (const [what, sample, stoppedAtMinute] of CASES)
  test(`the stall rule and a command that is ${what}`, () => {
    const rule = createStallRule({ windowMs: 300_000, crashQuietMs: 60_000 });
    const verdicts = Array.from({ length: 20 }, (_, minute) =>
      rule.judge({
        at: minute * 60_000,
        cpu: new Map([[1, 0]]),
        outputBytes: 0,
        outputTail: "",
        ...sample(minute),
      }),
    );
    assert.equal(verdicts.findIndex(Boolean), stoppedAtMinute);
  });

test("processor times are read as macOS and Linux print them", () => {
  assert.deepEqual(["0:01.25", "01:02:03", "1-00:00:01", "-"].map(cpuSeconds), [
    1.25,
    3723,
    86_401,
    Number.NaN,
  ]);
});

test("only the end of the output can be a crash", () => {
  assert.ok(endsInCrash("x\n    at run (/app/a.js:3:9)\r\n"));
  assert.ok(!endsInCrash(`Error: early\n${"fine\n".repeat(12)}`));
  assert.ok(!endsInCrash("Handling Error: cases"));
});

test("what ended commands have used counts", { skip: process.platform === "win32" }, async (t) => {
  const burn = "while (process.cpuUsage().user < 1.5e6);";
  const shell = spawn("sh", ["-c", `"$0" -e "$1"; exec 1>&-; sleep 60`, process.execPath, burn], {
    detached: true,
    stdio: ["ignore", "pipe", "inherit"],
  });
  t.after(() => process.kill(-shell.pid!, "SIGKILL"));
  await once(shell.stdout.resume(), "end");
  const used = await groupCpuSeconds(shell.pid!);
  assert.ok(used && Math.max(...used.values()) >= 1, String(used && [...used]));
});
