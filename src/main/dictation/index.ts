/** Dictation as the main process has it: whether it can run, the choice to use it, its keys and its small windows. */

import { zpDash } from "../../common/contract/app.ts";
import { zpWindowsDictation } from "../../common/contract/dictation.ts";
import { zpMicrophone } from "../../common/contract/microphone.ts";
import type { Backend } from "../backend/index.ts";
import type { Domain } from "../base/domain.ts";
import type { Host } from "../base/host.ts";
import { createBatteryWarning } from "./battery.ts";
import { createDictationCard } from "./card.ts";
import { createComposerDictation } from "./composer/index.ts";
import { registerDictationChoice } from "./dictation-choice.ts";
import { registerDictationKeyOperations } from "./dictation-key-operations.ts";
import { createDictionaryShortcut } from "./dictionary-shortcut.ts";
import { registerDictionaryShortcutOperations } from "./dictionary-shortcut-operations.ts";
import { createFocusHandBack, type FocusHandBack } from "./focus-hand-back.ts";
import { createFocusTrace, traceFocus } from "./focus-trace.ts";
import { followGlobalDictionary, type GlobalDictionaryNeeds } from "./global-dictionary.ts";
import {
  createWindowsDictation,
  type WindowsDictation,
  type WindowsDictationNeeds,
} from "./on-windows/index.ts";
import { createQuickAdd } from "./quick-add.ts";
import { createSpeechEngine, type SpeechEngine } from "./support/speech-engine.ts";
import { type UnfinishedSetup, unfinishedSetup } from "./support/unfinished-setup.ts";
import { registerAnimationSwitch } from "./surfaces/animation-switch.ts";
import { createDictationSurfaces, type DictationSurfaces } from "./surfaces/index.ts";
import { createRuntimeGate } from "./surfaces/runtime-gate.ts";

export type { DictationSupport } from "./support/support-rules.ts";

/** When the pages of the pill and the live words are loaded. Sooner, they would slow down the dashboard. */
const WINDOWS_AFTER_MS = 3000;

export interface DictationNeeds {
  logins: WindowsDictationNeeds["logins"];
  shell: WindowsDictationNeeds["shell"];
  backend: Pick<
    Backend,
    | "activity"
    | "backendPermissionStatus"
    | "backendRequest"
    | "onEvent"
    | "onSignInChecked"
    | "restartBackend"
    | "setDictationKey"
    | "status"
    | "waitForBackendPermissionCheck"
  >;
  cloud: GlobalDictionaryNeeds["cloud"];
  isPopoverShown(): boolean;
}

export interface Dictation
  extends Domain,
    Pick<SpeechEngine, "support">,
    Pick<FocusHandBack, "takeActivation"> {
  /** On Windows, the choice and the answers that the backend program has elsewhere. Null on any other system. */
  readonly windows: Pick<WindowsDictation, "answer" | "isChosen"> | null;
  /** Whether there is a dictation, or a card whose words the user still has to take. */
  isUnderWay(): boolean;
  /** What a set-up by the first onboarding flow lacks today, if anything. */
  unfinishedSetup(): Promise<UnfinishedSetup>;
}

