/**
 * Puts the app together. A domain is made once, after those that it needs, and joins by its name in `domains`. Where
 * two need each other, the earlier one is handed a function.
 */

import type { AppTheme } from "../../common/contract/records/app.ts";
import { LAST_APPROVAL_KEY, normalizeLevel } from "../../common/rules/approvals/agent-approvals.ts";
import { createAgentBrowser } from "../agent-browser/index.ts";
import { createAnalytics } from "../analytics/index.ts";
import { createAttachments } from "../attachments/index.ts";
import { createBackend, localGet } from "../backend/index.ts";
import { type Clock, systemClock } from "../base/clock.ts";
import type { Domains } from "../base/domain.ts";
import { keepToSharesOf } from "../base/files/network-paths.ts";
import type { Host } from "../base/host.ts";
import { createPageRegistry } from "../base/page-registry.ts";
import { createCampaign } from "../campaign/index.ts";
import { type Chats, createChats } from "../chats/index.ts";
import { createClis } from "../clis/index.ts";
import { createCloud } from "../cloud/index.ts";
import { createConnectors } from "../connectors/index.ts";
import { createContext } from "../context/index.ts";
import { createDictation } from "../dictation/index.ts";
import { createEngine } from "../engine/index.ts";
import { createEnglish } from "../english/index.ts";
import { createHelpers } from "../helpers/index.ts";
import { createJobs } from "../jobs/index.ts";
import { createKeepAwake } from "../keep-awake/index.ts";
import { createMac } from "../mac/index.ts";
import { createMeetings } from "../meetings/index.ts";
import { createMemory, embedTexts, type Memory } from "../memory/index.ts";
import { createMemoryUsage } from "../memory-usage/index.ts";
import { createNotifications } from "../notifications/index.ts";
import { createOutputs } from "../outputs/index.ts";
import { createPageStoreCopy } from "../page-store/index.ts";
import { createPlans } from "../plans/index.ts";
import { createPreview } from "../preview/index.ts";
import { createProjectChanges, type ProjectChanges } from "../project-changes/index.ts";
import { createProjects } from "../projects/index.ts";
import { createRemote } from "../remote/index.ts";
import { createReports } from "../reports/index.ts";
import { createReviews } from "../review/index.ts";
import { createSchedules } from "../schedules/index.ts";
import { createSkills } from "../skills/index.ts";
import { createSuggestions } from "../suggestions/index.ts";
import { createSupport } from "../support/index.ts";
import { createTerminals } from "../terminals/index.ts";
import { type AgentCommand, checksCommand, createTools } from "../tools/index.ts";
import { createTurns } from "../turns/index.ts";
import { createUpdates } from "../updates/index.ts";
import { createUsage } from "../usage/index.ts";
import { createVoice } from "../voice/index.ts";
import { createActivation } from "./activation/index.ts";
import { createDeletion } from "./deletion/index.ts";
import { currentAppFeatures } from "./gate/app-features.ts";
import { createGate } from "./gate/index.ts";
import type { Launch } from "./launch.ts";
import { setupQuitHandler } from "./lifecycle/quit.ts";
import { hasWorkToFinish, isRecording } from "./lifecycle/quit-guard.ts";
import { runStartup } from "./lifecycle/startup.ts";
import { followTimeZone } from "./lifecycle/time-zone.ts";
import { tellOfLockedSecrets } from "./locked-secrets.ts";
import { createDesktopOperations } from "./operations/index.ts";
import { createPermissions } from "./permissions/index.ts";
import { createServices } from "./services.ts";
import { createSettings } from "./settings/index.ts";
import { createTray } from "./tray/index.ts";
import { turnParticipants } from "./turn-participants.ts";
import { createWindow } from "./window/index.ts";
import { themeArgs } from "./window/looks/window-looks.ts";
import { launchRemotePrototype, wantsRemotePrototype } from "./window/remote-prototype.ts";
import { createSmallWindow } from "./window/small-window.ts";

/** The running app, as the main module, the scripts and the journeys see it. */
export type App = Awaited<ReturnType<typeof startApp>>;

