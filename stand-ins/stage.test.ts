import assert from "node:assert/strict";
import { spawn } from "node:child_process";
import { once } from "node:events";
import { createInterface } from "node:readline";
import { text } from "node:stream/consumers";
import { afterEach, beforeEach, test } from "node:test";
import { fingerprint, type Step } from "./frame.ts";
import { openStage, type Stage } from "./stage.ts";

let stage: Stage;
beforeEach(() => {
  stage = openStage();
});
afterEach(() => stage.close());

function start(...words: string[]) {
  const env = {
    ...process.env,
    ...stage.env,
    ANTHROPIC_API_KEY: "sk-very-secret",
    CLAUDE_CONFIG_DIR: "/logins/2",
  };
  return spawn("claude", words, { cwd: stage.env.HOME, env, stdio: "pipe" });
}

async function run(steps: Step[], input: string) {
  stage.play({ claude: steps });
  const program = start("-p", "two words", "");
  program.stdin.end(input);
  const ended = once(program, "close");
  const [output, errors] = await Promise.all([text(program.stdout), text(program.stderr)]);
  return { output, errors, code: (await ended)[0] };
}

test("a program does the steps of its scenario, and the log says what it was given", async () => {
  const steps = [
    { wait: "world" },
    { print: { type: "result" } },
    { error: "careful" },
    { print: "bye" },
    { end: 3 },
  ];
  assert.deepEqual(await run(steps, "hello\nworld\n"), {
    output: '{"type":"result"}\nbye\n',
    errors: "careful\n",
    code: 3,
  });
  assert.deepEqual(stage.calls("claude"), [
    {
      arguments: ["-p", "two words", ""],
      folder: stage.env.HOME,
      variables: { ANTHROPIC_API_KEY: fingerprint("sk-very-secret"), CLAUDE_CONFIG_DIR: "/logins/2" },
      input: ["hello", "world"],
    },
  ]);
});

test("a program that waits ends with its input", async () => {
  assert.deepEqual(await run([{ wait: "more" }, { print: "never" }], "less"), {
    output: "",
    errors: "",
    code: 0,
  });
});

test("a program that waits goes on with a changed scenario", async () => {
  stage.play({ claude: [{ print: "ready" }, { wait: "never said" }] });
  const program = start();
  const lines = createInterface({ input: program.stdout })[Symbol.asyncIterator]();
  assert.equal((await lines.next()).value, "ready");
  stage.play({ claude: [{ print: "news" }, { wait: "on" }, { end: 4 }] });
  assert.equal((await lines.next()).value, "news");
  program.stdin.write("go on\n");
  assert.deepEqual(await once(program, "close"), [4, null]);
});

test("a program without a scenario says so and fails", async () => {
  stage.play({ codex: [] });
  const program = start();
  assert.match(await text(program.stderr), /no scenario/);
  assert.equal(program.exitCode ?? (await once(program, "close"))[0], 1);
});