export function createDictation(host: Host, needs: DictationNeeds): Dictation {
  const { backend, isPopoverShown } = needs;
  const { os, analytics, clock, desktop, features, flags, pages, settings } = host;
  const isChosen = () => features().dictation;
  const engine = createSpeechEngine({
    app: host.desktop.app,
    env: host.env,
    clock: host.clock,
    log: host.log,
    supportChanged,
    isQuitting: host.quit.isQuitting,
  });
  const shortcut = createDictionaryShortcut({
    clock: host.clock,
    settings,
    shortcuts: host.desktop.shortcuts,
    pressed: () =>
      void selection.quickAdd().catch((error) => host.errors.reportError("dictionary-quick-add", error)),
    isQuitting: host.quit.isQuitting,
  });

  const windows = os === "win32" ? createWindowsDictation(host, { ...needs, chosenChanged }) : null;
  const isDictating = () => windows?.isDictating() ?? backend.activity().dictationState !== "idle";

  const selection = createQuickAdd(host, { backend, isDictating });
  /**
   * Takes the keys for the Dictionary from the system. Where dictation can't run, other apps keep them, and
   * also on Windows, where no selection can be read.
   */
  const takeShortcut = () => os !== "win32" && engine.support().supported && shortcut.resume();

  const trace = createFocusTrace(host);
  const gate = createRuntimeGate({ clock, flags, backend, isChosen, looked: sync });
  const handBack = createFocusHandBack(host, {
    isDictating,
    isPopoverShown,
    showPanelsAgain: () => surfaces.sync(),
  });
  const surfaces = createDictationSurfaces(host, {
    isChosen,
    mayShow: windows?.hasNews ?? gate.isOpen,
    gateText: gate.text,
    current: windows?.current ?? backend.status.snapshot,
    pillPressed: handBack.pillPressed,
  });
  const card = createDictationCard(host, handBack);
  const battery = createBatteryWarning(host, surfaces.setBatteryLow);
  const composer = createComposerDictation(host, { backend, surfaces, mayShow: gate.isOpen, trace });

  (windows ?? backend).onEvent((event) => {
    surfaces.hear(event);
    card.hear(event);
  });
  backend.onSignInChecked((isSignedIn) => isSignedIn || windows?.cancel());
  settings.onSwitch("liveTranscript", surfaces.sync);
  traceFocus(host, trace, backend.onEvent);
  followPower(desktop.power, surfaces);
  followGlobalDictionary(host, needs);

  function sync(): void {
    surfaces.sync();
    if (!isChosen()) card.release();
  }

  function chosenChanged(): void {
    sync();
    pages.push(zpDash.members.onAppFeaturesChanged, features());
  }

  /** The speech engine has answered late. The start had to go by the kind of computer, and was wrong. */
  function supportChanged(): void {
    if (!takeShortcut()) shortcut.unregister();
    chosenChanged();
    backend.restartBackend("Updating dictation...", "dictation-support-changed");
  }

  return {
    windows,
    support: engine.support,
    unfinishedSetup: () => unfinishedSetup({ permissions: desktop.permissions, backend }),
    takeActivation: handBack.takeActivation,
    isUnderWay: () => isDictating() || card.isShown() || selection.isUnderWay(),

    operations(registry) {
      if (windows) windows.registerOperations(registry);
      else {
        const { sound, failed } = zpMicrophone.members;
        registry.notOnThisComputer(zpWindowsDictation.members.request, sound, failed);
      }
      registerDictationChoice(registry, { flags, features, backend, pages, analytics, windows });
      registerDictationKeyOperations(registry, { settings, backend });
      registerDictionaryShortcutOperations(registry, shortcut);
      registerAnimationSwitch(registry, settings, surfaces.sync);
      for (const part of [surfaces, card, battery, composer]) part.registerOperations(registry);
    },
    running: () => ({ dictation: isDictating() }),

    startSteps: {
      prepare: { "support probe": engine.probe },
      settle: { "support probe": engine.probe },
      serve: { "support probe": engine.launchIsSettled, "dictionary shortcut": takeShortcut },
      afterWindow: {
        windows: () => host.quit.cancelOnQuit(clock.after(WINDOWS_AFTER_MS, surfaces.prepare)),
        "Windows dictation": windows?.start ?? (() => {}),
        "battery warning": () => host.quit.cancelOnQuit(battery.start()),
      },
    },
    quitSteps: {
      release: {
        "dictionary shortcut": shortcut.unregister,
        windows: gate.stop,
        "message box": composer.stop,
        "Windows dictation": windows?.close ?? (() => {}),
      },
    },
  };
}

/** Hides the windows while the computer sleeps or is locked. Displays may have changed when it wakes. */
function followPower(power: Host["desktop"]["power"], { hide, recover }: DictationSurfaces): void {
  for (const event of ["suspend", "lock-screen", "user-did-resign-active"] as const) power.on(event, hide);
  for (const event of ["resume", "unlock-screen", "user-did-become-active"] as const)
    power.on(event, () => recover(event));
}
