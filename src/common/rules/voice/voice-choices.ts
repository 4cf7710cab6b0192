/** What the user can choose for Wren, in the order in which it is shown. The first of each list is the default. */
import type { TalkModel, TalkPause, Voice } from "../../contract/records/voice.ts";

export const VOICES: readonly Voice[] = [
  "marin",
  "cedar",
  "alloy",
  "ash",
  "ballad",
  "coral",
  "echo",
  "sage",
  "shimmer",
  "verse",
];

export const MODELS: readonly TalkModel[] = [
  "gpt-realtime-mini",
  "gpt-realtime-2.1-mini",
  "gpt-realtime-2.1",
];

/** How many ms of silence end the user's turn. */
export const PAUSES: Readonly<Record<TalkPause, number>> = { short: 700, normal: 1200, long: 2000 };

export const DEFAULT_NAME = "Marin";
export const NAME_CHARS = 24;
export const STYLE_CHARS = 300;

const KEY_START = "sk-";
export const KEY_EXAMPLE = `${KEY_START}...`;

/** For a page that decides whether a key is worth sending. The main process is stricter. */
export const looksLikeKey = (text: string) => /^sk-\S{20,}$/.test(text.trim());

/** Empty for anything but an OpenAI key. */
export function cleanKey(text: unknown): string {
  const key = typeof text === "string" ? text.trim() : "";
  return /^sk-[\w-]{20,}$/.test(key) ? key : "";
}

export const NOT_A_KEY = `That does not look like an OpenAI API key. It starts with "${KEY_START}".`;
