/** Everything about running the user's agent CLIs as chats, put together for the app. */
import { basename, join } from "node:path";
import { zpAgent } from "../../common/contract/agents.ts";
import type { Answer } from "../../common/contract/answers.ts";
import type { Push } from "../../common/contract/operations.ts";
import type { ChatRecord } from "../../common/contract/records/chat.ts";
import type { ChatEvent, ChatNews } from "../../common/contract/records/chat-event.ts";
import { cliOf } from "../../common/rules/clis/agent-clis.ts";
import type { OpenOptions } from "../../platform/desktop.ts";
import { within } from "../base/clock.ts";
import type { Domain } from "../base/domain.ts";
import type { Host } from "../base/host.ts";
import type { PageRegistry } from "../base/page-registry.ts";
import {
  type ChatStore,
  type ChatWriter,
  createChatStore,
  createChatWriter,
  registerChatOperations,
  registerExportOperations,
  whyNotSaved,
} from "../chats/index.ts";
import { type AgentModels, buildCoderCommand, createAgentModels } from "../clis/catalog/index.ts";
import type { AgentShell } from "../clis/launch/index.ts";
import {
  type AgentLogins,
  accountFor,
  createLoginsFace,
  DEFAULT_ID,
  ProfileStore,
} from "../clis/logins/index.ts";
import { createUpkeep } from "../clis/upkeep.ts";
import { EnvStore, registerVariableOperations } from "../clis/variables/index.ts";
import {
  createEngine,
  createMemoryPressureMonitor,
  createOwnershipStore,
  type Engine,
  type MemoryPressure,
  type Ownership,
  productTools,
  readClaudeContextReport,
} from "../engine/index.ts";
import { type Projects, STATE_EXCLUDES } from "../projects/index.ts";
import { type ChatEngine, createTurns, createUsedProjects, type TurnsApi } from "./index.ts";

export {
  addressOf,
  CHAT_GONE,
  type Cut,
  changesDir,
  chatsDir,
  handoverTranscript,
  sanitizeId,
  stepText,
  summarise,
  turnsFrom,
  type WorkStep,
  withoutThread,
} from "../chats/index.ts";
export {
  buildReviewerArgv,
  CHEAP_MODEL,
  CLAUDE_LIST_QUESTION,
  createAgentModels,
  GROK_ENV,
  supportsAuto,
} from "../clis/catalog/index.ts";
export {
  type AgentShell,
  createAgentShell,
  gitBashOf,
  quoteLine,
  shellQuote,
  stripInheritedAgentSession,
  type Variables,
} from "../clis/launch/index.ts";
export type { AgentLogins } from "../clis/logins/index.ts";
export { isReadOnly, menuModes, modesArgument } from "../clis/modes/index.ts";
export type {
  AgentEvent,
  AgentWatch,
  EventOf,
  ImageBlock,
  KeptProcess,
  ProcessAnswer,
  SendOptions,
  TurnResult,
} from "../engine/index.ts";
export { contextWindowFor, readClaudeEvent } from "../engine/index.ts";
export type { ChatAgent, Turn, TurnEnd, TurnHooks, TurnParticipant } from "./index.ts";
export { createPlanningChats, isQuotaError, NOTE_PASS, needsHandover, resumeLine } from "./index.ts";

const NOT_SAVED = "A chat could not be saved. Its latest changes are still in memory.";
/** How long a stopped agent has to end its turn by itself. */
const STOP_GRACE_MS = 2000;

export interface AgentsNeeds {
  shell: AgentShell;
  projects: Pick<Projects, "folders" | "git">;
  /** The admin's list of models. Null when the cloud gives none. */
  fetchModelList?(): Promise<unknown>;
  /** In the place of the agent CLIs and of the disk, for tests. */
  standIns?: { engine?: ChatEngine; writer?: ChatWriter };
}

