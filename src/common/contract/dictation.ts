import type { Answer } from "./answers.ts";
import { bridgeObject, packedNotice, push, request } from "./operations.ts";
import type { Rect } from "./records/geometry.ts";

export type WindowsDictationCommand =
  | { action: "status" | "agy" | "toggle" | "cancel" }
  | { action: "enabled"; enabled: boolean }
  /** On while a new key is being recorded, so that the old one does nothing. */
  | { action: "capture"; on: boolean }
  | { action: "key"; key: WindowsDictationKey };

export interface WindowsDictationKey {
  code: string;
  mods: ("Control" | "Alt" | "Shift" | "Meta")[];
}

export interface WindowsDictationStatus {
  enabled: boolean;
  state: "off" | "idle" | "starting" | "recording" | "transcribing" | "error";
  /** The words heard so far. */
  text: string;
  error: string;
  /** The key as it is shown, such as "Right Ctrl". */
  shortcut: string;
  key: WindowsDictationKey;
  /** Hands-free: the recording goes on without the key being held. */
  locked: boolean;
  ready: boolean;
  busy: boolean;
}

export interface AgyState {
  installed: boolean;
  /** Null when agy didn't say. */
  signedIn: boolean | null;
}

/** Exists on every platform, but only Windows answers: elsewhere a request fails. */
export const zpWindowsDictation = bridgeObject("zpWindowsDictation", ["dashboard"], {
  request: request<[command: WindowsDictationCommand], Answer<WindowsDictationStatus | { agy: AgyState }>>(),
  onChange: push<WindowsDictationStatus>(),
});

export const dictationOperations = {
  setComposerFocus: packedNotice((focused: unknown) => Boolean(focused)),
  startDictation: request<[composer: Rect], { ok: boolean; error?: string }>(),
};
