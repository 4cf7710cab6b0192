/** Plays the first stream that answers, and moves on from one that fails, ends or freezes. */
import { productEvent } from "../../../shared/product-events.ts";
import { playlist } from "./stations.ts";

export type RadioPhase = "stopped" | "loading" | "playing" | "error";

const CONNECT_MS = 8000;
const STALL_MS = 6000;
/** A stream that drops after this long has met a network blip, and the list starts over. */
const SETTLED_MS = 30_000;
/** The playback clock must move by more seconds than this for a stall to be over. */
const STALL_TOLERANCE = 0.25;
/** Still audible, but low enough for a microphone without echo cancellation. */
const LOW_VOLUME = 0.15;
const FADE_STEP_MS = 40;

export class RadioPlayer {
  readonly #audio: HTMLAudioElement;
  readonly #onPhase: (phase: RadioPhase) => void;
  #phase: RadioPhase = "stopped";
  /** Ends the listeners and timers of the stream in use, so that a stream that was left is never heard from again. */
  #stream = new AbortController();
  #fade = 0;

  constructor(audio: HTMLAudioElement, onPhase: (phase: RadioPhase) => void) {
    this.#audio = audio;
    this.#onPhase = onPhase;
    audio.preload = "none";
  }

  toggle(): void {
    if (this.#phase === "stopped" || this.#phase === "error") this.#connect(playlist());
    else {
      this.#stop("stopped");
      report("pause");
    }
  }

  /** A fall starts fast and a rise slowly. */
  setLow(isLow: boolean, fadeMs = 0): void {
    const audio = this.#audio;
    const [from, to] = [audio.volume, isLow ? LOW_VOLUME : 1];
    const startedAt = Date.now();
    const step = () => {
      const part = fadeMs > 0 ? Math.min(1, (Date.now() - startedAt) / fadeMs) : 1;
      const eased = isLow ? 1 - (1 - part) ** 2 : part ** 2;
      audio.volume = part === 1 ? to : from + (to - from) * eased;
      if (part < 1) this.#fade = window.setTimeout(step, FADE_STEP_MS);
    };
    clearTimeout(this.#fade);
    step();
  }

  #connect([url, ...others]: string[]): void {
    if (!url) {
      this.#stop("error");
      return;
    }
    this.#stream.abort();
    this.#stream = new AbortController();
    const { signal } = this.#stream;
    const audio = this.#audio;
    let playingSince = 0;
    const moveOn = () => {
      if (signal.aborted) return;
      this.#connect(playingSince && Date.now() - playingSince >= SETTLED_MS ? playlist() : others);
    };
    let deadline = window.setTimeout(moveOn, CONNECT_MS);
    let stalledAt: number | undefined;

    const watchStall = () => {
      if (!playingSince || stalledAt !== undefined) return;
      stalledAt = audio.currentTime;
      deadline = window.setTimeout(moveOn, STALL_MS);
    };
    const endWatch = () => {
      clearTimeout(deadline);
      stalledAt = undefined;
    };
    const responses = {
      error: moveOn,
      ended: moveOn,
      stalled: () => (playingSince ? watchStall() : moveOn()),
      waiting: watchStall,
      timeupdate: () =>
        stalledAt !== undefined && audio.currentTime > stalledAt + STALL_TOLERANCE && endWatch(),
      playing: () => {
        if (!playingSince) report("play");
        playingSince = Date.now();
        endWatch();
        this.#enter("playing");
      },
    };
    for (const [type, respond] of Object.entries(responses))
      audio.addEventListener(type, respond, { signal });
    signal.addEventListener("abort", endWatch);

    this.#enter("loading");
    audio.src = url;
    audio.play().catch(moveOn);
  }

  /** A live stream that is only paused goes on downloading. Loading nothing in its place closes the connection. */
  #stop(phase: RadioPhase): void {
    this.#stream.abort();
    this.#audio.pause();
    this.#audio.removeAttribute("src");
    this.#audio.load();
    this.#enter(phase);
  }

  #enter(phase: RadioPhase): void {
    this.#phase = phase;
    this.#onPhase(phase);
  }
}

function report(operation: "play" | "pause"): void {
  productEvent("audio_player_changed", { operation, station_category: "void" });
}
