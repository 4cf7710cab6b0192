import assert from "node:assert/strict";
import { execFile } from "node:child_process";
import { existsSync, readdirSync, readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { type TestContext, test } from "node:test";
import { promisify } from "node:util";
import { scratchFolder } from "../../../test/folders.ts";
import { isPlanCall, startedStep } from "./plan-calls.ts";
import { runPlanCommand } from "./plan-command.ts";
import { readPlan } from "./plan-file.ts";
import { liveView } from "./plan-texts.ts";

const STEPS = ["Read it", "Write it", "Test"];

function inChat(t: TestContext) {
  const folder = scratchFolder(t);
  const file = join(folder, "chat.json");
  const run = (...args: string[]) => runPlanCommand(args, { TAMSEL_PLAN_FILE: file }, 1000);
  return { folder, file, run, said: (...args: string[]) => run(...args).text };
}

test("steps done out of order lead on to the first that is unfinished", (t) => {
  const { said } = inChat(t);
  said("set", ...STEPS);
  said("done", "1");
  assert.equal(said("done", "3"), "Step 3 done. 2 of 3 done. Next: tamsel-plan start 2");
  assert.match(said("set", ...STEPS), /^Plan set: 3 steps\. .* Start step 2 with: tamsel-plan start 2\n/);
  assert.equal(
    said("skip", "2", "--why=no need"),
    "Step 2 skipped. The user sees why. Every step is finished.",
  );
  assert.equal(
    said("show"),
    "[x] 1. Read it\n[-] 2. Write it  (no need)\n[x] 3. Test\n\n2 of 3 done, 1 skipped.",
  );
  assert.match(said("done", "2"), /was skipped\. Start it first/);
  assert.equal(said("start", "2"), "Step 2 of 3 in progress.");
  assert.equal(said("done", "2"), "Step 2 done. Every step is finished.");
});

test("a changed plan keeps what was done, and says what came and went", (t) => {
  const { said, file } = inChat(t);
  said("set", ...STEPS);
  said("done", "1");
  said("start", "3");
  assert.match(
    said("set", "Write less", "TEST", "Ship", "--reason", "Simpler"),
    /^Plan changed, added 2, dropped 1\. The user sees what changed and why\./,
  );
  const { steps, dropped, planId, text } = liveView(readPlan(file)!);
  assert.deepEqual(
    steps.map(({ id, status, isNew }) => `${id} ${status} ${isNew}`),
    ["s1 done false", "s4 pending true", "s3 active false", "s5 pending true"],
  );
  assert.deepEqual([dropped, text], [["Write it"], "Plan: step 3 of 4, TEST"]);
  said("set", "--new", ...STEPS);
  assert.notEqual(readPlan(file)?.id, planId);
});

test("a refusal says what to do and changes nothing; too few steps is only advice", (t) => {
  const { run, file } = inChat(t);
  assert.partialDeepStrictEqual(run("set", "read", "the", "handler"), { ok: true });
  assert.equal(existsSync(file), false);
  assert.match(run("start", "1").text, /There is no plan yet/);
  run("set", ...STEPS);
  run("start", "1");
  const before = readFileSync(file, "utf8");
  const refusals: [string[], RegExp][] = [
    [["start", "2"], /^tamsel-plan start: Step 1 is still in progress/],
    [["done"], /Give the step number/],
    [["done", "01"], /There is no step 01\./],
    [["done", "4"], /There is no step 4\./],
    [["skip", "2", "--reason", " "], /Say why step 2 is skipped/],
    [["set", "A  b", "c", "a b"], /both called "A b"/],
    [["set", ...Array.from({ length: 13 }, (_, n) => `Step ${n}`)], /at most 12 steps/],
    [["toString"], /unknown command "toString"/],
  ];
  for (const [args, message] of refusals) {
    assert.equal(run(...args).ok, false);
    assert.match(run(...args).text, message);
  }
  assert.equal(readFileSync(file, "utf8"), before);
});

test("a damaged plan is set aside, not written over", (t) => {
  const { run, file, folder } = inChat(t);
  writeFileSync(file, "{torn");
  assert.ok(run("set", ...STEPS).ok);
  const aside = readdirSync(folder).find((name) => name.includes("damaged"))!;
  assert.equal(readFileSync(join(folder, aside), "utf8"), "{torn");
});

test("an agent at work brings no project back that was moved meanwhile", (t) => {
  const project = join(scratchFolder(t), "moved");
  const env = { TAMSEL_PLAN_FILE: join(project, ".tamsel", "plans", "chat.json") };
  assert.match(runPlanCommand(["set", ...STEPS], env, 1000).text, /has been moved or deleted/);
  assert.equal(existsSync(project), false);
});

test("subagents that finish their steps at the same moment lose none", async (t) => {
  const { run, said, file } = inChat(t);
  const numbers = ["1", "2", "3", "4", "5"];
  run("set", ...numbers.map((number) => `Step ${number}`));
  const script = join(import.meta.dirname, "tamsel-plan-cli.tool.ts");
  const env = { TAMSEL_PLAN_FILE: file };
  await Promise.all(
    numbers.map((number) => promisify(execFile)(process.execPath, [script, "done", number], { env })),
  );
  assert.match(said("show"), /5 of 5 done/);
});

test("a row only keeps the plan when every part of its command does", () => {
  const rows: [detail: string, onlyPlan: boolean, starts: number][] = [
    ["cd /repo && tamsel-plan done 1 && tamsel-plan start 2 · Next step", true, 2],
    [`/bin/zsh -lc 'tamsel-plan set "a; b" "c | d" e'`, true, 0],
    ["tamsel-plan start 3 && npm test", false, 3],
    ["tamsel-plan show | head", false, 0],
    ["echo 'x; tamsel-plan start 1'", false, 0],
  ];
  for (const [detail, ...expected] of rows)
    assert.deepEqual([isPlanCall(detail), startedStep(detail)], expected, detail);
});
