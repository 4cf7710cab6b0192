/** A login shell in a pseudo-terminal, with what it has printed. */
import { constants } from "node:os";
import type {
  TerminalChunk,
  TerminalReplay,
  TerminalStatus,
} from "../../common/contract/records/terminals.ts";
import type { Host } from "../base/host.ts";
import { openTerminal, type PseudoTerminal, type TerminalExit } from "../base/programs/pseudo-terminal.ts";
import { runProgram } from "../base/programs/run-program.ts";
import type { Environment } from "../base/system.ts";
import { stripInheritedAgentSession } from "../clis/index.ts";
import { isFolder } from "../projects/index.ts";
import { loginShell, stayingIn } from "./login-shell.ts";
import { OutputFeed } from "./output-feed.ts";

const DEFAULT_COLS = 120;
const DEFAULT_ROWS = 36;
const LARGEST_SIDE = 500;
const PS_TIMEOUT_MS = 3000;

export const NOT_STARTED = { ok: false, error: "Could not start the terminal process" } as const;
/** Hears that a terminal is used, but never what is typed. */
export interface TerminalUse {
  typed(id: string): void;
  ended(id: string): void;
}

export const NOT_FOUND = { ok: false, error: "Terminal session not found" } as const;

export type SessionHost = Pick<Host, "os" | "env" | "clock" | "log">;

export interface SessionOptions {
  cwd: string;
  cols?: unknown;
  rows?: unknown;
  /** Laid over the app's own variables. */
  env?: Environment;
  onData(chunk: TerminalChunk): void;
  /** Called when the shell has ended by itself, and not when it was stopped. */
  onExit(): void;
}

export class TerminalSession {
  status: TerminalStatus = "running";
  readonly #host: SessionHost;
  readonly #options: SessionOptions;
  readonly #feed: OutputFeed;
  #size: { cols: number; rows: number };
  #terminal: PseudoTerminal | undefined;
  #opening: Promise<PseudoTerminal | undefined> | undefined;
  #isStopped = false;

  constructor(host: SessionHost, options: SessionOptions) {
    this.#host = host;
    this.#options = options;
    this.#size = {
      cols: terminalSize(options.cols, DEFAULT_COLS),
      rows: terminalSize(options.rows, DEFAULT_ROWS),
    };
    this.#feed = new OutputFeed({
      clock: host.clock,
      push: (chunk) => this.#isStopped || options.onData(chunk),
      hold: (isHeld) => (isHeld ? this.#terminal?.pause() : this.#terminal?.resume()),
    });
  }

  /** Returns whether the shell runs. */
  async start(): Promise<boolean> {
    this.#opening = this.#open().catch((error) => void this.#host.log(`[terminal] not started: ${error}`));
    this.#terminal = await this.#opening;
    void this.#terminal?.exited.then((exit) => this.#noteExit(exit));
    return this.#terminal !== undefined && !this.#isStopped;
  }

  write(data: unknown): void {
    if (typeof data === "string") this.#terminal?.write(data);
  }

  resize(cols: unknown, rows: unknown): void {
    this.#size = { cols: terminalSize(cols, this.#size.cols), rows: terminalSize(rows, this.#size.rows) };
    this.#terminal?.resize(this.#size);
  }

  attach(): TerminalReplay {
    return { chunks: this.#feed.attach(), ...this.#size };
  }

  noteDrawn(seq: number): void {
    this.#feed.noteDrawn(seq);
  }

  /** Whether the shell has handed the terminal to a command. Undefined where the system doesn't tell. */
  async isBusy(): Promise<boolean | undefined> {
    if (this.status === "ended") return false;
    if (!this.#terminal || this.#host.os === "win32") return undefined;
    const args = ["-o", "tpgid=", "-o", "pgid=", "-p", String(this.#terminal.pid)];
    const { stdout } = await runProgram({ command: "ps", args }, { timeoutMs: PS_TIMEOUT_MS });
    const [inFront = 0, own = 0] = stdout.trim().split(/\s+/).map(Number);
    return inFront > 0 && own > 0 ? inFront !== own : undefined;
  }

  /** An interactive shell ignores SIGTERM. A hang-up ends it, and it hands that on to its jobs. */
  async stop(): Promise<void> {
    this.#isStopped = true;
    this.#feed.end();
    await (await this.#opening)?.end("SIGHUP");
  }

  async #open(): Promise<PseudoTerminal> {
    const { os, clock } = this.#host;
    const { cwd } = this.#options;
    if (!isFolder(cwd)) throw new Error(`${cwd} is no folder`);
    const shell = loginShell(os, this.#host.env);
    const env = {
      ...stripInheritedAgentSession(this.#host.env),
      ...this.#options.env,
      TERM: "xterm-256color",
      COLORTERM: "truecolor",
      ...stayingIn(cwd, shell.command),
    };
    return openTerminal(
      { ...shell, cwd, env },
      { ...this.#size, clock, onData: (text) => this.#isStopped || this.#feed.write(text) },
    );
  }

  #noteExit({ code, signal }: TerminalExit): void {
    this.status = "ended";
    if (this.#isStopped) return;
    const [name = signal] = Object.entries(constants.signals).find(([, number]) => number === signal) ?? [];
    this.#feed.end(`\r\n[process exited with ${signal ? `signal ${name}` : `code ${code}`}]\r\n`);
    this.#options.onExit();
  }
}

export function terminalSize(value: unknown, fallback: number): number {
  const size = Number.parseInt(String(value), 10);
  return size > 0 ? Math.min(size, LARGEST_SIDE) : fallback;
}
