/** Which flags the installed CLIs know. An older version refuses to start with a flag that a newer one needs. */
import { statSync } from "node:fs";
import { runGuarded } from "../../base/programs/orphan-guard.ts";
import type { Environment } from "../../base/system.ts";
import type { AgentShell } from "../../clis/launch/index.ts";

type HelpShell = Pick<AgentShell, "home" | "launchFor" | "runEnv" | "resolveExecutable">;

const HELP_LIMITS = { timeoutMs: 15_000 };

export class CliHelp {
  readonly #shell: HelpShell;
  /** What was asked, by program and the time of its last change: one that was updated is asked again. */
  readonly #asked = new Map<string, Promise<string[]>>();

  constructor(shell: HelpShell) {
    this.#shell = shell;
  }

  /** The flags in the help of the program that a run with these variables would start. None when it doesn't answer. */
  async flagsOf(command: string, own: Environment): Promise<string[]> {
    const program = this.#shell.resolveExecutable(command, this.#shell.runEnv(own).PATH);
    const key = `${program} ${statSync(program, { throwIfNoEntry: false })?.mtimeMs}`;
    const flags = this.#asked.get(key) ?? (program ? this.#ask(command, own) : Promise.resolve([]));
    this.#asked.set(key, flags);
    if ((await flags).length === 0) this.#asked.delete(key);
    return flags;
  }

  async #ask(command: string, own: Environment): Promise<string[]> {
    const launch = this.#shell.launchFor(command, ["--help"], own);
    if (!launch.ok) return [];
    const { stdout } = await runGuarded({ ...launch, cwd: this.#shell.home }, HELP_LIMITS);
    return stdout.match(/--[\w-]+/g) ?? [];
  }
}