/** The browser takes longest, so everything that needs no window is done while it starts. */
export async function startApp(launched: Launch, clock: Clock = systemClock) {
  followTimeZone(clock);
  // The host: what every domain stands on.
  const registry = createPageRegistry({ log: launched.log });
  const services = createServices(launched, { clock, registry });
  const cloud = createCloud(services);
  const analytics = createAnalytics({ ...services, account: cloud.account, cloud });
  const quit = setupQuitHandler(services, {
    domains: (): Domains => domains,
    mainWindow: () => host.mainWindow.window(),
    tell: (line) => launched.tell?.(line),
  });
  const host: Host = {
    ...services,
    account: cloud.account,
    analytics: analytics.analytics,
    quit,
    features: () => currentAppFeatures(host, dictation.support(), dictation.windows),
    smallWindow: (name, prepare) =>
      createSmallWindow(services, { name, prepare, theme: () => window.theme() }),
    mainWindow: {
      window: () => window.mainWindow.window(),
      dashboard: () => window.mainWindow.dashboard(),
      openDashboard: (view, how) => window.router.openDashboard(view, how),
    },
  };

  // The domains, each with whom it needs.
  const reports = createReports(host, {
    cloud,
    surroundings: () => ({
      backendStatus: backend.status.current(),
      activePane: window.mainWindow.activePane(),
    }),
  });
  services.errors.addReporter(reports.reporter);
  const pageStore = createPageStoreCopy(host);
  const clis = createClis(host, {
    fetchModelList: cloud.fetchAgentModelCatalog,
    isAnyTurnRunning: (): boolean => turns.isAnyRunning(),
  });
  const { shell } = clis;
  const projects = createProjects(host, { shell, flushProject: (path) => chats.flushProject(path) });
  const chats: Chats = createChats(host, {
    clis,
    projects,
    isAnswering: (chatId) => turns.isAnswering(chatId),
    summaryOf: (address, chat) => turns.summaryOf(address, chat),
  });
  const engine = createEngine(host, { clis });
  const turns = createTurns(host, { clis, chats, engine, projects });
  const terminals = createTerminals(host, {
    clis,
    projects,
    memory: { openSession: (session) => memory.openSession(session) },
    reviews: { openSession: (session) => reviews.openSession(session) },
    installCommands: (): Record<string, string> => tools.installCommands(),
  });
  const usage = createUsage(host, { chats, clis, engine });
  const preview = createPreview(host, {
    chats,
    turns,
    shell,
    git: projects.git,
    projectsListed: (folders) => void projectChanges.projectsListed(folders),
    themeArguments: () => themeArgs(window.theme()),
  });
  if (host.os === "win32") keepToSharesOf(() => [host.home, host.dataDir, ...preview.projectFolders()]);
  const english = createEnglish(host, { chats, clis, turns, preview, theme: (): AppTheme => window.theme() });
  const outputs = createOutputs(host, { chats, turns, projects, terminals });
  const backend = createBackend(host, {
    shell,
    dictationStore: async (method, path, body) => dictation.windows?.answer(method, path, body) ?? null,
  });
  const dictation = createDictation(host, {
    logins: clis.logins,
    backend,
    cloud,
    shell,
    isPopoverShown: (): boolean => tray.isPopoverShown(),
  });
  analytics.listenTo({ backend, terminals, mainWindow: host.mainWindow });
  const campaign = createCampaign(host, {
    cloud,
    backend,
    isUpdating: (): boolean => updates.isInstalling(),
  });
  const support = createSupport(host, { cloud });
  cloud.setUsageSources({
    backend: (route) => localGet(backend.backendRequest, route),
    agentDays: usage.dailyUsage,
  });
  const keepAwake = createKeepAwake(host, turns);
  const notifications = createNotifications(host, { chats, backend });
  tellOfLockedSecrets(host, notifications);
  const updates = createUpdates(host, {
    cloud,
    notifications,
    isDictating: dictation.isUnderWay,
    isWorking: () => hasWorkToFinish(domains),
  });
  const voice = createVoice(host, { notifications, preview });
  const connectors = createConnectors(host, { chats, cloud });
  const meetings = createMeetings(host, {
    clis,
    turns,
    backend,
    notifications,
    voice,
    upcomingMeetings: connectors.upcomingMeetings,
  });
  const memory: Memory = createMemory(host, { chats, turns, projects, backend });
  const context = createContext(host, { chats, clis, turns });
  const memoryUsage = createMemoryUsage(host, { engine, backend });
  const helpers = createHelpers(host, { chats, engine, turns });
  const jobs = createJobs(host, {
    chats,
    turns,
    helpers,
    devServers: preview.devServers,
    shell,
    notifyAgentChat: notifications.notifyAgentChat,
    commandsOf: (agent): readonly AgentCommand[] => tools.offered(agent),
    rememberProjects: usage.projects.remember,
  });
  const plans = createPlans({ chats });
  const attachments = createAttachments(host, { shell, chats });
  const skills = createSkills(host, { clis, turns });
  const reviews = createReviews(host, {
    chats,
    clis,
    turns,
    projects,
    memory,
    skills,
    keepAwake,
    notifyAgentChat: notifications.notifyAgentChat,
  });
  const suggestions = createSuggestions(host, {
    chats,
    turns,
    embed: (texts) => embedTexts(backend.backendRequest, texts, "passage", 2000),
  });
  const schedules = createSchedules(host, {
    chats,
    turns,
    cloud,
    showAgentNudge: notifications.showAgentNudge,
    connectors,
  });
  const remote = createRemote(host, {
    chats,
    cloud,
    isPrototype: wantsRemotePrototype(host),
    newChatLevel: () => normalizeLevel(pageStore.textOf(LAST_APPROVAL_KEY)),
  });
  const agentBrowser = createAgentBrowser(host, { preview, attachments });
  const mac = createMac(host, {
    backend,
    notifications,
    attachments,
    openPrivacySettings: (pane): Promise<boolean> => permissions.openPrivacySettings(pane),
    consent: voice.screenConsent,
  });
  const tools = createTools(host, {
    commands: [
      agentBrowser.command,
      preview.command,
      ...mac.commands,
      ...meetings.commands,
      checksCommand,
      plans.command,
      schedules.command,
      memory.command,
      jobs.command,
      skills.command,
      connectors.command,
    ],
  });
  const projectChanges: ProjectChanges = createProjectChanges(host, {
    projects,
    chats,
    turns,
    folderUsers: [
      terminals.folderUser,
      preview.folderUser,
      jobs.folderUser,
      schedules.folderUser,
      connectors.folderUser,
      helpers.folderUser,
      remote.folderUser,
      context.folderUser,
      suggestions.folderUser,
    ],
  });

  // The folders beside this file join in the same way.
  const settings = createSettings(host);
  const permissions = createPermissions(host, { backend });
  const desktopOperations = createDesktopOperations(host, { terminals });
  const window = createWindow(host, { cloud, dictation, themeChanged: english.themeChanged });
  const gate = createGate(host, {
    terminals,
    cloud,
    connectors,
    remote,
    backend,
    dictation,
    notifications,
    window,
    hidePopover: (): void => tray.hidePopover(),
    endSession: analytics.analytics.endSession,
    sendReports: reports.sendReports,
  });
  const deletion = createDeletion(host, {
    cloud,
    backend,
    gate,
    isRecording: (): boolean => isRecording(domains),
    stopWork: [
      voice.stopTalk,
      remote.stop,
      connectors.signOut,
      reviews.stopRunning,
      helpers.stopRunning,
      jobs.stopRunning,
      terminals.stopAgentTerminals,
      turns.stopRunning,
    ],
    forgetAccount: [schedules.forgetAccount, analytics.forgetAccount, suggestions.forgetAccount],
  });
  const tray = createTray(host, { backend });
  const activation = createActivation(host, { dictation, notifications, gate, tray });

  // Each phase of the start goes down this list, and each phase of the quit goes up.
  const domains = {
    cloud,
    analytics,
    reports,
    pageStore,
    clis,
    projects,
    chats,
    engine,
    turns,
    terminals,
    usage,
    preview,
    english,
    outputs,
    backend,
    dictation,
    campaign,
    support,
    keepAwake,
    notifications,
    updates,
    voice,
    connectors,
    meetings,
    memory,
    context,
    memoryUsage,
    helpers,
    jobs,
    plans,
    attachments,
    skills,
    reviews,
    suggestions,
    schedules,
    remote,
    agentBrowser,
    mac,
    tools,
    projectChanges,
    settings,
    permissions,
    desktopOperations,
    window,
    gate,
    deletion,
    tray,
    activation,
  } satisfies Domains;
  turns.setParticipants(turnParticipants(domains));

  const { mainWindow, router } = window;
  const openLaunchWindow = wantsRemotePrototype(host)
    ? () => launchRemotePrototype(host, mainWindow)
    : gate.openLaunchWindow;
  await runStartup(host, { domains, registry, openLaunchWindow });
  return { ...domains, host, registry, quit, mainWindow, router, desktop: launched.desktop };
}
