/** Plays the dictation backend program: requests on descriptor 0; answers, events and heartbeats on descriptor 3. */
import { writeSync } from "node:fs";
import type { BackendEvent } from "../../src/common/contract/records/backend.ts";
import { eachLine } from "../../src/main/base/files/lines.ts";
import { begin, log } from "../frame.ts";
import { createRoutes } from "./routes.ts";
import { type BackendScenario, followScenario } from "./scenario.ts";
import { transcribeOne } from "./transcribe-one.ts";

const PIPE = 3;
const HEARTBEAT_MS = 3000;
const GARBAGE =
  '\n   \nnot json\n42\nnull\n{"t":"res","id":\n{"t":"event"}\n{"t":"res","id":-1,"status":200}\n\u0000\ufffd\n';

begin({
  variables: Object.keys(process.env).filter((name) => /^(ZP_|TAMSEL_(AGY_|DICTATION|LOG_DIR))/.test(name)),
});

if (process.argv.includes("--transcribe")) transcribeOne(process.argv);

const routes = createRoutes({ emit, scenario: () => scenario() });
let writesGarbage = false;
let heartbeat: NodeJS.Timeout | undefined;
let ending: NodeJS.Timeout | undefined;

process.on("SIGTERM", () => scenario().ignoreTerminate || process.exit(0));
// Ctrl+C reaches all programs in the terminal. But the app ends this one itself, in its turn.
process.on("SIGINT", () => {});
const scenario = followScenario(play);
eachLine(process.stdin, serve);
process.stdin.on("close", () => process.exit(0));
console.log("A stand-in plays the backend: it hears no microphone.");

function play(played: BackendScenario): void {
  const { heartbeatMs = HEARTBEAT_MS, garbage = false, events = [], end } = played;
  writesGarbage = garbage;
  clearInterval(heartbeat);
  clearTimeout(ending);
  if (heartbeatMs > 0) {
    send({ t: "heartbeat" });
    heartbeat = setInterval(send, heartbeatMs, { t: "heartbeat" });
  }
  events.forEach(emit);
  routes.play(played);
  if (end) {
    ending = setTimeout(
      () => ("code" in end ? process.exit(end.code) : process.kill(process.pid, end.signal)),
      end.afterMs,
    );
  }
}

function serve(line: string): void {
  log({ input: line });
  const { id, method, path, body } = JSON.parse(line);
  const { pathname, searchParams } = new URL(path, "http://backend");
  const route = `${method} ${pathname}`;
  const { answers, answerAfterMs } = scenario();
  const result = answers?.[route] ?? routes.answer(route, searchParams, body);
  if (result === "never" || answerAfterMs === "never") return;

  const answer = { t: "res", id, ...result };
  if (answerAfterMs) setTimeout(send, answerAfterMs, answer);
  else send(answer);
}

function emit(event: BackendEvent): void {
  send({ t: "event", event });
}

function send(message: object): void {
  const line = Buffer.from(`${JSON.stringify(message)}\n`);
  const middle = Math.floor(line.length / 2);
  const pieces = writesGarbage
    ? [Buffer.from(GARBAGE), line.subarray(0, middle), line.subarray(middle)]
    : [line];
  for (const piece of pieces) writeSync(PIPE, piece);
}
