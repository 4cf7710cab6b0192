import assert from "node:assert/strict";
import { spawn } from "node:child_process";
import { once } from "node:events";
import { connect } from "node:net";
import { join } from "node:path";
import { createInterface } from "node:readline";
import { type TestContext, test } from "node:test";
import { setImmediate } from "node:timers/promises";
import type { AgentScript } from "../../../../stand-ins/agent-cli/script.ts";
import { openStage } from "../../../../stand-ins/stage.ts";
import { PATIENCE_MS } from "../../../../test/patience.ts";
import { until } from "../../../../test/until.ts";
import type { Os } from "../../../platform/desktop.ts";
import { createAgentShell } from "../../clis/index.ts";
import { isIdle, promptText } from "./agy-screen.ts";
import { type AgySpeechOptions, createAgySpeech } from "./agy-speech.ts";
import { floatToPcm } from "./pcm.ts";
import { isFromProcess } from "./socket-owner.ts";
import { tone } from "./sound.fixture.ts";

function stageAgy(t: TestContext, agy: AgentScript) {
  const stage = openStage(["agy"]);
  const running: { close(): Promise<unknown> }[] = [];
  t.after(async () => {
    await Promise.all(running.map((speech) => speech.close()));
    stage.close();
  });
  stage.play({ agy });
  const env = { ...process.env, ...stage.env };
  const executable = createAgentShell({ env }).resolveExecutable("agy", stage.env.PATH);
  const cwd = join(stage.env.HOME!, "agy-dictation");
  const heard = () => stage.calls("agy").flatMap(({ input }) => input);
  return { stage, env, executable, cwd, heard, running };
}

async function openSpeech(t: TestContext, agy: AgentScript, changes: Partial<AgySpeechOptions> = {}) {
  const staged = stageAgy(t, agy);
  const { env, executable, cwd } = staged;
  const speech = createAgySpeech({
    executable,
    cwd,
    env: { ...env, ANTIGRAVITY_MIC: "elsewhere:1" },
    // Longer than the usual limit, which is for users: a busy test computer needs more time.
    timeoutMs: PATIENCE_MS,
    ...changes,
  });
  staged.running.push(speech);
  const partials: string[] = [];
  speech.onPartial((text) => partials.push(text));
  return { ...staged, speech, partials };
}

test("agy hears the app's sound, and its words are read off the screen and never sent", async (t) => {
  const { speech, partials, heard } = await openSpeech(t, { dictations: ["open the door please", "again"] });
  await speech.open();
  await speech.start();
  await assert.rejects(speech.start(), /already running/);
  for (let block = 0; block < 10; block++) speech.append(tone(50));
  await until(() => partials.includes("open the door"));
  assert.equal(await speech.finish(), "open the door please");
  assert.throws(() => speech.append(tone(10)), /No agy dictation is active/);

  // The same agy, whose line still shows the last words.
  await speech.start();
  speech.append(tone(200, { hertz: 800 }));
  await until(() => partials.at(-1) === "again");
  assert.equal(await speech.finish(), "again");
  assert.deepEqual(heard(), ["heard 0.5 s at 440 Hz", "heard 0.2 s at 800 Hz"]);
});

test("an agy that fetches the microphone as it starts is heard all the same", async (t) => {
  const { speech, heard } = await openSpeech(t, { dictations: ["hello"], connectsEarly: true });
  await speech.open();
  await speech.start();
  speech.append(tone(200));
  assert.equal(await speech.finish(), "hello");
  assert.deepEqual(heard(), ["heard 0.2 s at 440 Hz"]);
});

test("a cancel while agy turns its microphone on never meets the next dictation", async (t) => {
  const { speech, heard } = await openSpeech(t, { dictations: ["dropped", "kept"] });
  await speech.open();
  const first = speech.start();
  const cancelled = speech.cancel();
  const second = speech.start();
  await Promise.all([first, cancelled, second]);
  speech.append(tone(200));
  assert.equal(await speech.finish(), "kept");
  assert.equal(heard().length, 1);
});

test("another program that connects first is given none of the user's voice", async (t) => {
  const { stage, speech } = await openSpeech(t, { dictations: ["a secret"] });
  await speech.open();
  const port = Number(stage.calls("agy")[0]!.variables.ANTIGRAVITY_MIC!.split(":")[1]);
  const listenIn = async () => {
    const socket = connect(port, "127.0.0.1").on("error", () => {});
    let bytes = 0;
    socket.on("data", (piece) => {
      bytes += piece.length;
    });
    await once(socket, "close");
    return bytes;
  };
  assert.equal(await listenIn(), 0);
  const started = speech.start();
  const spies = [listenIn(), listenIn()];
  await started;
  speech.append(tone(300));
  assert.deepEqual(await Promise.all([...spies, listenIn()]), [0, 0, 0]);
  assert.equal(await speech.finish(), "a secret");
});

test("an agy that is missing, ends or is closed says so, and leaves nothing running", async (t) => {
  const missing = await openSpeech(t, {}, { executable: "/nowhere/agy" });
  await assert.rejects(missing.speech.open(), /agy stopped. Check its installation and sign-in./);

  const { stage, speech } = await openSpeech(t, { dictations: ["x"] });
  await speech.open();
  await speech.start();
  const failed = new Promise<Error>((resolve) => void speech.onFailed(resolve));
  process.kill(stage.pids("agy")[0]!, "SIGKILL");
  assert.match((await failed).message, /agy stopped/);
  await assert.rejects(speech.finish(), /agy stopped/);

  const closed = await openSpeech(t, {});
  const opening = closed.speech.open();
  const end = closed.speech.close();
  await assert.rejects(opening, /Speech connection closed./);
  await end;
});

