/**
 * Dictation on Windows, where no backend program does it: agy hears the words, and this computer keeps them. To the
 * dictation windows and the pages it looks like the backend program, with the same events and answers.
 */
import { join } from "node:path";
import { zpBackend } from "../../../common/contract/backend.ts";
import {
  type AgyState,
  type WindowsDictationStatus,
  zpWindowsDictation,
} from "../../../common/contract/dictation.ts";
import type { BackendEvent, BackendResult } from "../../../common/contract/records/backend.ts";
import { fieldsOf } from "../../../common/rules/loose-json.ts";
import type { Listen } from "../../../platform/desktop.ts";
import { Signal } from "../../../platform/signal.ts";
import { readJsonFile, writeWhole } from "../../base/files/whole-file.ts";
import type { Host } from "../../base/host.ts";
import { answerWith, messageOf, type PageRegistry } from "../../base/page-registry.ts";
import type { AgentLogins, AgentShell } from "../../clis/index.ts";
import { type AgySpeech, createAgySpeech } from "../agy/agy-speech.ts";
import { createDictationController, type Dictated } from "./controller.ts";
import { createPageMicrophone } from "./microphone.ts";
import { rejectReason } from "./powershell/dictation-key.ts";
import { createKeyWatcher } from "./powershell/key-watcher.ts";
import { createPaster } from "./powershell/paster.ts";
import { powerShellScripts, type StartScript } from "./powershell/script-run.ts";
import { createDictationStore, type DictationStore } from "./store/index.ts";
import { countWords } from "./store/words.ts";

export interface WindowsDictationNeeds {
  logins: Pick<AgentLogins, "envFor" | "statusOf">;
  shell: Pick<AgentShell, "resolveExecutable" | "runEnv" | "warmLoginPath">;
  /** The choice has changed, and with it what the app offers. */
  chosenChanged(): void;
  /** Tests have no PowerShell. */
  startScript?: StartScript;
}

export interface WindowsDictation {
  /** What the user has chosen. It holds while agy is still starting, or can't. */
  isChosen(): boolean;
  /** Rejects with a sentence for the user. */
  setChosen(on: boolean): Promise<void>;
  isDictating(): boolean;
  /** Whether there is something to show, an error included. */
  hasNews(): boolean;
  cancel(): void;
  /** Answers what the pages ask of the backend program elsewhere. Null for what only that has. */
  answer(method: string, path: string, body: unknown): Promise<BackendResult | null>;
  /** What the pill shows now. */
  current(): BackendEvent;
  readonly onEvent: Listen<[event: BackendEvent]>;
  registerOperations(registry: PageRegistry): void;
  start(): Promise<void>;
  close(): Promise<void>;
}

const SIGNED_OUT = "Sign in to Tamsel before using dictation.";
const NO_AGY = "Install agy in Settings > Agents, then sign in.";
const NO_STORE =
  "Tamsel cannot read its dictation history, so dictation is off. Restart Tamsel to try again.";
/** agy takes its time, above all on its first start. */
const AGY_TIMEOUT_MS = 25_000;

