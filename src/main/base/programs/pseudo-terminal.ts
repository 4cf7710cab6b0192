/** A program in a pseudo-terminal, for those that behave otherwise, or not at all, without one. */
import { type Clock, systemClock } from "../clock.ts";
import { killProcessGroup } from "./process-group.ts";
import type { Program } from "./run-program.ts";

export interface TerminalSize {
  cols: number;
  rows: number;
}

export interface TerminalOptions extends TerminalSize {
  /** Whole characters only: one that a read cut in two waits for its rest. */
  onData(text: string): void;
  clock?: Clock;
}

export interface TerminalExit {
  /** 128 plus the signal's number for a program that a signal ended, as shells count. */
  code: number;
  /** 0 for a program that ended by itself. */
  signal: number;
}

/** Every method is harmless once the program has ended. */
export interface PseudoTerminal {
  readonly pid: number;
  /** Settles after the last `onData`. */
  readonly exited: Promise<TerminalExit>;
  write(text: string): void;
  resize(size: TerminalSize): void;
  /** While paused, nothing is read, so a program that goes on printing has to wait. */
  pause(): void;
  resume(): void;
  /**
   * Signals the program's whole group, and kills what is left of it when the program has gone or the grace is over.
   * An interactive shell ignores SIGTERM: give it SIGHUP, which it hands on to its jobs.
   */
  end(signal?: "SIGTERM" | "SIGHUP"): Promise<TerminalExit>;
}

export type OpenTerminal = (program: Program, options: TerminalOptions) => Promise<PseudoTerminal>;

const GRACE_MS = 2_000;

/** Rejects when no terminal can be made. On Linux a program that can't be started shows as exit code 1. */
export const openTerminal: OpenTerminal = async (program, { cols, rows, onData, clock = systemClock }) => {
  const { spawn } = await import("@lydell/node-pty");
  const env = Object.entries(program.env ?? process.env).filter(([, value]) => value !== undefined);
  const child = spawn(program.command, [...program.args], {
    name: "xterm-256color",
    cols,
    rows,
    cwd: program.cwd,
    env: Object.fromEntries(env),
  });
  const { promise: exited, resolve } = Promise.withResolvers<TerminalExit>();
  let isRunning = true;
  let cancelGrace: (() => void) | undefined;

  child.onData(onData);
  child.onExit(({ exitCode, signal = 0 }) => {
    isRunning = false;
    if (cancelGrace) {
      cancelGrace();
      signalGroup("SIGKILL");
    }
    resolve({ code: signal ? 128 + signal : exitCode, signal });
  });

  function signalGroup(signal: NodeJS.Signals): void {
    try {
      killProcessGroup({ pid: child.pid, hasEnded: () => !isRunning }, signal);
    } catch {
      // For a moment after its start the program leads no group yet. Windows takes no signal's name.
      whileRunning(() => child.kill(process.platform === "win32" ? undefined : signal));
    }
  }

  function whileRunning(act: () => void): void {
    try {
      if (isRunning) act();
    } catch {
      // The terminal closes a moment before the exit is told.
    }
  }

  return {
    pid: child.pid,
    exited,
    write: (text) => whileRunning(() => child.write(text)),
    resize: (size) => whileRunning(() => child.resize(size.cols, size.rows)),
    pause: () => whileRunning(() => child.pause()),
    resume: () => whileRunning(() => child.resume()),
    end(signal = "SIGTERM") {
      if (isRunning && !cancelGrace) {
        cancelGrace = clock.after(GRACE_MS, () => signalGroup("SIGKILL"));
        signalGroup(signal);
      }
      return exited;
    },
  };
};
