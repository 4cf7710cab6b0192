/** Dictation as the main process has it: whether it can run, the choice to use it, and its keys. */
import type { Backend } from "../backend/index.ts";
import type { Domain } from "../base/domain.ts";
import type { Host } from "../base/host.ts";
import { zpDash } from "../contract/zp-dash.ts";
import { zpWindowsDictation } from "../contract/zp-windows-dictation.ts";
import { registerDictationChoice } from "./dictation-choice.ts";
import { registerDictationKeyOperations } from "./dictation-key-operations.ts";
import { createDictionaryShortcut } from "./dictionary-shortcut.ts";
import { registerDictionaryShortcutOperations } from "./dictionary-shortcut-operations.ts";
import { createSpeechEngine, type SpeechEngine } from "./support/speech-engine.ts";

export type { DictationSupport } from "./support/support-rules.ts";

export interface DictationNeeds {
  backend: Pick<Backend, "activity" | "backendRequest" | "restartBackend" | "setDictationKey">;
}

export interface Dictation extends Domain, Pick<SpeechEngine, "support"> {
  /** What a set-up by the first onboarding flow lacks today, if anything. */
  unfinishedSetup(): Promise<"permissions" | "speech-model" | null>;
}

export function createDictation(host: Host, { backend }: DictationNeeds): Dictation {
  const { os, analytics, features, flags, pages, settings } = host;
  const engine = createSpeechEngine({
    app: host.desktop.app,
    env: host.env,
    clock: host.clock,
    log: host.log,
    supportChanged,
  });
  const shortcut = createDictionaryShortcut({
    clock: host.clock,
    settings,
    shortcuts: host.desktop.shortcuts,
    pressed() {},
    isQuitting: host.quit.isQuitting,
  });

  function supportChanged(): void {
    pages.push(zpDash.members.onAppFeaturesChanged, features());
    backend.restartBackend("Updating dictation...", "dictation-support-changed");
  }

  return {
    support: engine.support,
    unfinishedSetup: async () => null,

    operations(registry) {
      if (os !== "win32") registry.notOnThisComputer(zpWindowsDictation.members.request);
      registerDictationChoice(registry, { flags, features, backend, pages, analytics });
      registerDictationKeyOperations(registry, { settings, backend });
      registerDictionaryShortcutOperations(registry, shortcut);
    },
    running: () => ({ dictation: backend.activity().dictationState !== "idle" }),

    startSteps: {
      prepare: { "support probe": engine.probe },
      settle: { "support probe": engine.probe },
      serve: { "support probe": engine.launchIsSettled },
    },
    quitSteps: { release: { "dictionary shortcut": shortcut.unregister } },
  };
}
