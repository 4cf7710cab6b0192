/** Kills the whole app at random moments of its use, and compares what the next start holds with what was promised. */
import assert from "node:assert/strict";
import { execFileSync } from "node:child_process";
import { once } from "node:events";
import { mkdirSync, readdirSync, readFileSync, writeFileSync } from "node:fs";
import { delimiter, dirname, join } from "node:path";
import { createInterface } from "node:readline";
import type { Computer } from "../app.ts";
import { seededRandom } from "../random.ts";
import { until } from "../until.ts";
import type { Holdings, Word } from "./life.ts";

/** The share of the lives that end while the app still starts. */
const EARLY_SHARE = 0.2;
const LONGEST_START_MS = 4000;
const LONGEST_LIFE_MS = 12_000;

/** What is said in each meeting. */
export const HEARD = "Good morning.";

const WORK = [
  { shell: "tamsel-plan set 'Look around' Begin End > /dev/null && echo Planned." },
  { tool: "Read", input: { file_path: "notes.txt" } },
  {
    shell: `k=job-$(date +%s%N); tamsel-job start --key $k --verify true --command 'sleep 0.2' > /dev/null && echo Started $k.`,
  },
];

export interface Toll {
  kills: number;
  /** How many things the window had shown as saved. */
  promised: number;
  /**
   * Each thing that was lost, with what it should be and what it was. Also each message that was sent or told
   * twice.
   */
  lost: string[];
  /** Files that a start could not read and set aside, and lines of the log that tell of a fault. */
  faults: string[];
}

export async function killAgainAndAgain(computer: Computer, kills: number, seed: number): Promise<Toll> {
  const random = seededRandom(seed);
  const programs = join(computer.home, "programs");
  mkdirSync(programs, { recursive: true });
  // Stands for the user's browser. It only saves the address, and `life.ts` answers there in the user's
  // place.
  writeFileSync(join(programs, "xdg-open"), `#!/bin/sh\nprintf %s "$1" > "$TAMSEL_OPENED"\n`, {
    mode: 0o755,
  });
  const PATH = [programs, computer.stage.env.PATH].join(delimiter);
  computer.stage.play({ claude: { replies: { "Plan it and begin": WORK } } });
  const lines = [{ speaker: "You", text: HEARD, atMs: 0, lastsMs: 100 }];
  computer.backend.play({ call: { app: "", label: "", lines } });
  /**
   * The values that each thing may have at the next start. One that was never shown as saved may also be
   * missing.
   */
  const allowed = new Map<string, Set<string | undefined>>();
  const lost: string[] = [];
  let promised = 0;
  let atStart: Holdings = {};

  function compare(holds: Holdings): void {
    atStart = holds;
    lost.push(...Object.keys(holds).filter((name) => name.startsWith("twice: ")));
    for (const [name, values] of allowed) {
      const value = name.startsWith("chat ") && holds[name] ? "here" : holds[name] || undefined;
      if (!values.has(value)) lost.push(`${name}: ${[...values].join(" or ")}, but was ${value}`);
      // What was cut off may still come, such as the plan with the report on its job.
      const isToCome = value === undefined && values.has(value);
      if (!isToCome) allowed.set(name, new Set([value]));
    }
  }

  function hear(word: Word): void {
    if ("failed" in word) throw new Error(word.failed);
    if ("holds" in word) compare(word.holds);
    if ("tries" in word) {
      const [name, value] = word.tries;
      allowed.set(name, (allowed.get(name) ?? new Set([atStart[name] || undefined])).add(value));
    }
    if ("saved" in word) {
      const [name, value] = word.saved;
      allowed.set(name, new Set([value]));
      promised += 1;
    }
  }

  /** Runs the app once. Without a kill it ends as soon as the window has told what it holds. */
  async function live(number: number, killed: boolean): Promise<void> {
    const diesEarly = killed && random.next() < EARLY_SHARE;
    const lifeMs = random.below(diesEarly ? LONGEST_START_MS : LONGEST_LIFE_MS);
    const app = computer.spawn(
      { PATH, TAMSEL_LIFE: String(number), TAMSEL_OPENED: join(programs, "opened") },
      join(import.meta.dirname, "life.ts"),
    );
    const ended = once(app, "exit");
    const end = () => app.kill("SIGKILL");
    if (diesEarly) setTimeout(end, lifeMs);
    for await (const line of createInterface({ input: app.stdout! })) {
      // Other lines are the app's own output.
      if (!line.startsWith("{")) continue;
      const word: Word = JSON.parse(line);
      hear(word);
      if ("holds" in word && !diesEarly) setTimeout(end, killed ? lifeMs : 0);
    }
    await ended;
    await until(() => {
      assert.deepEqual(processesOf(computer), []);
      return true;
    }, "the end of all that it had started");
  }

  for (let kill = 0; kill < kills; kill++) await live(seed * 1000 + kill, true);
  await live(0, false);

  const files = readdirSync(computer.home, { recursive: true }).map(String);
  const aside = files.filter((file) => file.includes(".damaged-"));
  const complaints = computer.log().match(/.*\[(?:error|fatal|pages)\].*/g) ?? [];
  return { kills, promised, lost, faults: [...aside, ...complaints] };
}

/**
 * The processes that the app has started and that still run, each with its arguments. A stand-in is known by its variables,
 * and not by the id in its log: the system soon gives that of an ended one to another program.
 */
function processesOf({ home }: Computer): string[] {
  const folder = dirname(home);
  return execFileSync("ps", ["-Ao", "pid=,stat=,args="], { encoding: "utf8", maxBuffer: 1e8 })
    .split("\n")
    .filter((line) => {
      const [pid = "", state = ""] = line.trim().split(/\s+/);
      const isOurs =
        line.includes(folder) || (line.includes("/stand-ins") && variablesOf(pid).includes(folder));
      return isOurs && !state.startsWith("Z");
    });
}

function variablesOf(pid: string): string {
  try {
    return readFileSync(`/proc/${pid}/environ`, "utf8");
  } catch {
    // It has just ended.
    return "";
  }
}
