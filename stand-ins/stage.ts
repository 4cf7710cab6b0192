/** A test's side of the stand-ins: variables for the app, the programs' scenario, and what they were given. */
import {
  existsSync,
  mkdirSync,
  mkdtempSync,
  readFileSync,
  realpathSync,
  renameSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from "node:fs";
import { tmpdir } from "node:os";
import { delimiter, join } from "node:path";
import { shellQuote } from "../src/main/clis/launch/posix-line.ts";
import type { AgentScript } from "./agent-cli/script.ts";
import { gateFile, type LogRecord, type Start, type Step, TAKE } from "./frame.ts";
import { makeLaunchers, makeLaunchersOf } from "./launchers.ts";

/** One run of a program. */
export interface Call extends Start {
  input: string[];
}

export interface Stage {
  /**
   * Variables that are laid over the process's own. HOME is a fresh folder, stand-ins come before this
   * computer's programs, and its keychain is out of reach.
   */
  readonly env: Record<string, string>;
  /**
   * Sets what each program does, by its name. Programs that already run go on with their new part, and a
   * script's turns begin anew.
   */
  play(scenario: Record<string, Step[] | AgentScript>): void;
  /** Lets every `until` of that name pass, from now on. */
  release(gate: string): void;
  /** Every run of a program so far, oldest first. */
  calls(program: string): Call[];
  /** The process id of each of these runs. */
  pids(program: string): number[];
  close(): void;
}

export interface StageOptions {
  /** The folder in which the stage makes its own. */
  parent?: string;
  /** The name of the home folder. */
  home?: string;
  /** The end of the user's start-up file. */
  profile?: string;
  /** Folders of the home that are links to a place outside it. */
  links?: readonly string[];
}

/** Without `only`, every stand-in is on the PATH. */
export function openStage(
  only?: readonly string[],
  { parent = tmpdir(), home: name = "home", profile = "", links = [] }: StageOptions = {},
): Stage {
  const folder = realpathSync(mkdtempSync(join(parent, "tamsel-stage-")));
  const home = join(folder, name);
  const scenario = join(folder, "scenario.json");
  const log = join(folder, "log.jsonl");
  const launchers = only ? makeLaunchersOf(only) : makeLaunchers();
  let takes = 0;
  mkdirSync(home);
  for (const link of links) {
    const target = join(folder, `Daten (${link})`);
    mkdirSync(target);
    symlinkSync(target, join(home, link), "junction");
  }
  // A login shell sets PATH anew before it reads this.
  writeFileSync(join(home, ".profile"), `PATH=${shellQuote(launchers)}:"$PATH"\n${profile}`);
  writeFileSync(scenario, "{}");

  function callsByPid(program: string): Map<number, Call> {
    const calls = new Map<number, Call>();
    for (const line of existsSync(log) ? readFileSync(log, "utf8").trimEnd().split("\n") : []) {
      const record: LogRecord = JSON.parse(line);
      if (record.program !== program) continue;
      if ("start" in record) calls.set(record.pid, { ...record.start, input: [] });
      else calls.get(record.pid)!.input.push(record.input);
    }
    return calls;
  }

  return {
    env: {
      HOME: home,
      SHELL: "/bin/sh",
      PATH: [launchers, process.env.PATH].join(delimiter),
      TAMSEL_SYSTEM_VAULT: "off",
      TAMSEL_STAND_IN_SCENARIO: scenario,
      TAMSEL_STAND_IN_LOG: log,
    },
    play(steps) {
      writeFileSync(`${scenario}.new`, JSON.stringify({ ...steps, [TAKE]: ++takes }));
      renameSync(`${scenario}.new`, scenario);
    },
    release: (gate) => writeFileSync(gateFile(scenario, gate), ""),
    calls: (program) => [...callsByPid(program).values()],
    pids: (program) => [...callsByPid(program).keys()],
    close: () => rmSync(folder, { recursive: true, force: true }),
  };
}
