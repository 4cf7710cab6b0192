/**
 * Turns agy's voice input into a speech engine. agy runs in a terminal that nobody sees: a key starts and ends its
 * recording, the sound comes from this app, and the words are read off its input line. They are never sent to it as a
 * message, so no agent starts to work on them.
 */
import { mkdirSync } from "node:fs";
import { join } from "node:path";
import type { Terminal } from "@xterm/headless";
import type { Listen } from "../../../platform/desktop.ts";
import { Signal } from "../../../platform/signal.ts";
import { type Clock, systemClock } from "../../base/clock.ts";
import { openTerminal, type PseudoTerminal } from "../../base/programs/pseudo-terminal.ts";
import type { Environment } from "../../base/system.ts";
import { isIdle, promptText } from "./agy-screen.ts";
import { BYTES_PER_SECOND } from "./pcm.ts";
import { isFromProcess } from "./socket-owner.ts";
import { openSoundListener, type SoundListener } from "./sound-listener.ts";

export interface AgySpeechOptions {
  executable: string;
  /** The folder that agy runs in, made when it is missing. agy's log goes there too. */
  cwd: string;
  env: Environment;
  /** How long each wait for a change of agy's screen may take. */
  timeoutMs?: number;
  clock?: Clock;
}

/**
 * One run of agy, for any number of dictations. Every failure is a sentence for the user. An engine that has failed
 * stays failed, and one whose `start`, `finish` or `cancel` failed is to be closed.
 */
export interface AgySpeech {
  /** Resolves when agy waits for a dictation. */
  open(): Promise<void>;
  /** Rejects when agy can't record. */
  probe(): Promise<void>;
  start(): Promise<void>;
  /** Hands sound over. It may come before agy takes any, and then waits. */
  append(pcm: Buffer): void;
  /** The words that were heard. */
  finish(): Promise<string>;
  cancel(): Promise<void>;
  /** Resolves when agy has ended. */
  close(): Promise<void>;
  readonly onPartial: Listen<[text: string]>;
  readonly onFailed: Listen<[error: Error]>;
}

const SIZE = { cols: 240, rows: 200 };
const TIMEOUT_MS = 20_000;
const MAX_WAITING_BYTES = 30 * BYTES_PER_SECOND;
const KEYS = { enter: "\r", escape: "\x1b", clearLine: "\x15", record: "\x1b[15~" };