export function createWindowsDictation(host: Host, needs: WindowsDictationNeeds): WindowsDictation {
  const { account, clock, dataDir, desktop, env, log, pages } = host;
  const { logins, shell, startScript = powerShellScripts(env) } = needs;
  const events = new Signal<[BackendEvent]>();
  const choiceFile = join(dataDir, "windows-dictation.json");
  const stored = readChoice(choiceFile);
  let isChosen = stored.enabled;
  const store = openStore();
  /** The login under which agy was last started. */
  let engineLogin = "";

  const paste = createPaster(startScript, clock, desktop.clipboard);
  const microphone = createPageMicrophone(host, {
    hear: (pcm) => controller.hear(pcm),
    level: (value) => tell({ type: "level", value }),
    failed: (why) => controller.microphoneFailed(why),
  });
  const controller = createDictationController({
    clock,
    log,
    keys: createKeyWatcher(startScript, clock),
    key: stored.key,
    microphone,
    createSpeech,
    captureTarget: paste.captureTarget,
    paste: (words, how) => paste.paste(words, { ...how, enter: store?.autoEnter() === true }),
    save: (choice) => writeWhole(choiceFile, JSON.stringify(choice), { ownerOnly: true }),
    refusal: () => (account.currentUser() ? "" : SIGNED_OUT),
    handsFree: () => store?.continuous() !== false,
    rewrite: (heard) => store?.applyWords(heard).text ?? heard,
    keep,
  });

  function openStore(): DictationStore | null {
    try {
      return createDictationStore({ file: join(dataDir, "windows-dictation-store.json"), clock, log });
    } catch (error) {
      host.errors.reportError("dictation-store", error);
      return null;
    }
  }

  // --------------------------------------------------------------------------------------------------------- agy

  const loginVariables = () => logins.envFor("agy", "");
  const loginText = () => JSON.stringify(Object.entries(loginVariables()).sort());

  function createSpeech(): AgySpeech {
    const variables = shell.runEnv(loginVariables());
    const executable = shell.resolveExecutable("agy", variables.PATH);
    // Anything else would need a shell, and agy itself is a program.
    if (!executable.toLowerCase().endsWith(".exe")) throw new Error(NO_AGY);
    engineLogin = loginText();
    return createAgySpeech({
      executable,
      cwd: join(dataDir, "agy-dictation"),
      env: variables,
      timeoutMs: AGY_TIMEOUT_MS,
      clock,
    });
  }

  async function agyState(): Promise<AgyState> {
    // Between dictations, an agy of another login than the active one has to go.
    if (engineLogin && engineLogin !== loginText() && isIn("idle", "error")) controller.releaseEngine();
    const variables = shell.runEnv(loginVariables());
    if (!shell.resolveExecutable("agy", variables.PATH)) return { installed: false, signedIn: false };
    return { installed: true, signedIn: (await logins.statusOf("agy", loginVariables())).loggedIn };
  }

  // ------------------------------------------------------------------------------------------------------- events

  /** The dictation windows hear it as from the backend program. The dashboard shows the status in its own way. */
  function tell(event: BackendEvent): void {
    events.emit(event);
    for (const page of pages.all())
      if (page.kind === "overlay" || page.kind === "card")
        pages.pushTo(page, zpBackend.members.onEvent, event);
  }

  let last = controller.status();
  controller.onChange((status) => {
    // An error is shown once, and not again because agy is ready by now.
    const isOldError = last.state === "error" && last.error === status.error && last.ready !== status.ready;
    last = status;
    if (status.state === "off") paste.close();
    pages.push(zpWindowsDictation.members.onChange, status);
    if (!isOldError) tell(eventFor(status));
    if (!isOldError && status.state === "error") void notify(status.error);
    if (status.state === "recording" && status.text) tell({ type: "transcript_partial", text: status.text });
  });

  /** Where the pill can't show, nobody would see what went wrong. */
  async function notify(error: string): Promise<void> {
    if (await desktop.windows.canShowPanels()) return;
    const open = () => void host.mainWindow.openDashboard("history", { userAsked: true });
    desktop.notifications.show({ title: "Dictation", body: error }, open);
  }

  function keep(dictated: Dictated): boolean {
    try {
      if (!store) throw new Error(NO_STORE);
      const { changedBy } = store.applyWords(dictated.rawText);
      const row = store.logDictation({ ...dictated, changedBy });
      const dashboard = host.mainWindow.dashboard();
      if (dashboard) pages.pushTo(dashboard, zpBackend.members.onEvent, { type: "dictation", ...row });
      return true;
    } catch (error) {
      log(`[windows-dictation] history save failed: ${messageOf(error)}`);
      if (dictated.releaseToPasteMs === null) showWords(dictated);
      return false;
    }
  }

  /** Shows words on the card that were neither pasted nor saved, since they are nowhere else. */
  function showWords({ text, durationMs }: Dictated): void {
    tell({
      type: "no_target",
      text,
      words: countWords(text),
      duration_sec: durationMs / 1000,
      reason: "failed",
    });
  }

  // ------------------------------------------------------------------------------------------------------- choice

  async function setChosen(on: boolean): Promise<void> {
    if (!account.currentUser()) throw new Error(SIGNED_OUT);
    if (on && !store) throw new Error(NO_STORE);
    if (on) await paste.warm();
    await controller.setEnabled(on);
    if (isChosen === on) return;
    isChosen = on;
    needs.chosenChanged();
  }

  const isIn = (...states: WindowsDictationStatus["state"][]) => states.includes(controller.status().state);

  return {
    isChosen: () => isChosen,
    setChosen,
    isDictating: () => isIn("starting", "recording", "transcribing"),
    hasNews: () => !isIn("off", "idle"),
    cancel: controller.cancel,
    current: () => eventFor(controller.status()),
    onEvent: events.listen,
    close: async () => {
      paste.close();
      await controller.close();
    },

    async answer(method, path, body) {
      const [route, query] = path.split("?");
      if (route !== "/api/dictation/stop") return store?.handle(method, path, body) ?? null;
      if (new URLSearchParams(query).get("cancel") === "true") controller.cancel();
      else if (isIn("recording")) await controller.toggle();
      return { status: 200, data: { ok: true } };
    },

    /** The user's choice stays whatever happens here, and the next start tries again. */
    async start() {
      for (const event of ["lock-screen", "suspend"] as const) desktop.power.on(event, controller.cancel);
      if (!isChosen) return;
      try {
        if (!store) throw new Error(NO_STORE);
        await shell.warmLoginPath();
        await paste.warm();
        await controller.setEnabled(true);
      } catch (error) {
        controller.fail(messageOf(error));
      }
    },

    registerOperations(registry) {
      microphone.registerOperations(registry);
      registry.handle(
        zpWindowsDictation.members.request,
        (_, sent) =>
          answerWith(async () => {
            const command = fieldsOf(sent);
            if (command.action === "agy") return { agy: await agyState() };
            await obey(command);
            return controller.status();
          }),
        { refused: { ok: false, error: "This page cannot control dictation." } },
      );
    },
  };

  async function obey({ action, ...sent }: Record<string, unknown>): Promise<void> {
    switch (action) {
      case "status":
        return;
      case "enabled":
        return setChosen(sent.enabled === true);
      case "toggle":
        if (account.currentUser()) return controller.toggle();
        controller.cancel();
        throw new Error(SIGNED_OUT);
      case "cancel":
        return controller.cancel();
      case "capture":
        return sent.on === true ? controller.suspendKeys() : controller.resumeKeys();
      case "key": {
        const reason = rejectReason(sent.key);
        if (reason) throw new Error(reason);
        return controller.setKey(sent.key);
      }
      default:
        throw new Error("Unknown dictation action.");
    }
  }
}

/** The status as the backend program would tell it. */
function eventFor({ state, error, ready, locked }: WindowsDictationStatus): BackendEvent {
  switch (state) {
    case "error":
      return { type: "error", message: error, windowsDictation: true };
    case "starting":
    case "recording":
      if (state === "starting" && !ready)
        return { type: "backend_starting", message: "Getting ready. Speak when the wave appears." };
      return { type: "state", state: locked ? "locked" : "recording" };
    case "transcribing":
      return { type: "state", state };
    default:
      return { type: "state", state: "idle" };
  }
}

function readChoice(file: string): { enabled: boolean; key: unknown } {
  const found = readJsonFile(file);
  const { enabled, key } = fieldsOf(found.state === "read" && found.value);
  return { enabled: enabled === true, key };
}
