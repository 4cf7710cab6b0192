/**
 * The program that turns a voice into a list of numbers. It stands beside the backend program and is not part of this
 * app. It gets and gives one JSON record a line: after a first `{ready: true}`, each `{id, pcm}` is answered with
 * `{id, embedding}` or `{id, error}`.
 */
import { type ChildProcess, spawn } from "node:child_process";
import { existsSync } from "node:fs";
import { computerWord } from "../../../common/rules/computer-word.ts";
import { fieldsOf, listOf, numberOf, parseJson, textOf } from "../../../common/rules/loose-json.ts";
import { PlainError } from "../../../common/rules/plain-error.ts";
import type { Os } from "../../../platform/desktop.ts";
import type { Clock } from "../../base/clock.ts";
import { within } from "../../base/clock.ts";
import { eachLine } from "../../base/files/lines.ts";
import type { Environment } from "../../base/system.ts";

/** The first start may download its models. */
const START_MS = 180_000;

export interface Voiceprints {
  isAvailable(): boolean;
  /** Resolves once a clip would be answered at once. */
  prepare(): Promise<void>;
  /** Rejects with a sentence. */
  of(pcm: string, limitMs: number): Promise<number[]>;
  stop(): void;
}

export interface VoiceprintParts {
  program: string;
  /** Asked at each start, since the account may have changed. */
  modelsDir(): string;
  env: Environment;
  os: Os;
  clock: Clock;
}

interface Running {
  child: ChildProcess;
  ready: Promise<void>;
  asked: Map<number, { resolve(embedding: number[]): void; reject(error: Error): void }>;
}

export function openVoiceprints({ program, modelsDir, env, os, clock }: VoiceprintParts): Voiceprints {
  let running: Running | null = null;
  let lastId = 0;

  function start(): Running {
    if (!existsSync(program))
      throw new PlainError(`The voice check is not available on this ${computerWord(os)}.`);
    const child = spawn(program, ["--models", modelsDir()], { env, stdio: ["pipe", "pipe", "ignore"] });
    const { promise: ready, resolve, reject } = Promise.withResolvers<void>();
    const started: Running = { child, ready, asked: new Map() };
    ready.catch(() => {});

    const end = (sentence: string) => {
      if (running === started) running = null;
      const error = new PlainError(sentence);
      reject(error);
      for (const question of started.asked.values()) question.reject(error);
      started.asked.clear();
    };
    child.on("error", ({ message }) => end(`The voice check could not start: ${message}`));
    child.on("exit", () => end("The voice check stopped."));
    // A write can fail because the program has ended, which its `exit` event tells.
    child.stdin.on("error", () => {});
    eachLine(child.stdout, (line) => {
      const answer = fieldsOf(parseJson(line));
      if (answer.ready === true) return resolve();
      const question = started.asked.get(numberOf(answer.id));
      const embedding = listOf(answer.embedding).filter((value) => typeof value === "number");
      if (answer.error) question?.reject(new PlainError(textOf(answer.error)));
      else if (embedding.length > 0) question?.resolve(embedding);
      else question?.reject(new PlainError("No voiceprint came back."));
    });
    return started;
  }

  async function prepare(): Promise<void> {
    running ??= start();
    await inTime(running.ready, START_MS, "The voice check took too long to start.");
  }

  async function inTime<Value>(work: Promise<Value>, ms: number, sentence: string): Promise<Value> {
    const late = Symbol("late");
    const result = await within<Value, typeof late>(clock, ms, work, late);
    if (result === late) throw new PlainError(sentence);
    return result as Value;
  }

  async function ask(pcm: string): Promise<number[]> {
    await prepare();
    if (!running) throw new PlainError("The voice check stopped.");
    const { asked, child } = running;
    const id = ++lastId;
    const { promise, resolve, reject } = Promise.withResolvers<number[]>();
    asked.set(id, { resolve, reject });
    child.stdin?.write(`${JSON.stringify({ id, pcm })}\n`);
    return promise.finally(() => asked.delete(id));
  }

  return {
    isAvailable: () => existsSync(program),
    prepare,
    of: (pcm, limitMs) => inTime(ask(pcm), limitMs, "The voice check took too long."),
    stop() {
      running?.child.kill();
      running = null;
    },
  };
}
