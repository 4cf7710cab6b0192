/** agy's speech for the backend program, which starts this as a process of its own and talks to it in lines of JSON. */
import { createInterface } from "node:readline";
import { isFields, parseJson, textOf } from "../../../common/rules/loose-json.ts";
import { messageOf } from "../../base/thrown.ts";
import { createAgySpeech } from "./agy-speech.ts";
import { floatToPcm } from "./pcm.ts";

/** What the backend program is told of the engine. agy itself reports none of it. */
const READY = {
  available: true,
  usable: true,
  assets_installed: true,
  locale_supported: true,
  locale: "en-US",
};

const { TAMSEL_AGY_BIN = "", TAMSEL_AGY_CWD = "" } = process.env;
const speech = createAgySpeech({
  executable: TAMSEL_AGY_BIN,
  cwd: TAMSEL_AGY_CWD,
  env: process.env,
});
/** The backend's name for the dictation that runs. */
let session = "";
/** A command that waits for agy must not be overtaken by the next one. */
let last: Promise<unknown> = Promise.resolve();

speech.onPartial((text) => session && tell("partial", { session, text }));
speech.onFailed(({ message }) => tell("fatal", { error: message }));
for (const signal of ["SIGTERM", "SIGINT"] as const) process.on(signal, () => end(0));

try {
  await speech.open();
  await speech.probe();
  tell("ready", READY);
  const lines = createInterface({ input: process.stdin });
  lines.on("line", (line) => {
    last = last.then(() => obey(line));
  });
  lines.on("close", () => end(0));
} catch (error) {
  await give(error);
}

async function obey(line: string): Promise<void> {
  const command = parseJson(line);
  if (!isFields(command)) return tell("fatal", { error: "Invalid speech request." });
  try {
    await run(textOf(command.type), command);
  } catch (error) {
    tell("error", { session: command.session, error: messageOf(error) });
    await give(error);
  }
}

async function run(type: string, command: Record<string, unknown>): Promise<void> {
  const named = textOf(command.session);
  if (type === "warm") return;
  if (type === "status") return tell("status", { id: command.id, ...READY });
  if (type === "shutdown") return end(0);
  if (type === "start") {
    if (session) throw new Error("Finish the current dictation first.");
    session = named;
    await speech.start();
    return tell("started", { session });
  }
  // A tap can cancel a dictation that never began.
  if (type === "cancel" && !session) return tell("cancelled", { session: named });
  if (!session || named !== session) throw new Error("Dictation session is no longer active.");

  if (type === "audio") speech.append(floatToPcm(Buffer.from(textOf(command.audio), "base64")));
  if (type === "finish") {
    const text = await speech.finish();
    tell("final", { session, text, source: "agy", language_rejected: false });
    session = "";
  }
  if (type === "cancel") {
    await speech.cancel();
    tell("cancelled", { session });
    session = "";
  }
}

function tell(type: string, fields: object): void {
  console.log(JSON.stringify({ type, ...fields }));
}

async function give(error: unknown): Promise<void> {
  tell("fatal", { error: messageOf(error) });
  await end(1);
}

async function end(code: number): Promise<void> {
  await speech.close();
  process.exit(code);
}
