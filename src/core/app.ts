/**
 * Puts the app together: every object is made once, in order, and handed to those that need it. The rooms around it:
 *
 *   lifecycle/   start-up and quit as lists of steps, and the hooks in between
 *   window/      the main window and its panes, with its looks/ and its menu/
 *   gate/        how far the person has come, and what is turned on for them
 *   cloud/       the account's session and the cloud service
 *   backend/     the dictation backend program, kept running as a child
 *   settings/    what the person has chosen, and the operations that change it
 *   folders/     where data and logs lie
 *   reports/     faults, dead pages and product events
 *   operations/  the list of what pages may call, and the handlers that have no room of their own
 */
import { join } from "node:path";
import { createAgents, modesArgument } from "../agents/index.ts";
import { accountDiagnosticsOutbox, prepareAccountDb } from "../backend/account-folders.ts";
import { backendLaunch } from "../backend/backend-launch.ts";
import { dictationGateState } from "../backend/dictation-gate.ts";
import { type Backend, createBackend } from "../backend/index.ts";
import { noAnalytics } from "../base/analytics.ts";
import { trackAppPages } from "../base/app-pages.ts";
import { type Clock, systemClock } from "../base/clock.ts";
import { createErrorReports, reporterInLog } from "../base/error-reports.ts";
import { createFlagFiles } from "../base/flag-files.ts";
import { createPageRegistry } from "../base/page-registry.ts";
import { platformFeatures } from "../base/platform-features.ts";
import { createSecretStore } from "../base/secret-store.ts";
import { createSettingsStore } from "../base/settings-store.ts";
import { systemVault } from "../base/system-vault.ts";
import { createCloud } from "../cloud/index.ts";
import { zpBackend } from "../contract/zp-backend.ts";
import { zpDash } from "../contract/zp-dash.ts";
import { createDictionaryShortcut } from "../dictation/dictionary-shortcut.ts";
import { noDictation } from "../dictation/index.ts";
import type { ChromiumDesktop } from "../platform/chromium/desktop.ts";
import type { AppParts, Footing, Person } from "./app-parts.ts";
import { currentAppFeatures } from "./gate/app-features.ts";
import { createLaunchGate } from "./gate/launch-gate.ts";
import type { Launch } from "./launch.ts";
import { installAppHooks } from "./lifecycle/app-hooks.ts";
import { setupQuitHandler } from "./lifecycle/quit.ts";
import { currentRunningCounts, quitSteps } from "./lifecycle/quit-steps.ts";
import { startupSteps } from "./lifecycle/startup.ts";
import { runSteps } from "./lifecycle/steps.ts";
import { hasDisplay } from "./open-desktop.ts";
import { turnParticipants } from "./turn-participants.ts";
import { createThemeSchedule } from "./window/looks/theme-schedule.ts";
import { createThemeStore } from "./window/looks/theme-store.ts";
import { createMainWindow } from "./window/main-window.ts";
import { createChatSwitchKeys } from "./window/menu/chat-switch-keys.ts";
import { createPaneRouter } from "./window/open-dashboard.ts";
import { onboardingArgs } from "./window/pane-arguments.ts";

export interface App extends AppParts {
  /**
   * Narrows the desktop that Footing declares, so callers of startApp get the Chromium members
   * without a cast.
   */
  readonly desktop: ChromiumDesktop;
  /** False on a computer without a display. */
  readonly isOnScreen: boolean;
}

/** The browser takes longest, so everything that needs no window is done while it starts. */
export async function startApp(launched: Launch, clock: Clock = systemClock): Promise<App> {
  const { desktop } = launched;
  const footing = layFooting(launched, clock);
  const parts = assemble(footing, meetPerson(footing));
  // Comes before the first await, so the hooks are in place before this function waits for the
  // browser to be ready.
  installAppHooks(parts);
  // Started but not awaited yet, so the steps run alongside the browser's start. Awaiting here
  // would put the two waits one after the other.
  const steps = runSteps("startup", startupSteps(parts), footing.errors.reportError);
  await Promise.all([desktop.app.whenReady(), steps]);
  // The spread makes a shallow copy: the result is a new object, but it shares its stores and the
  // timers array with the parts that the hooks and quit steps hold.
  return { ...parts, desktop, isOnScreen: hasDisplay(launched) };
}

/**
 * Makes the objects that need neither an account nor a window. The error reports come first
 * because the settings, flags and secrets stores are each handed reportError, and the registry
 * comes before the page tracking that takes it.
 */
function layFooting({ os, env, home, dataDir, logDir, log, desktop }: Launch, clock: Clock): Footing {
  const errors = createErrorReports(reporterInLog(log));
  const registry = createPageRegistry({ log });
  return {
    desktop,
    env,
    clock,
    home,
    dataDir,
    logDir,
    log,
    errors,
    registry,
    pages: trackAppPages(desktop.app, registry),
    settings: createSettingsStore(dataDir, errors.reportError),
    flags: createFlagFiles({ dataDir, clock, reportError: errors.reportError }),
    secrets: createSecretStore({
      folder: dataDir,
      vault: systemVault(os, env),
      clock,
      report: errors.reportError,
    }),
    isQuietLaunch: env.TAMSEL_QUIET_LAUNCH === "1",
    timers: [],
  };
}

/**
 * Builds the account side on top of the footing. Features and the dictation gate are functions,
 * not values: each call works them out again from the account and flags, so callers should ask
 * when they need the answer and not keep an old one.
 */
