/** Plays a script's actions. How each is worded is up to the CLI's `Voice`. */
import { spawn, spawnSync } from "node:child_process";
import { mkdirSync, readFileSync, writeFileSync, writeSync } from "node:fs";
import { dirname, resolve } from "node:path";
import { setImmediate, setTimeout } from "node:timers/promises";
import { type Action, type HelperAction, type Refusal, released, type ToolAction } from "./script.ts";

export interface Voice {
  /** Aborted by an interrupt. */
  signal: AbortSignal;
  fragment(channel: "text" | "thinking", piece: string): void;
  block(channel: "text" | "thinking", whole: string): void;
  /** Ends a block that an interrupt has cut off. */
  cutBlock(channel: "text" | "thinking", soFar: string): void;
  /** Announces the call, asks when it has to, and does the work when allowed. False when it was denied. */
  useTool(action: ToolAction, work: () => void): Promise<boolean>;
  runHelper(action: HelperAction): Promise<void>;
  retry(): void;
  fallBack(): void;
  /** Tells what leads up to the refusal, and returns the failure that ends the turn. */
  refuse(refusal: Refusal): Failure;
  standingPrompt(): string;
  /** From now on the CLI ignores interrupts. */
  goDeaf(): void;
  /** Reads the messages that were added to the turn meanwhile. Returns the actions that they call for. */
  readJoins(): Action[];
}

/** Ends a turn with the CLI's own error report. */
export class Failure extends Error {}

/** A CLI that can't even begin says so on its error output. */
export function exitOnFailure(error: unknown): never {
  if (!(error instanceof Failure)) throw error;
  console.error(error.message);
  process.exit(1);
}

const FOR_GOOD_MS = 2 ** 31 - 1;
const PIPES_HELD_MS = 8000;

export async function play(actions: readonly Action[], voice: Voice): Promise<void> {
  let rest = [...actions];
  for (let action = rest.shift(); action; action = rest.shift()) {
    rest = (await act(action, voice)) ?? rest;
    // Gives the process time to read its input.
    await setImmediate(undefined, { signal: voice.signal });
    // As with a model, a message that comes during the last step is too late for this turn.
    if (rest.length > 0) rest.push(...voice.readJoins());
  }
}

/** Returns the actions that take the place of the rest, if any. */
async function act(action: Action, voice: Voice): Promise<Action[] | undefined> {
  const { signal } = voice;
  if ("say" in action) await stream("text", action.say, action.paceMs, voice);
  else if ("think" in action) await stream("thinking", action.think, action.paceMs, voice);
  else if ("sayStandingPrompt" in action) voice.block("text", voice.standingPrompt());
  else if ("shell" in action) voice.block("text", printedBy(action.shell));
  else if ("helper" in action) await voice.runHelper(action);
  else if ("until" in action) await released(action.until, signal);
  else if ("pause" in action) await setTimeout(action.pause, undefined, { signal });
  else if ("hang" in action) await hang(action.hang, voice);
  else if ("retry" in action) voice.retry();
  else if ("fallBack" in action) voice.fallBack();
  else if ("fail" in action) throw new Failure(action.fail);
  else if ("refuse" in action) throw voice.refuse(action.refuse);
  else if ("exit" in action) await exit(action);
  else if ("print" in action) print(action.print);
  else if (!(await voice.useTool(action, () => changeFile(action)))) return action.ifDenied?.slice();
  return undefined;
}

export function print(output: object | string): void {
  process.stdout.write(typeof output === "string" ? output : `${JSON.stringify(output)}\n`);
}

/** Not Node's own line reader: that also cuts at the Unicode line separators, which a pasted text may hold. */
export async function* inputLines(): AsyncGenerator<string> {
  let carry = "";
  for await (const piece of process.stdin.setEncoding("utf8")) {
    const lines = `${carry}${piece}`.split("\n");
    carry = lines.pop() ?? "";
    yield* lines;
  }
}

async function stream(channel: "text" | "thinking", text: string | string[], paceMs = 0, voice: Voice) {
  const pieces = typeof text === "string" ? (text.match(/\s*\S+|\s+/g) ?? []) : text;
  let soFar = "";
  try {
    for (const piece of pieces) {
      soFar += piece;
      voice.fragment(channel, piece);
      if (paceMs > 0) await setTimeout(paceMs, undefined, { signal: voice.signal });
    }
  } catch (interrupt) {
    voice.cutBlock(channel, soFar);
    throw interrupt;
  }
  voice.block(channel, soFar);
}

function hang(how: true | "deaf", voice: Voice): Promise<void> {
  if (how === "deaf") {
    process.on("SIGTERM", () => {});
    voice.goDeaf();
  }
  return setTimeout(FOR_GOOD_MS, undefined, { signal: voice.signal });
}

async function exit({
  exit: code,
  stderr,
  leavePipesOpen,
}: Extract<Action, { exit: number }>): Promise<never> {
  if (leavePipesOpen) {
    spawn(process.execPath, ["-e", `setTimeout(() => {}, ${PIPES_HELD_MS})`], { stdio: "inherit" });
  }
  if (stderr) writeSync(2, `${stderr}\n`);
  await new Promise((flushed) => process.stdout.write("", flushed));
  process.exit(code);
}

function changeFile(action: ToolAction): void {
  if ("write" in action) {
    mkdirSync(dirname(resolve(action.write)), { recursive: true });
    writeFileSync(action.write, action.content);
  } else if ("edit" in action) {
    writeFileSync(
      action.edit,
      readFileSync(action.edit, "utf8").replace(action.old, () => action.new),
    );
  }
}

function printedBy(line: string): string {
  const { stdout, stderr } = spawnSync(line, { shell: true, encoding: "utf8" });
  return (stdout + stderr).trim();
}
