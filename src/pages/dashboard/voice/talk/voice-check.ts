/**
 * Tells the user's voice from others, if the user has turned that on. Words that can't be checked are
 * answered.
 */
import type { VoiceCheck } from "../../../../common/contract/records/voice.ts";
import type { TalkContext } from "./context.ts";
import type { Microphone, MicTap } from "./devices.ts";

/**
 * Added at both ends of a clip. The clocks of the service and of the tap differ by a few hundred ms, and
 * quiet ends are cut off anyway.
 */
const MARGIN_MS = 300;
const MAX_TURNS = 50;
const NOT_CHECKED = "Wren can't check voices now, and answers anyone it hears.";

export interface Verdict {
  answer: boolean;
  reason: VoiceCheck["reason"] | "no-span" | "tap-failed";
  score?: number | undefined;
  seconds?: number | undefined;
  error?: string | undefined;
}

export interface UserVoiceCheck {
  /** Never fails the talk. After each wait, `isWanted` says whether to go on. */
  start(microphone: Microphone, isWanted: () => boolean): Promise<void>;
  isOn(): boolean;
  /** Called when the link opens, which is where the service's clock begins. */
  linkOpened(): void;
  /** Says where a turn begins on that clock, in ms. */
  turnStarted(itemId: string, ms: unknown): void;
  turnEnded(itemId: string, ms: unknown): void;
  forgetTurn(itemId: string): void;
  isUsersVoice(itemId: string): Promise<Verdict>;
  stop(): void;
  turnOff(): void;
}

export function createVoiceCheck(talk: TalkContext): UserVoiceCheck {
  const { lock } = talk.parts.voice;
  const turns = new Map<string, { start: number; end: number }>();
  let isOn = false;
  let tap: MicTap | null = null;
  let openedAt = 0;

  function stop(): void {
    tap?.close();
    tap = null;
    openedAt = 0;
    turns.clear();
  }

  return {
    async start(microphone, isWanted) {
      const status = await lock.status().catch(() => null);
      isOn = status !== null && status.ok === undefined && status.on && status.available;
      if (!isOn || !isWanted()) return;
      try {
        const made = await talk.parts.createMicTap(microphone);
        if (!isWanted()) return made.close();
        tap = made;
        lock.prepare().catch(() => {});
      } catch (error) {
        const message = error instanceof Error ? error.message : "";
        talk.log({ kind: "voice-lock", reason: "tap-failed", error: message });
      }
    },
    isOn: () => isOn,
    linkOpened() {
      openedAt = tap?.nowMs() ?? 0;
      if (isOn && !tap) talk.redraw(NOT_CHECKED);
    },
    turnStarted(itemId, ms) {
      if (!tap || typeof ms !== "number" || !Number.isFinite(ms)) return;
      keepNewest(turns, MAX_TURNS).set(itemId, { start: ms, end: 0 });
    },
    turnEnded(itemId, ms) {
      const turn = turns.get(itemId);
      if (turn && typeof ms === "number" && Number.isFinite(ms)) turn.end = ms;
    },
    forgetTurn: (itemId) => void turns.delete(itemId),

    async isUsersVoice(itemId) {
      if (!isOn || !tap) return { answer: true, reason: "off" };
      const turn = turns.get(itemId);
      turns.delete(itemId);
      if (!turn || turn.end <= turn.start) return { answer: true, reason: "no-span" };
      const { pcm } = tap.clip(openedAt + turn.start - MARGIN_MS, openedAt + turn.end + MARGIN_MS);
      try {
        const checked = await lock.check(pcm);
        return checked.ok === undefined && typeof checked.answer === "boolean"
          ? checked
          : { answer: true, reason: "check-failed", ...(checked.error && { error: checked.error }) };
      } catch (error) {
        return { answer: true, reason: "check-failed", error: error instanceof Error ? error.message : "" };
      }
    },

    stop,
    turnOff() {
      isOn = false;
      stop();
    },
  };
}

/** Drops the map's oldest entry if it is full, to make room for one more. */
export function keepNewest<Key, Value>(map: Map<Key, Value>, most: number): Map<Key, Value> {
  if (map.size >= most) map.delete(map.keys().next().value!);
  return map;
}
