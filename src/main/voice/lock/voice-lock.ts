/**
 * Has Wren answer the user's voice only. It is a convenience: a voice that can't be checked is answered, and nothing is
 * ever permitted because of it. The voiceprint stays in its file.
 */
import { rmSync } from "node:fs";
import { join } from "node:path";
import type { Answer, Refusal } from "../../../common/contract/answers.ts";
import type { VoiceCheck, VoiceLockStatus, VoiceLogEntry } from "../../../common/contract/records/voice.ts";
import { listOf, textOf } from "../../../common/rules/loose-json.ts";
import { PlainError } from "../../../common/rules/plain-error.ts";
import type { Clock } from "../../base/clock.ts";
import type { ReportError } from "../../base/reporting.ts";
import { openStateFile } from "../state-file.ts";
import type { Voiceprints } from "./voiceprints.ts";

const SENTENCES = 3;
const MIN_SECONDS = 2.5;
/** In seconds. In a shorter clip one voice can't be told from another. */
const SHORTEST_CHECK = 1;
const CHECK_MS = 4000;
const TEACH_MS = 180_000;
const SAME_VOICE = 0.5;
/** How similar each taught sentence has to be to the average of all three. */
const SAME_SPEAKER = 0.6;
const BYTES_PER_SECOND = 16_000 * 2;

export interface VoiceLock {
  status(): VoiceLockStatus;
  prepare(): Promise<void>;
  /** `enroll`, `setOn` and `forget` throw a sentence for the user. */
  enroll(clips: unknown): Promise<({ ok: true } & VoiceLockStatus) | (Refusal & { clip?: number })>;
  /** Answers the lock's status, since the voice may have been learnt just before. */
  stopEnrolling(): Answer<VoiceLockStatus>;
  setOn(on: boolean): Answer<VoiceLockStatus>;
  forget(): Answer<VoiceLockStatus>;
  /** Never rejects. */
  check(pcm: unknown): Promise<VoiceCheck>;
  stop(): void;
}

export interface VoiceLockParts {
  userDataDir: string;
  clock: Clock;
  report: ReportError;
  voiceprints: Voiceprints;
  log(entry: VoiceLogEntry): void;
}

export function createVoiceLock({ userDataDir, clock, report, voiceprints, log }: VoiceLockParts): VoiceLock {
  const path = join(userDataDir, "wren-voiceprint.json");
  const file = openStateFile(path, report);
  /** How often the user has called off the learning of a voice. */
  let stops = 0;

  function read() {
    const { embedding, on, enrolledAt } = file.read();
    const print = listOf(embedding).filter((value) => typeof value === "number");
    return { print, on: print.length > 0 && on === true, enrolledAt: textOf(enrolledAt) || null };
  }

  function status(): VoiceLockStatus {
    const { print, on, enrolledAt } = read();
    return {
      available: voiceprints.isAvailable(),
      enrolled: print.length > 0,
      on,
      enrolledAt,
      sentences: SENTENCES,
      minSeconds: MIN_SECONDS,
    };
  }

  return {
    status,
    prepare: voiceprints.prepare,

    async enroll(sent) {
      const clips = listOf(sent).map(textOf);
      if (clips.length !== SENTENCES) throw new PlainError(`Read all ${SENTENCES} sentences first.`);
      const short = clips.findIndex((clip) => secondsOf(clip) < MIN_SECONDS);
      if (short >= 0)
        return {
          ok: false,
          clip: short,
          error: `Sentence ${short + 1} was too short. Read it again at a normal pace.`,
        };

      const prints: number[][] = [];
      const stopsBefore = stops;
      for (const clip of clips) {
        prints.push(await voiceprints.of(clip, TEACH_MS));
        if (stops !== stopsBefore) throw new PlainError("Your voice was not saved.");
      }
      const average = averageOf(prints);
      const scores = prints.map((print) => similarity(print, average));
      const score = Math.min(...scores);
      const odd = scores.indexOf(score);
      if (score < SAME_SPEAKER)
        return {
          ok: false,
          clip: odd,
          error: `Sentence ${odd + 1} did not sound like the others. Read it again in a quiet room.`,
        };

      const before = read();
      file.write({
        embedding: average,
        on: before.print.length === 0 || before.on,
        enrolledAt: new Date(clock.now()).toISOString(),
      });
      log({ kind: "voice-lock-taught", score: rounded(score) });
      return { ok: true, ...status() };
    },

    stopEnrolling() {
      stops++;
      return { ok: true, ...status() };
    },

    setOn(on) {
      const stored = file.read();
      if (read().print.length === 0) throw new PlainError("Teach Wren your voice first.");
      file.write({ ...stored, on: on === true });
      return { ok: true, ...status() };
    },

    forget() {
      rmSync(path, { force: true });
      voiceprints.stop();
      return { ok: true, ...status() };
    },

    async check(sent) {
      const pcm = textOf(sent);
      const { print, on } = read();
      if (!on) return { answer: true, reason: "off" };
      const seconds = rounded(secondsOf(pcm));
      if (seconds < SHORTEST_CHECK) return { answer: false, reason: "too-short", seconds };
      try {
        const score = rounded(similarity(await voiceprints.of(pcm, CHECK_MS), print));
        const answer = score >= SAME_VOICE;
        return { answer, reason: answer ? "your-voice" : "not-your-voice", score, seconds };
      } catch (error) {
        const message = error instanceof Error ? error.message : "";
        return { answer: true, reason: "check-failed", error: message, seconds };
      }
    },

    stop: voiceprints.stop,
  };
}

const secondsOf = (clip: string) => Buffer.byteLength(clip, "base64") / BYTES_PER_SECOND;
const rounded = (value: number) => Math.round(value * 100) / 100;

/** The average of the prints, in which a loud sentence weighs no more than a quiet one. */
function averageOf(prints: readonly number[][]): number[] {
  const units = prints.map((print) => print.map((value) => value / lengthOf(print)));
  return units[0]!.map((_, at) => units.reduce((sum, unit) => sum + (unit[at] ?? 0), 0) / units.length);
}

/** How similar two prints are, from -1 to 1. Prints of different models have nothing in common. */
function similarity(one: readonly number[], other: readonly number[]): number {
  if (one.length !== other.length) return 0;
  return one.reduce((sum, value, at) => sum + value * other[at]!, 0) / (lengthOf(one) * lengthOf(other));
}

const lengthOf = (print: readonly number[]) => Math.hypot(...print) || 1;