export function createAgySpeech(options: AgySpeechOptions): AgySpeech {
  const { env, cwd, clock = systemClock, timeoutMs = TIMEOUT_MS } = options;
  const screenChanged = new Signal();
  const partial = new Signal<[string]>();
  const failed = new Signal<[Error]>();
  let screen = "";
  let failure: Error | null = null;
  let hasTrusted = false;
  let isActive = false;
  let lastText = "";
  let queue: Buffer[] = [];
  let display: Terminal | null = null;
  let agy: PseudoTerminal | null = null;
  let sound: SoundListener | null = null;

  /** Resolves when agy's process is known. agy may connect to the sound a moment before that. */
  const launched = Promise.withResolvers<PseudoTerminal>();

  let lastStep: Promise<unknown> = Promise.resolve();

  const type = (keys: string) => agy?.write(keys);

  /**
   * Runs the steps one after the other. A dictation may be cancelled while agy still turns its microphone on,
   * and the next one must wait for that.
   */
  function inTurn<Result>(step: () => Promise<Result>): Promise<Result> {
    const result = lastStep.then(step);
    lastStep = result.catch(() => {});
    return result;
  }

  function fail(message: string): void {
    if (failure) return;
    failure = new Error(message);
    failed.emit(failure);
  }

  /**
   * Waits until `holds` is true, and asks it at each change of the screen. Rejects with `otherwise` when time
   * is up.
   */
  function waitFor(holds: () => boolean, otherwise: string): Promise<void> {
    if (failure) return Promise.reject(failure);
    if (holds()) return Promise.resolve();
    return new Promise((resolve, reject) => {
      const ends = [
        screenChanged.listen(() => holds() && settle(resolve)),
        failed.listen((error) => settle(() => reject(error))),
        clock.after(timeoutMs, () => settle(() => reject(new Error(otherwise)))),
      ];
      function settle(how: () => void): void {
        for (const end of ends) end();
        how();
      }
    });
  }

  function readScreen(): void {
    if (!display || failure) return;
    const { active } = display.buffer;
    const line = (row: number) =>
      active
        .getLine(active.viewportY + row)
        ?.translateToString(true)
        .trimEnd() ?? "";
    screen = Array.from({ length: SIZE.rows }, (_, row) => line(row)).join("\n");
    if (!hasTrusted && screen.includes("Yes, I trust this folder")) {
      hasTrusted = true;
      type(KEYS.enter);
    }
    const text = promptText(screen);
    if (isActive && text !== lastText) {
      lastText = text;
      partial.emit(text);
    }
    screenChanged.emit();
  }

  /** An inherited address would send the user's voice to another computer. */
  function variables(address: string): Environment {
    const inherited = Object.entries(env).filter(([name]) => name.toUpperCase() !== "ANTIGRAVITY_MIC");
    return {
      ...Object.fromEntries(inherited),
      TERM: "xterm-256color",
      AGY_CLI_HIDE_LOGO: "1",
      AGY_CLI_DISABLE_ESCAPE_SEQUENCE_OPTIMIZATIONS: "1",
      ANTIGRAVITY_MIC: address,
    };
  }

  async function open(): Promise<void> {
    try {
      mkdirSync(cwd, { recursive: true });
      const { default: xterm } = await import("@xterm/headless");
      display = new xterm.Terminal({ ...SIZE, scrollback: 0, allowProposedApi: true });
      display.onData(type);
      sound = await openSoundListener({
        isAgy: async (socket) => isFromProcess(socket, (await launched.promise).pid, { env }),
        onConnected() {
          flush();
          screenChanged.emit();
        },
        onBroken: () => fail("agy lost the audio connection. Try dictating again."),
      });
      agy = await openTerminal(
        {
          command: options.executable,
          args: ["--log-file", join(cwd, "agy.log")],
          cwd,
          env: variables(sound.address),
        },
        { ...SIZE, clock, onData: (text) => display?.write(text, readScreen) },
      );
      launched.resolve(agy);
      agy.exited.then(() => fail("agy stopped. Check its installation and sign-in."));
      await waitFor(() => isIdle(screen), "agy is not ready. Open agy and check your sign-in.");
      type(KEYS.escape);
    } finally {
      // `close` may have been called before agy was started, and then had nothing to end.
      if (failure) void release();
    }
  }

  async function start(): Promise<void> {
    if (isActive) throw new Error("A dictation is already running.");
    await waitFor(() => isIdle(screen), "agy did not finish the previous dictation.");
    // The words of the last dictation are still in the input line. They are cleared and not sent.
    type(KEYS.clearLine);
    await waitFor(() => promptText(screen) === "", "Could not clear agy input safely.");
    isActive = true;
    lastText = "";
    type(KEYS.record);
    await waitFor(
      () => sound?.isConnected() === true && /\bRecording\b/.test(screen),
      "agy voice is unavailable. Check your connection and agy sign-in.",
    );
    flush();
  }

  function append(pcm: Buffer): void {
    if (failure) throw failure;
    if (!isActive) throw new Error("No agy dictation is active.");
    queue.push(pcm);
    flush();
    const waiting = queue.reduce((sum, block) => sum + block.length, sound?.waitingBytes() ?? 0);
    if (waiting > MAX_WAITING_BYTES) {
      fail("agy is not accepting audio. Please try again.");
      throw failure!;
    }
  }

  function flush(): void {
    if (!isActive || !sound?.isConnected()) return;
    for (const pcm of queue) sound.write(pcm);
    queue = [];
  }

  async function finish(): Promise<string> {
    if (!isActive) throw new Error("No agy dictation is active.");
    flush();
    type(KEYS.record);
    await waitFor(() => isIdle(screen), "agy did not finish transcribing. Check your connection.");
    isActive = false;
    return promptText(screen);
  }

  async function cancel(): Promise<void> {
    queue = [];
    type(KEYS.escape);
    await waitFor(() => isIdle(screen), "agy did not cancel dictation.");
    isActive = false;
    lastText = "";
  }

  async function release(): Promise<void> {
    sound?.close();
    display?.dispose();
    display = null;
    queue = [];
    await agy?.end();
  }

  return {
    open,
    async probe() {
      await inTurn(start);
      await inTurn(cancel);
    },
    start: () => inTurn(start),
    append,
    finish: () => inTurn(finish),
    cancel: () => inTurn(cancel),
    close() {
      fail("Speech connection closed.");
      return release();
    },
    onPartial: partial.listen,
    onFailed: failed.listen,
  };
}
