/** An agent CLI over plain pipes. Its caller hears when a login has spent its limit, and can go on with another. */
import { type ChildProcessWithoutNullStreams, spawn } from "node:child_process";
import { EventEmitter } from "node:events";
import { type AgentCli, CLI_FACTS } from "../../common/rules/clis/agent-clis.ts";
import { guardAgent } from "../base/programs/orphan-guard.ts";
import { stopChild } from "../base/programs/process-group.ts";
import { type Environment, envIn } from "../base/system.ts";
import { stripInheritedAgentSession } from "../clis/index.ts";
import { isQuotaError } from "../turns/index.ts";
import type { SessionHost } from "./terminal-session.ts";

interface Login {
  cli: AgentCli;
  configDir: string;
}

interface AgentRun {
  command: string;
  args?: readonly string[];
  cwd: string;
  /** Laid over the app's own variables. */
  env?: Environment;
  login?: Login;
}

interface AgentProcessEvents {
  spawned: [{ pid: number | undefined }];
  stdout: [text: string];
  stderr: [text: string];
  "quota-error": [{ text: string; login: Login | undefined }];
  sent: [text: string];
  exit: [{ code: number | null; signal: NodeJS.Signals | null }];
  /** The process could not be started, or not be signalled. */
  error: [Error];
}

export class AgentProcess extends EventEmitter<AgentProcessEvents> {
  isAlive = false;
  /** All that the process has printed. */
  readonly printed = { stdout: "", stderr: "" };
  readonly #host: Pick<SessionHost, "os" | "env">;
  readonly #run: AgentRun;
  #child: ChildProcessWithoutNullStreams | undefined;

  constructor(host: Pick<SessionHost, "os" | "env">, run: AgentRun) {
    super();
    this.#host = host;
    this.#run = run;
  }

  /** False when the system refuses at once. That a program is missing is told later, as an `error`. */
  start(): boolean {
    const { command, args = [], cwd, login } = this.#run;
    const env = {
      ...stripInheritedAgentSession(this.#host.env),
      ...this.#run.env,
      ...(login && { [CLI_FACTS[login.cli].loginVariable]: login.configDir }),
    };
    try {
      // The process leads a group of its own, so that it can be ended with all that it has started.
      const detached = this.#host.os !== "win32";
      const child = spawn(command, args, { cwd, env: envIn(env, cwd), detached, windowsHide: true });
      guardAgent(child);
      this.#child = child;
      this.isAlive = true;
      this.#follow(child);
      this.emit("spawned", { pid: child.pid });
    } catch (error) {
      this.isAlive = false;
      this.emit("error", error as Error);
    }
    return this.isAlive;
  }

  /** Writes the text as one line. */
  send(text: string): void {
    const input = this.#child?.stdin;
    if (!this.isAlive || !input?.writable) throw new Error("The agent has ended, or takes no more input.");
    input.write(text.endsWith("\n") ? text : `${text}\n`);
    this.emit("sent", text);
  }

  kill(signal: NodeJS.Signals = "SIGTERM"): void {
    if (this.isAlive && this.#child) stopChild(this.#child, signal);
    this.isAlive = false;
  }

  #follow(child: ChildProcessWithoutNullStreams): void {
    for (const stream of ["stdout", "stderr"] as const)
      child[stream].setEncoding("utf8").on("data", (text: string) => {
        this.printed[stream] += text;
        this.emit(stream, text);
        if (isQuotaError(text)) this.emit("quota-error", { text, login: this.#run.login });
      });
    // An error of the input needs no answer: it comes with the process's end, which is told.
    child.stdin.on("error", () => {});
    child.on("error", (error) => {
      this.isAlive = false;
      this.emit("error", error);
    });
    child.on("close", (code, signal) => {
      this.isAlive = false;
      this.emit("exit", { code, signal });
    });
  }
}
