/** Whether a finished transcript is the user's speech, or only what the microphone picked up. */
import { linesOf, wordsOf } from "./normal-form.ts";

export interface Caption {
  /** Seconds into the video. */
  at: number;
  text: string;
}

export interface Heard {
  real: boolean;
  reason: "empty" | "filler" | "noise" | "echo" | "speech";
}

const FILLER_SOUNDS = linesOf("uh|um|umm|hmm|hm|mm|mhm|mmm|ah|oh|er|eh|huh|हम्म|उम्म|अं");
/** What a speech model makes of plain noise. */
const NOISE = linesOf("you|thank you|thanks|thanks for watching|thank you for watching|bye|okay|ok");

/** From this share of word pairs on, the microphone has only heard the voice or the podcast. */
const ECHO_SHARE = 0.6;
const SHORT_WORDS = 3;
const SHORT_SECONDS = 6;
const LONG_SECONDS = 25;

/** `saying`: what the voice itself was saying meanwhile. */
export function heardSpeech(transcript: string, saying: string): Heard {
  const heard = wordsOf(transcript);
  if (heard.length === 0) return { real: false, reason: "empty" };
  if (heard.every((word) => FILLER_SOUNDS.has(word))) return { real: false, reason: "filler" };
  if (NOISE.has(heard.join(" "))) return { real: false, reason: "noise" };
  const said = wordsOf(saying);
  const isEcho = heard.length === 1 ? said.includes(heard[0]!) : pairShare(heard, said) >= ECHO_SHARE;
  return isEcho ? { real: false, reason: "echo" } : { real: true, reason: "speech" };
}

/** Whether the words are the podcast's. `now` is where the video is, in seconds. */
export function podcastEcho(transcript: string, captions: readonly Caption[], now: number): boolean {
  const heard = wordsOf(transcript);
  const isShort = heard.length < SHORT_WORDS;
  const from = now - (isShort ? SHORT_SECONDS : LONG_SECONDS);
  const played = captions.filter(({ at }) => Number(at) >= from).flatMap(({ text }) => wordsOf(text));
  if (heard.length === 0 || played.length === 0) return false;
  return isShort ? heard.every((word) => played.includes(word)) : pairShare(heard, played) >= ECHO_SHARE;
}

/** Pairs and not words: nearly every answer holds all the words of a short question, but in another order. */
function pairShare(heard: string[], reference: string[]): number {
  const pairsOf = (words: string[]) => words.slice(1).map((word, at) => `${words[at]} ${word}`);
  const known = new Set(pairsOf(reference));
  const pairs = pairsOf(heard);
  return pairs.filter((pair) => known.has(pair)).length / pairs.length;
}