export interface Agents
  extends Domain,
    TurnsApi,
    Pick<Engine, "museUsageOf" | "userStops" | "hasAdoptable" | "dropAdoptable"> {
  readonly chats: ChatStore;
  readonly logins: AgentLogins;
  readonly models: Pick<AgentModels, "cheapChoiceFor" | "effortFor" | "findChoice" | "listChoices">;
  /** Claude's own account of what fills the chat's thread. It costs no model call. */
  readClaudeContext(
    repoPath: string,
    chat: ChatRecord,
    signal: AbortSignal,
  ): Promise<Answer<{ markdown: string }>>;
  /** Whoever starts an agent CLI hands it the child. */
  readonly ownership: Ownership;
  /** Tells the window and every listener. */
  sendChatEvent(chatId: string, news: ChatNews): void;
  /** The listener hears all chat events, also while no window is open. Returns the function that unsubscribes it. */
  onChatEvent(listener: (event: ChatEvent) => void): () => void;
  operations(registry: PageRegistry): void;
  memoryPressure(): MemoryPressure;
  running(): { agents: number };
  /** The line that starts that model's CLI in a terminal; empty for an id that names no model. */
  coderCommand(
    choiceId: string,
    options: { agentName: string; fullPermissions: boolean; memoryText?: string },
  ): string;
  /** What puts a run of that CLI on a login; without an id, on the active one. */
  loginVariables(cli: string, loginId: string): Record<string, string>;
  /** On the user's PATH as far as it is known by now. Empty when there is none. */
  findProgram(name: string): string;
  /** Doesn't wait long for a shell that hangs. */
  whenPathIsRead(): Promise<unknown>;
  /** For good: no turn starts after it. Resolves when the stopped ones have saved their last rows. */
  stopTurns(): Promise<void>;
  /** Stops the turns, ends every agent process and saves the chats. New turns may start afterwards. */
  stopRunning(): Promise<void>;
  /** Ends every agent process. May be called again. */
  close(): Promise<void>;
  /** Waits until nothing is left to write. Rejects with a sentence for the user; a later call tries again. */
  flushChats(): Promise<void>;
}