function meetPerson(footing: Footing): Person {
  const { desktop, flags } = footing;
  const cloud = createCloud({ ...footing, app: desktop.app, shell: desktop.shell });
  const { account } = cloud;
  const dictation = noDictation;
  const features = () => currentAppFeatures({ os: desktop.app.os, account, dictation, flags });
  return {
    cloud,
    account,
    analytics: noAnalytics,
    dictation,
    features,
    dictationGate: () => dictationGateState({ account, flags, dictationChosen: () => features().dictation }),
  };
}

/**
 * Wires the objects that know each other. Where two need one another, the earlier gets an arrow
 * function that looks the later one up when called. Calling such a function before the later const
 * is set throws a ReferenceError, so the create functions must not call them while they are still
 * building.
 */
function assemble(footing: Footing, person: Person): AppParts {
  const shared = { ...footing, ...person };
  const { desktop, pages, dictation } = shared;
  // Opened by letPagesIn. The router's windowIpcReady waits for this promise first and for the
  // browser's whenReady after it, so it stays pending until both are through, whichever happens
  // first.
  const operationsRegistered = Promise.withResolvers<void>();

  // Made first because the router, the dictionary shortcut and the backend take isClosing or
  // isQuitting from it as plain values. In return it reaches the window, agents, backend and
  // finished parts through functions, as none of them exists yet.
  const quit = setupQuitHandler({
    ...desktop,
    ...shared,
    reportError: shared.errors.reportError,
    mainWindow: () => mainWindow.window(),
    runningCounts: () => currentRunningCounts(parts),
    steps: () => quitSteps(parts),
    flushChats: () => agents.flushChats(),
    stopBackend: () => backend.stopBackend(),
  });

  const theme = createThemeStore(shared.settings);
  const themeSchedule = createThemeSchedule({
    ...shared,
    theme,
    publish: (schedule) => pages.push(zpDash.members.onThemeScheduleChanged, schedule),
  });

  const mainWindow = createMainWindow({
    ...shared,
    theme,
    bridgesFolder: join(desktop.app.resourcesPath, "bridges"),
    // The dashboard gets the modes argument and each other pane the onboarding arguments, worked
    // out when the window asks for them.
    paneArguments: (name) => (name === "dashboard" ? [modesArgument()] : onboardingArgs(shared)),
  });
  const router = createPaneRouter({
    ...shared,
    mainWindow,
    windowIpcReady: operationsRegistered.promise.then(desktop.app.whenReady),
    isClosing: quit.isClosing,
  });
  const chatSwitch = createChatSwitchKeys({
    ...shared,
    os: desktop.app.os,
    windows: desktop.windows,
    mainWindow,
  });
  const dictionaryShortcut = createDictionaryShortcut({
    ...shared,
    shortcuts: desktop.shortcuts,
    // A dictation object without quickAdd makes the key press do nothing.
    pressed: () => dictation.quickAdd?.(),
    isQuitting: quit.isQuitting,
  });

  const agents = createAgents({
    ...shared,
    os: desktop.app.os,
    reportError: shared.errors.reportError,
    isOn: shared.settings.isOn,
    mainWindow: mainWindow.window,
    dashboard: mainWindow.dashboard,
  });
  // The participants are built from the agents and the agents need the participants, so they are
  // set in a second step once the agents exist.
  agents.setParticipants(turnParticipants({ agents }));
  // Must come after the agents, router and quit: hostBackend reads openDashboard and isQuitting
  // off them right away, not through a later lookup.
  const backend = hostBackend({ ...shared, agents, router, quit });
  const gate = createLaunchGate({ ...shared, backend, router });

  // The quit handler's runningCounts and steps read this const, so both work only once it is set.
  const parts: AppParts = {
    ...shared,
    theme,
    themeSchedule,
    mainWindow,
    router,
    chatSwitch,
    dictionaryShortcut,
    agents,
    backend,
    gate,
    quit,
    letPagesIn: operationsRegistered.resolve,
  };
  return parts;
}

function hostBackend(parts: Footing & Person & Pick<AppParts, "agents" | "quit" | "router">): Backend {
  const { desktop, env, dataDir, errors, account, flags, features } = parts;
  // Reads the current user on each call, so after a change of account the next call prepares that
  // user's database. Keeping the path would tie the backend to the earlier account.
  const dbPath = () => prepareAccountDb(dataDir, account.currentUser(), errors.reportError);
  const dictationKeycode = () => parts.settings.currentDictationHotkey().keycode;
  return createBackend({
    ...parts,
    notifications: desktop.notifications,
    downloadPage: env.TAMSEL_DOWNLOAD_PAGE,
    openDashboard: parts.router.openDashboard,
    // A function, so that each launch is put together from the account, hotkey, onboarding flag
    // and dictation choice of that moment. A backend started again after a change gets the new
    // values.
    launch: () =>
      backendLaunch({
        ...parts,
        app: desktop.app,
        dbPath: dbPath(),
        diagnosticsDir: accountDiagnosticsOutbox(dataDir, account.currentUser()),
        deviceId: account.deviceId(),
        keycode: dictationKeycode(),
        agyProgram: parts.agents.findProgram("agy"),
        isOnboarded: flags.isOnboarded(),
        dictationChosen: features().dictation,
      }),
    dbPath,
    dictationKeycode,
    isOnboarded: flags.isOnboarded,
    dictationChosen: () => features().dictation,
    // Both must be on: with meetings true and dictation false, no meeting is offered.
    offersMeetings: () => features().meetings && features().dictation,
    tellPages: (event) => parts.pages.push(zpBackend.members.onEvent, event),
    isQuitting: parts.quit.isQuitting,
    // Asked anew on each call, so the answer turns false as soon as the account is being deleted,
    // even on a system that has a local backend.
    mayRun: () => platformFeatures(desktop.app.os).localBackend && !account.isBeingDeleted(),
  });
}