test("sound that agy doesn't take for 30 seconds is an error, and not lost in silence", async (t) => {
  const { stage, speech } = await openSpeech(t, { dictations: ["x"] });
  await speech.open();
  const agy = stage.pids("agy")[0]!;
  process.kill(agy, "SIGSTOP");
  const started = assert.rejects(speech.start(), /not accepting audio/);
  await setImmediate();
  for (let second = 0; second < 30; second++) speech.append(tone(1000));
  assert.throws(() => speech.append(tone(1)), /agy is not accepting audio. Please try again./);
  await started;
  process.kill(agy, "SIGCONT");
});

const BORDER = "─".repeat(20);

test("only what stands under the input says whether agy is busy", () => {
  const screen = (input: string, status: string) => `agy\n${BORDER}\n${input}\n${BORDER}\n${status}`;
  for (const [shown, idle, text] of [
    [screen("> ", "? for shortcuts"), true, ""],
    [screen("> Recording a song", "? for shortcuts"), true, "Recording a song"],
    [screen("> so far", "● Recording"), false, "so far"],
    [screen("> one\n  two  words\n  three", "ready"), true, "one two words three"],
    [screen("> done", "\n \n"), false, "done"],
    [`> top\n${BORDER}\nready`, false, "top"],
    ["no input line", false, ""],
  ] as const)
    assert.deepEqual([isIdle(shown), promptText(shown)], [idle, text], shown);
});

test("a page's samples become 16-bit ones, or are refused", () => {
  const pcm = floatToPcm(new Uint8Array(Float32Array.of(1.5, -2, 0.5, -0.5, 0).buffer));
  assert.deepEqual(
    [0, 1, 2, 3, 4].map((at) => pcm.readInt16LE(at * 2)),
    [32_767, -32_767, 16_384, -16_383, 0],
  );
  assert.throws(() => floatToPcm(new Uint8Array(6)), /complete float32/);
  assert.throws(() => floatToPcm(new Uint8Array(Float32Array.of(Number.NaN).buffer)), /invalid sample/);
});

test("on a Mac and on Windows too, a connection belongs to agy only when it comes from it or from below it", async () => {
  const socket = { remotePort: 5001, localPort: 7000 } as never;
  const netstat =
    "  TCP    127.0.0.1:7000    127.0.0.1:5001    HERGESTELLT    9\r\n  TCP    127.0.0.1:5001    127.0.0.1:7000    HERGESTELLT    42\r\n";
  const lsof = "p9\nf7\nn127.0.0.1:7000->127.0.0.1:5001\np42\nf3\nn127.0.0.1:5001->127.0.0.1:7000\n";
  // The process 39 has ended, and its id is a younger one's now.
  const aged = "42 41 1700000000003\r\n41 40 1700000000002\r\n40 39 1700000000001\r\n39 1 1700000000009\r\n";
  for (const [os, connections, parents] of [
    ["win32", netstat, aged],
    ["darwin", lsof, " 42 41\n 41 40\n 9 1\n"],
  ] as const) {
    const ask = (root: number, stdout: string = connections) =>
      isFromProcess(socket, root, {
        os: os as Os,
        env: {},
        run: async ({ command }) => ({
          ok: true,
          code: 0,
          stderr: "",
          stdout: /NETSTAT|lsof/.test(command) ? stdout : parents,
        }),
      });
    assert.deepEqual(
      [await ask(42), await ask(40), await ask(39), await ask(9), await ask(42, "")],
      [true, true, false, false, false],
      os,
    );
  }
});

test("the backend program dictates through a process of its own", async (t) => {
  const { env, executable, cwd } = stageAgy(t, { dictations: ["probe", "hello from agy"] });
  const worker = spawn(process.execPath, [join(import.meta.dirname, "agy-speech-worker.ts")], {
    env: { ...env, TAMSEL_AGY_BIN: executable, TAMSEL_AGY_CWD: cwd },
    stdio: ["pipe", "pipe", "inherit"],
  });
  const ended = once(worker, "exit");
  const lines = createInterface({ input: worker.stdout })[Symbol.asyncIterator]();
  const next = async () => JSON.parse((await lines.next()).value ?? "null");
  const send = (...commands: object[]) => {
    for (const command of commands) worker.stdin.write(`${JSON.stringify(command)}\n`);
  };
  const { type, ...ready } = await next();
  assert.equal(type, "ready");

  const floats = new Float32Array(8000).map((_, at) => Math.sin((at * Math.PI) / 20) / 2);
  worker.stdin.write("no json\n");
  send(
    { type: "status", id: 7 },
    { type: "cancel", session: "tap" },
    { type: "start", session: "one" },
    { type: "audio", session: "one", audio: Buffer.from(floats.buffer).toString("base64") },
    { type: "finish", session: "one" },
  );
  assert.deepEqual(await next(), { type: "fatal", error: "Invalid speech request." });
  assert.deepEqual(await next(), { type: "status", id: 7, ...ready });
  assert.deepEqual(await next(), { type: "cancelled", session: "tap" });
  assert.deepEqual(await next(), { type: "started", session: "one" });
  let answer = await next();
  while (answer.type === "partial") answer = await next();
  assert.deepEqual(answer, {
    type: "final",
    session: "one",
    text: "hello from agy",
    source: "agy",
    language_rejected: false,
  });
  send({ type: "audio", session: "one", audio: "" });
  const error = "Dictation session is no longer active.";
  assert.deepEqual(await next(), { type: "error", session: "one", error });
  assert.deepEqual(await next(), { type: "fatal", error });
  assert.deepEqual(await ended, [1, null]);
});
