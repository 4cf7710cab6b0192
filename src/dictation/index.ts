/** Dictation as the main process has it: whether it can run, the choice to use it, and its keys. */
import type { Backend } from "../backend/index.ts";
import type { Domain } from "../base/domain.ts";
import type { Host } from "../base/host.ts";
import { zpWindowsDictation } from "../contract/zp-windows-dictation.ts";
import { registerDictationChoice } from "./dictation-choice.ts";
import { registerDictationKeyOperations } from "./dictation-key-operations.ts";
import { createDictionaryShortcut } from "./dictionary-shortcut.ts";
import { registerDictionaryShortcutOperations } from "./dictionary-shortcut-operations.ts";
import { noSpeechEngine, type SpeechEngine } from "./speech-engine.ts";

export type { DictationSupport } from "./speech-engine.ts";

export interface DictationNeeds {
  backend: Pick<Backend, "activity" | "backendRequest" | "restartBackend" | "setDictationKey">;
}

export interface Dictation extends Domain, Pick<SpeechEngine, "support" | "unfinishedSetup"> {}

export function createDictation(host: Host, { backend }: DictationNeeds): Dictation {
  const { os, analytics, features, flags, pages, settings } = host;
  const engine = noSpeechEngine;
  const shortcut = createDictionaryShortcut({
    clock: host.clock,
    settings,
    shortcuts: host.desktop.shortcuts,
    pressed: () => engine.quickAdd?.(),
    isQuitting: host.quit.isQuitting,
  });

  return {
    support: engine.support,
    unfinishedSetup: engine.unfinishedSetup,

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
      serve: { "dictionary shortcut": () => os === "darwin" && engine.quickAdd && shortcut.resume() },
    },
    quitSteps: { release: { "dictionary shortcut": shortcut.unregister } },
  };
}
