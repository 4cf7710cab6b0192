/** The backend program, kept running as a child. Dictation, meetings and notices reach it through this module. */
import { join } from "node:path";
import { zpBackend } from "../../common/contract/backend.ts";
import type { NotificationSwitches } from "../../common/contract/records/backend.ts";
import type { Listen } from "../../platform/desktop.ts";
import { Signal } from "../../platform/signal.ts";
import type { Domain } from "../base/domain.ts";
import type { Host } from "../base/host.ts";
import { platformFeatures } from "../base/platform-features.ts";
import type { AgentShell } from "../clis/index.ts";
import { accountDiagnosticsOutbox, accountFolder, prepareAccountDb } from "./account-folders.ts";
import { backendLaunch } from "./backend-launch.ts";
import { type BackendRelayParts, registerBackendRelay } from "./backend-relay.ts";
import type { BackendRequester } from "./backend-rpc.ts";
import { type BackendSupervisor, createBackendSupervisor } from "./backend-supervisor.ts";
import { type DictationGate, dictationGateState } from "./dictation-gate.ts";
import { createNudgeAwareRequest } from "./nudge-requests.ts";
import { registerRecordings } from "./recordings.ts";

export { accountDiagnosticsOutbox, accountFolder } from "./account-folders.ts";
export type { BackendRequester } from "./backend-rpc.ts";
export { type DictationGate, dictationGateState } from "./dictation-gate.ts";
export { localGet } from "./local-get.ts";

export interface BackendNeeds {
  shell: Pick<AgentShell, "resolveExecutable">;
  /** Where dictation needs no backend program: answers its routes, and null for any other. */
  dictationStore?: BackendRelayParts["dictationStore"];
}

export interface Backend extends Domain, BackendSupervisor {
  dictationGate(): Promise<DictationGate>;
  /** A backend request that also answers for the notification switches where there is no backend. */
  readonly nudgeAwareRequest: BackendRequester;
  readonly onNotificationSwitches: Listen<[heard: Partial<NotificationSwitches>]>;
}

export function createBackend(host: Host, { shell, dictationStore }: BackendNeeds): Backend {
  const { account, dataDir, desktop, env, errors, features, flags, pages, quit } = host;
  const { localBackend } = platformFeatures(host.os);
  const dbPath = () => prepareAccountDb(dataDir, account.currentUser(), errors.reportError);
  const dictationKeycode = () => host.settings.currentDictationHotkey().keycode;
  const dictationChosen = () => features().dictation;
  const dictationGate = () => dictationGateState({ account, flags, dictationChosen });

  const launch = () =>
    backendLaunch({
      app: desktop.app,
      env,
      dataDir,
      logDir: host.logDir,
      dbPath: dbPath(),
      diagnosticsDir: accountDiagnosticsOutbox(dataDir, account.currentUser()),
      deviceId: account.deviceId(),
      keycode: dictationKeycode(),
      agyProgram: shell.resolveExecutable("agy"),
      isOnboarded: flags.isOnboarded(),
      dictationChosen: dictationChosen(),
    });

  const supervisor = createBackendSupervisor({
    clock: host.clock,
    log: host.log,
    errors,
    analytics: host.analytics,
    notifications: desktop.notifications,
    downloadPage: env.TAMSEL_DOWNLOAD_PAGE,
    openDashboard: host.mainWindow.openDashboard,
    launch,
    isPackaged: desktop.app.isPackaged,
    dbPath,
    dictationGate,
    dictationChosen,
    dictationKeycode,
    isOnboarded: flags.isOnboarded,
    offersMeetings: () => features().meetings && dictationChosen(),
    tellPages: (event) => pages.push(zpBackend.members.onEvent, event),
    isQuitting: quit.isQuitting,
    mayRun: () => localBackend && !account.isBeingDeleted(),
  });

  const switchesHeard = new Signal<[Partial<NotificationSwitches>]>();
  const nudgeAwareRequest = createNudgeAwareRequest({
    request: supervisor.backendRequest,
    file: localBackend ? null : join(dataDir, "agent-notifications.json"),
    report: errors.reportError,
    heard: (switches) => switchesHeard.emit(switches),
  });

  pages.onLoaded((page) => {
    if (page.kind === "dashboard" || page.kind === "menubar")
      pages.pushTo(page, zpBackend.members.onEvent, supervisor.status.snapshot());
  });

  return {
    ...supervisor,
    dictationGate,
    nudgeAwareRequest,
    onNotificationSwitches: switchesHeard.listen,

    operations(registry) {
      registerBackendRelay(registry, {
        request: nudgeAwareRequest,
        dictationStore,
        dictationGate,
        pauseDictationKey: (reason) => supervisor.setBackendActive(false, reason),
      });
      registerRecordings(registry, {
        files: desktop.files,
        folder: () => accountFolder(dataDir, account.currentUser()),
      });
    },

    startSteps: {
      serve: {
        "power recovery": () => supervisor.registerPowerRecovery(desktop.power),
        program: supervisor.ensureBackend,
      },
      afterWindow: { "health watch": () => localBackend && quit.cancelOnQuit(supervisor.startWatch()) },
    },
    quitSteps: { exit: { program: supervisor.stopBackend } },
  };
}
