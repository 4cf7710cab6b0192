export type DictationSupport =
  | { supported: true; assetsInstalled: boolean }
  /** `message` is a sentence for Settings. */
  | { supported: false; reason: "chip" | "macos" | "engine"; message: string };

/** What turns speech into text on this computer. */
export interface SpeechEngine {
  /** Asks the engine once a launch; a second call joins the first. Until it has answered, `support` goes by chip and system. */
  probe(): Promise<void>;
  support(): DictationSupport;
  /** What a set-up by the first onboarding flow lacks today, if anything. */
  unfinishedSetup(): Promise<"permissions" | "speech-model" | null>;
  /** Adds what is selected in the app in front to the Dictionary. */
  quickAdd?(): void;
}

/** This build has none. */
export const noSpeechEngine: SpeechEngine = {
  probe: async () => {},
  support: () => ({
    supported: false,
    reason: "chip",
    message: "Dictation is not available on this computer.",
  }),
  unfinishedSetup: async () => null,
};
