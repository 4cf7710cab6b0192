import type { ChildProcess } from "node:child_process";
import { existsSync } from "node:fs";
import { stripVTControlCharacters } from "node:util";
import { type AgentCli, CLI_FACTS } from "../../../common/rules/clis/agent-clis.ts";
import type { CancelTimer, Clock } from "../../base/clock.ts";
import { KILL_GRACE_MS } from "../../base/programs/process-group.ts";

const STDERR_TAIL = 65_536;
const FLOOD_CHARS = 16_384;
/** How long the pipes may stay open after the exit. A child of the CLI that inherited them would hold them for good. */
const DRAIN_MS = 3000;

interface ProcessSurroundings {
  clock: Clock;
  /** The folder that the process starts in. The error names it when it no longer exists. */
  cwd: string;
  /** Signals the process and all it started. */
  signal(child: ChildProcess, signal: NodeJS.Signals): void;
}

interface ProcessListener {
  line(text: string): void;
  /** Once, after the last line. */
  close(): void;
}

/** One CLI process: its output as lines, the tail of its error output, and an end that always comes, once. */
export class CliProcess {
  stderr = "";
  /** Null while it runs, and when a signal ended it. */
  exitCode: number | null = null;
  /** For the user, when the process never ran. */
  startFailure = "";
  /** What went wrong in writing to it. */
  inputFailure = "";
  dead = false;
  /** One of its CLI's logins has been signed in or out since it started, and it may still have the one from before. */
  hasOldLogin = false;
  readonly closed: Promise<void>;

  readonly #child: ChildProcess;
  readonly #around: ProcessSurroundings;
  readonly #timers: CancelTimer[] = [];
  readonly #closing = Promise.withResolvers<void>();
  #listener?: ProcessListener;
  #carry = "";
  #exitSignal: NodeJS.Signals | null = null;
  #exited = false;
  #signalled = false;

  constructor(child: ChildProcess, around: ProcessSurroundings) {
    this.#child = child;
    this.#around = around;
    this.closed = this.#closing.promise;
    child.stdout?.setEncoding("utf8").on("data", (piece: string) => this.#read(piece));
    child.stderr?.setEncoding("utf8").on("data", (piece: string) => {
      this.stderr = (this.stderr + piece).slice(-STDERR_TAIL);
    });
    child.stdin?.on("error", (error) => this.#inputFailed(error));
    // A pipe that breaks ends like one that was closed.
    for (const output of [child.stdout, child.stderr]) output?.on("error", () => {});
    child.on("error", (error) => this.#failed(error));
    child.on("exit", (code, signal) => this.#onExit(code, signal));
    child.on("close", () => this.#close());
  }

  /** It has neither exited nor been told to, so it can be given more work. */
  get usable(): boolean {
    return !this.#exited && !this.#signalled && !this.dead;
  }

  /** Why it failed, in its own last words where it has any. Empty after a good exit. */
  get exitError(): string {
    if (this.startFailure) return this.startFailure;
    if (this.exitCode === 0) return "";
    return lastWordsIn(this.stderr) || `The agent exited with code ${this.exitCode ?? this.#exitSignal}.`;
  }

  listen(listener: ProcessListener): void {
    this.#listener = listener;
  }

  /** False when it can take no more. A write that fails later ends the process. */
  write(text: string): boolean {
    const input = this.#child.stdin;
    if (this.dead || !input?.writable) return false;
    input.write(text);
    return true;
  }

  endInput(): void {
    this.#child.stdin?.end();
  }

  /**
   * Asks the process to end, and kills it if it doesn't in time. After its exit this still ends children that
   * hold its pipes.
   */
  kill(): void {
    if (this.dead || this.#signalled) return;
    this.#signal("SIGTERM");
    this.#timers.push(this.#around.clock.after(KILL_GRACE_MS, () => this.killNow()));
  }

  killNow(): void {
    if (!this.dead) this.#signal("SIGKILL");
  }

  #signal(signal: NodeJS.Signals): void {
    this.#signalled = true;
    this.#around.signal(this.#child, signal);
  }

  #read(piece: string): void {
    // Only the new piece is searched, so that one huge line costs no more than many short ones.
    const lines = piece.split("\n");
    lines[0] = this.#carry + lines[0];
    this.#carry = lines.pop() ?? "";
    for (const line of lines) if (!this.dead) this.#listener?.line(line);
    // Without a pause, a full pipe is read dozens of times in a row, and the rest of the app stands still.
    if (piece.length < FLOOD_CHARS) return;
    const output = this.#child.stdout?.pause();
    setImmediate(() => output?.resume());
  }

  #inputFailed(error: Error): void {
    this.inputFailure = error.message;
    this.kill();
  }

  #failed(error: Error): void {
    // A process that runs fails this way only when a signal can't be sent.
    if (this.#child.pid !== undefined) return;
    const { cwd } = this.#around;
    this.startFailure = existsSync(cwd)
      ? `Could not start the agent: ${error.message || "unknown error"}.`
      : `This chat's folder no longer exists: ${cwd}. Restore the folder, or start a new chat in another folder.`;
    this.#close();
  }

  #onExit(code: number | null, signal: NodeJS.Signals | null): void {
    this.#exited = true;
    this.exitCode = code;
    this.#exitSignal = signal;
    if (!this.dead) this.#timers.push(this.#around.clock.after(DRAIN_MS, () => this.#close()));
  }

  #close(): void {
    if (this.dead) return;
    this.#exited = true;
    if (this.#carry.trim()) this.#listener?.line(this.#carry);
    this.#carry = "";
    this.dead = true;
    for (const cancel of this.#timers) cancel();
    const { stdin, stdout, stderr } = this.#child;
    for (const pipe of [stdin, stdout, stderr]) pipe?.destroy();
    this.#listener?.close();
    this.#closing.resolve();
  }
}

/**
 * The sentence for the user when this computer lacks the CLI. Empty for any other failure. An installed
 * program is started by its path, so an error with its plain name means that no folder of the PATH has it.
 */
export function notFoundWords(cli: AgentCli, lastWords: string): string {
  const { command, label } = CLI_FACTS[cli];
  // It is "EACCES" if the user may not look into one of those folders.
  return ["ENOENT", "EACCES"].some((code) => lastWords.includes(`spawn ${command} ${code}`))
    ? `${label} was not found. Install it in Settings, Agents, or choose another agent.`
    : "";
}

/**
 * A crash in Node ends with its stack and Node's version, and the reason stands above them. A CLI that can't read its settings
 * says so first, and may print the whole file before it names the line.
 */
function lastWordsIn(stderr: string): string {
  const lines = stripVTControlCharacters(stderr).trim().split(/\r?\n/);
  const isReason = (line: string) => /^\w*Error\b.*: /.test(line);
  const reason = /^Node\.js v\d/.test(lines.at(-1)!) && lines.findLast(isReason);
  const last = lines.filter((line, at) => at >= lines.length - 3 || (at === 0 && isReason(line)));
  return reason || last.join(" ");
}
