export type DictationSupport =
  | { supported: true; assetsInstalled: boolean }
  /** `message` is a sentence for Settings. */
  | { supported: false; reason: "chip" | "macos" | "engine"; message: string };

/** What the shell needs to know of dictation. */
export interface Dictation {
  /** Asks the speech engine, once a launch. Until it has answered, `support` goes by chip and system. */
  probe(): Promise<void>;
  support(): DictationSupport;
  /** What a set-up by the first onboarding flow lacks today, if anything. */
  unfinishedSetup(): Promise<"permissions" | "speech-model" | null>;
  /** Adds what is selected in the app in front to the Dictionary. */
  quickAdd?(): void;
}

/** A build without dictation's windows and speech engine. */
export const noDictation: Dictation = {
  probe: async () => {},
  support: () => ({
    supported: false,
    reason: "chip",
    message: "Dictation is not available on this computer.",
  }),
  unfinishedSetup: async () => null,
};