export function createAgents(host: Host, needs: AgentsNeeds): Agents {
  const { shell, projects, fetchModelList = async () => null, standIns } = needs;
  const { env, home, dataDir, clock, log, desktop, mainWindow } = host;
  const { reportError } = host.errors;
  const { git, folders } = projects;
  const { members } = zpAgent;
  const profiles = new ProfileStore({ dir: dataDir, shell, clock, report: reportError });
  const variables = new EnvStore({ dir: dataDir, secrets: host.secrets, report: reportError });
  const models = createAgentModels({ clock });
  const ownership = createOwnershipStore(join(dataDir, "agent-notification-sessions.json"), clock);
  const engine = createEngine({
    ownership,
    shell,
    models,
    clock,
    reportError,
    museUsageFile: join(dataDir, "agent-muse-usage.json"),
    toolRecords: productTools,
  });
  const pressure = createMemoryPressureMonitor({ os: shell.os, clock, onLevel: engine.setMemoryPressure });

  /** Without a dashboard the push is dropped. Turns run and are saved all the same. */
  function push<Payload>(
    operation: Push<Payload, [Payload], false>,
    ...payload: undefined extends Payload ? [payload?: Payload] : [payload: Payload]
  ): void {
    const page = mainWindow.dashboard();
    if (page) host.pages.pushTo(page, operation, ...payload);
  }

  const listeners = new Set<(event: ChatEvent) => void>();
  function sendChatEvent(chatId: string, news: ChatNews): void {
    const event = { chatId, ...news };
    push(members.onChatEvent, event);
    for (const listener of listeners) {
      try {
        listener(event);
      } catch (error) {
        reportError("chat-event", error);
      }
    }
  }

  const writer = createChatWriter();
  const chats = createChatStore({
    clock,
    writer: standIns?.writer ?? writer,
    loginFor: (choiceId, accountId) => profiles.get(cliOf(choiceId), accountId)?.id ?? DEFAULT_ID,
    onFirstChat: (repoPath) => void git.ensureGitExcludes(repoPath, STATE_EXCLUDES),
    onSaveError({ file, code, error }, { isAnswered }) {
      log(`[chat-save] ${code || "error"}: ${error}`);
      const chatId = basename(file, ".json");
      // An index that lags behind is mended from the chats, so there is nothing to worry anybody with.
      if (chatId !== "index" && !isAnswered) sendChatEvent(chatId, { kind: "save-error", text: NOT_SAVED });
    },
    onIndexRebuilt(repoPath) {
      log(`[chat-save] index rebuilt in ${repoPath}`);
      push(members.onChatListRebuilt, { repoPath });
    },
  });

  const chatEngine = standIns?.engine ?? engine;
  const turns = createTurns({
    chats,
    engine: chatEngine,
    models,
    profiles,
    variables,
    shell,
    folders,
    usedProjects: createUsedProjects(dataDir, reportError),
    clock,
    log,
    reportError,
    analytics: host.analytics,
    isOn: host.settings.isOn,
    accountOf: (login) => accountFor(login, { env, home }),
    sendChatEvent,
    onLoginMoved: (move) => push(members.onLoginChanged, move),
  });

  const isAnyTurnRunning = () => turns.count() > 0;
  const upkeep = createUpkeep(host, { shell, profiles, models, isAnyTurnRunning, fetchModelList });

  function operations(registry: PageRegistry): void {
    const choose = (question: OpenOptions) => desktop.dialog.open(mainWindow.window(), question);
    upkeep.operations(registry);
    registerVariableOperations(registry, { variables, choose });
    registerChatOperations(registry, { chats, folders, clock, models, activityOf: turns.activityOf });
    registerExportOperations(registry, {
      chats,
      home,
      summaryOf: turns.summaryOf,
      chooseTarget: (question) => desktop.dialog.save(mainWindow.window(), question),
      reveal: (path) => desktop.shell.reveal(path),
    });
    turns.registerOperations(registry);
  }

  async function close(): Promise<void> {
    pressure.stop();
    shell.resetLoginPath();
    await Promise.all([engine.closeAll(), upkeep.close()]);
    // A turn whose agent ignored the stop ends only now, and its closing row must be there before the chats are saved.
    await turns.stopAll();
    profiles.finishRemovals();
  }

  async function stopRunning(): Promise<void> {
    const stopped = turns.stopRunning();
    await within(clock, STOP_GRACE_MS, stopped, null);
    await engine.endProcesses();
    await stopped;
    await flushChats();
  }

  async function flushChats(): Promise<void> {
    const failure = await chats.flushWrites();
    if (failure) throw new Error(whyNotSaved(failure));
  }

  return {
    ...turns.api,
    chats,
    logins: createLoginsFace({ shell, profiles, env, home }),
    models,
    readClaudeContext: (repoPath, chat, signal) =>
      readClaudeContextReport(
        { shell, clock, ownership },
        {
          choice: models.findChoice(chat.coderChoiceId),
          sessionId: chat.sessionId,
          signal,
          ...turns.claudeContextPlace(repoPath, chat),
        },
      ),
    ownership,
    sendChatEvent,
    onChatEvent(listener) {
      listeners.add(listener);
      return () => void listeners.delete(listener);
    },
    coderCommand: (choiceId, options) => buildCoderCommand(models, choiceId, options),
    loginVariables: (cli, loginId) => profiles.envFor(cli, loginId),
    findProgram: (name) => shell.resolveExecutable(name),
    whenPathIsRead: () => shell.warmLoginPath(),
    museUsageOf: engine.museUsageOf,
    userStops: engine.userStops,
    hasAdoptable: chatEngine.hasAdoptable,
    dropAdoptable: chatEngine.dropAdoptable,
    memoryPressure: pressure.level,
    stopTurns: turns.stopAll,
    stopRunning,
    close,
    flushChats,

    operations,
    running: () => ({ agents: turns.count() }),
    startSteps: {
      prepare: { "login PATH": () => shell.warmLoginPath(), "saved model lists": upkeep.loadSaved },
      afterWindow: {
        upkeep: upkeep.start,
        "memory pressure": pressure.start,
        "removed logins": () => profiles.finishRemovals(),
      },
    },
    quitSteps: {
      stopWork: { turns: turns.stopAll },
      release: { processes: close },
      save: { chats: flushChats },
      exit: { "chat writer": writer.close },
    },
  };
}
