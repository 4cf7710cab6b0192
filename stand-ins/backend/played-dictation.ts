/** Plays dictations as the real backend reports them: what the microphone hears, the words as they come, and the end. */
import type { BackendEvent, FocusRectEvent } from "../../src/common/contract/records/backend.ts";

export interface PlayedDictation {
  /** What is written. */
  text: string;
  /** What speech recognition heard, when the formatter changed it. */
  heard?: string;
  /** 220 unless told. */
  msPerWord?: number;
  /** The key needn't be held: the recording goes on until one of the pill's buttons ends it. */
  handsFree?: boolean;
  /** Where the text cursor is as the key goes down. */
  focus?: Omit<FocusRectEvent, "type">;
  /** "pasted" unless told. */
  ending?: "pasted" | "no-target" | "silence" | "error";
  /** Words that the user is seen to correct afterwards. */
  learned?: string[];
}

export interface DictationPlayer {
  /** Plays a dictation. Returns false while another one runs. */
  start(dictation: PlayedDictation): boolean;
  /** Ends the recording. A cancelled one leaves nothing. */
  stop(cancel: boolean): void;
  isIdle(): boolean;
}

export interface DictationPlayerParts {
  emit(event: BackendEvent): void;
  /** Called when the words have been written where the cursor is. */
  pasted(dictation: PlayedDictation, seconds: number): void;
  /** Called when the player is idle again, however the dictation ended. */
  ended(): void;
}

const LEVEL_MS = 60;
const FORMAT_MS = 700;

export function createDictationPlayer({ emit, pasted, ended }: DictationPlayerParts): DictationPlayer {
  let running: { finish(): void; cancel(): void } | null = null;

  function start(dictation: PlayedDictation): boolean {
    if (running) return false;
    const { text, heard = text, msPerWord = 220, handsFree = false, focus, ending = "pasted" } = dictation;
    const words = heard.split(/\s+/);
    const startedAt = Date.now();
    const isSilent = ending === "silence";
    let said = 0;

    if (focus) emit({ type: "focus_rect", ...focus });
    emit({ type: "state", state: "recording" });
    if (handsFree) emit({ type: "state", state: "locked" });
    const levels = setInterval(() => emit({ type: "level", value: isSilent ? 0 : loudness() }), LEVEL_MS);
    const speech = setInterval(() => {
      said++;
      if (said > words.length && !handsFree) finish();
      else if (said > words.length) return;
      else if (!isSilent) emit({ type: "transcript_partial", text: words.slice(0, said).join(" ") });
      else if (said === 3) emit({ type: "mic_silence", active: true });
    }, msPerWord);

    function stopRecording(): void {
      clearInterval(levels);
      clearInterval(speech);
      if (isSilent) emit({ type: "mic_silence", active: false });
    }

    function finish(): void {
      stopRecording();
      if (isSilent) {
        rest();
        return;
      }
      const seconds = (Date.now() - startedAt) / 1000;
      emit({ type: "state", state: "transcribing" });
      const formatting = setTimeout(() => {
        if (ending === "pasted") pasted(dictation, seconds);
        else if (ending === "error") emit({ type: "error", reason: "no_speech" });
        else
          emit({ type: "no_target", text, words: countWords(text), duration_sec: seconds, reason: "failed" });
        rest();
      }, FORMAT_MS);
      running = {
        finish() {},
        cancel() {
          clearTimeout(formatting);
          rest();
        },
      };
    }

    running = {
      finish,
      cancel() {
        stopRecording();
        rest();
      },
    };
    return true;
  }

  function rest(): void {
    running = null;
    emit({ type: "state", state: "idle" });
    ended();
  }

  return {
    start,
    stop: (cancel) => (cancel ? running?.cancel() : running?.finish()),
    isIdle: () => !running,
  };
}

export function countWords(text: string): number {
  return text.split(/\s+/).filter(Boolean).length;
}

/** Speech swells and falls some times in a second, and is never quite even. */
function loudness(): number {
  const seconds = Date.now() / 1000;
  return 0.35 + 0.3 * Math.sin(seconds * 7) + 0.2 * Math.sin(seconds * 17);
}
