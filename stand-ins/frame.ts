/**
 * A stand-in is a small program in the place of an outside one: one that this computer lacks, or that a test
 * must not really call.
 *
 * - To add one, add `programs/<name>.ts`. Its launcher, called `<name>`, comes by itself (`launchers.ts`):
 *   a test always finds it. `npm start` offers only Claude's, where the real program is missing.
 * - What it does is a scenario, the JSON file that TAMSEL_STAND_IN_SCENARIO names, with each program's steps:
 *   {"claude": [{"wait": "hello"}, {"print": {"type": "result"}}, {"end": 0}]}
 *   When the file changes, a stand-in that waits goes on with the first step it has there then. So a test can
 *   steer a program that runs. An agent CLI also takes a script of whole turns: see `agent-cli/script.ts`.
 * - What it was given it adds to the file that TAMSEL_STAND_IN_LOG names, one JSON record a line.
 * - Tests use neither file themselves: `stage.ts` writes the one and reads the other.
 */
import { createHash } from "node:crypto";
import { EventEmitter, once } from "node:events";
import { appendFileSync, existsSync, readFileSync, watch, writeFileSync } from "node:fs";
import { basename, dirname } from "node:path";
import { createInterface } from "node:readline";

export type Step =
  /** A line on the output; a record is printed as JSON. */
  | { print: string | object }
  /** A line on the error output. */
  | { error: string }
  /** Takes input lines up to one that holds this text. The program ends when its input does. */
  | { wait: string }
  /** Ends with this code. Without it the program ends with 0 after its last step. */
  | { end: number };

/** What a program was started with. */
export interface Start {
  arguments: string[];
  folder: string;
  variables: Record<string, string>;
}

export type LogRecord = { program: string; pid: number } & ({ start: Start } | { input: string });

/** The key in a scenario, beside the programs, that tells how many scenarios the test has played so far. */
export const TAKE = "#";

const program = basename(process.argv[1] ?? "", ".ts");
const scenarioFile = process.env.TAMSEL_STAND_IN_SCENARIO;

/** Every stand-in begins with this. Of its variables it logs the named ones that are set. */
export function begin({ variables }: { variables: string[] }): string[] {
  const given = variables.flatMap((name) => {
    const value = process.env[name];
    return value === undefined ? [] : [[name, isSecret(name) ? fingerprint(value) : value]];
  });
  const words = process.argv.slice(2);
  log({ start: { arguments: words, folder: process.cwd(), variables: Object.fromEntries(given) } });
  return words;
}

/** Does what the scenario says, to its end. */
export async function playScenario(): Promise<void> {
  if (!Array.isArray(scenarioPart())) {
    console.error(`This is a stand-in for ${program}, and no scenario says what it does.`);
    process.exitCode = 1;
    return;
  }

  const lines: string[] = [];
  let inputEnded = false;
  const news = new EventEmitter();
  const input = createInterface({ input: process.stdin });
  input.on("line", (line) => {
    log({ input: line });
    lines.push(line);
    news.emit("news");
  });
  input.on("close", () => {
    inputEnded = true;
    news.emit("news");
  });
  // This watches the folder, because a file that is replaced takes its watcher along.
  const changes = watch(dirname(scenarioFile!), () => news.emit("news"));

  process.exitCode = await play();
  changes.close();
  input.close();
  process.stdin.destroy();

  async function play(): Promise<number> {
    let scenario: string | undefined;
    let steps: Step[] = [];
    for (;;) {
      const current = readSteps();
      if (current !== scenario) {
        scenario = current;
        steps = JSON.parse(current ?? "[]");
      }
      const step = steps[0];
      if (!step) return 0;
      if ("end" in step) return step.end;
      if ("wait" in step && !takeLine(step.wait)) {
        if (inputEnded) return 0;
        await once(news, "news");
        continue;
      }
      if ("print" in step)
        console.log(typeof step.print === "string" ? step.print : JSON.stringify(step.print));
      if ("error" in step) console.error(step.error);
      steps.shift();
    }
  }

  function takeLine(text: string): boolean {
    while (lines.length > 0) if (lines.shift()!.includes(text)) return true;
    return false;
  }
}

function readSteps(): string | undefined {
  return JSON.stringify(scenarioPart());
}

/** Whether a test runs this program, and not a person. */
export function isStaged(): boolean {
  return Boolean(scenarioFile);
}

/** This program's part of the scenario as it is now. */
export function scenarioPart(): unknown {
  return readScenario()[program];
}

/** True for only one of all the program's runs, until the test plays a new scenario. */
export function claim(what: string): boolean {
  try {
    writeFileSync(`${scenarioFile}.${readScenario()[TAKE]}.${program}.${what}`, "", { flag: "wx" });
    return true;
  } catch {
    return false;
  }
}

export function isReleased(gate: string): boolean {
  return existsSync(gateFile(scenarioFile ?? "", gate));
}

export function gateFile(scenario: string, gate: string): string {
  return `${scenario}.gate-${encodeURIComponent(gate)}`;
}

function readScenario(): Record<string, unknown> {
  return scenarioFile ? JSON.parse(readFileSync(scenarioFile, "utf8")) : {};
}

/** Stands for a secret in the log, so that a test can tell which one a program got. */
export function fingerprint(secret: string): string {
  return `secret ${createHash("sha256").update(secret).digest("hex").slice(0, 12)}`;
}

function isSecret(variable: string): boolean {
  return /key|token|secret|password|credential|auth/i.test(variable);
}

export function log(record: { start: Start } | { input: string }): void {
  const file = process.env.TAMSEL_STAND_IN_LOG;
  const entry: LogRecord = { program, pid: process.pid, ...record };
  if (file) appendFileSync(file, `${JSON.stringify(entry)}\n`);
}
