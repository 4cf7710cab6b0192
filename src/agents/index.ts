/** Everything about running the user's agent CLIs as chats, put together for the app. */
import { basename } from "node:path";
import type { Clock } from "../base/clock.ts";
import type { PageRegistry } from "../base/page-registry.ts";
import type { Log, ReportError } from "../base/reporting.ts";
import type { SecretStore } from "../base/secret-store.ts";
import type { Environment } from "../base/system.ts";
import type { Push } from "../contract/operations.ts";
import type { ChatEvent, ChatNews } from "../contract/records/chat-event.ts";
import { zpAgent } from "../contract/zp-agent.ts";
import type { AppWindow, Dialogs, OpenOptions, Os, Page, Shell } from "../platform/desktop.ts";
import { createGit, createOwnFolders, registerProjectOperations, STATE_EXCLUDES } from "../projects/index.ts";
import { cliOf } from "../rules/agents/agent-clis.ts";
import { createAgentModels, registerModelOperations } from "./catalog/index.ts";
import {
  type ChatStore,
  type ChatWriter,
  createChatStore,
  createChatWriter,
  registerChatOperations,
  registerExportOperations,
  whyNotSaved,
} from "./chats/index.ts";
import { canRunChats, createEngine } from "./engine/index.ts";
import { createAgentShell } from "./launch/index.ts";
import { accountFor, DEFAULT_ID, ProfileStore, registerLoginOperations } from "./logins/index.ts";
import { type ChatEngine, createTurns, type TurnSwitch, type TurnsFace } from "./turns/index.ts";
import { EnvStore, registerVariableOperations } from "./variables/index.ts";

export { modesArgument } from "./modes/index.ts";
export type { ChatAgent, Turn, TurnEnd, TurnHooks, TurnParticipant } from "./turns/index.ts";

const NOT_SAVED = "A chat could not be saved. Its latest changes are still in memory.";

export interface AgentsOptions {
  os: Os;
  env: Environment;
  home: string;
  dataDir: string;
  clock: Clock;
  log: Log;
  reportError: ReportError;
  secrets: SecretStore;
  registry: PageRegistry;
  desktop: { dialog: Pick<Dialogs, "open" | "save">; shell: Pick<Shell, "reveal"> };
  isOn(name: TurnSwitch): boolean;
  mainWindow(): AppWindow | null;
  /** Without one, pushes are dropped. Turns run and are saved all the same. */
  dashboard(): Page | null;
  /** In the place of the agent CLIs and of the disk, for tests. */
  standIns?: { engine?: ChatEngine; writer?: ChatWriter };
}

export interface Agents extends TurnsFace {
  readonly chats: ChatStore;
  /** Tells the window and every listener. */
  sendChatEvent(chatId: string, news: ChatNews): void;
  /** The listener hears all that the window is told of any chat, also while no window is open. Answers its removal. */
  onChatEvent(listener: (event: ChatEvent) => void): () => void;
  /** Those of projects too: finding git takes the user's PATH, which is known here. */
  registerOperations(): void;
  /** Returns at once. */
  start(): void;
  /** On the user's PATH as far as it is known by now. Empty when there is none. */
  findProgram(name: string): string;
  /** Doesn't wait long for a shell that hangs. */
  whenPathIsRead(): Promise<unknown>;
  /** What a quit would stop. */
  runningCounts(): { agents: number };
  /** For good: no turn starts after it. Resolves when the stopped ones have saved their last rows. */
  stopTurns(): Promise<void>;
  /** Ends every agent process. May be called again. */
  close(): Promise<void>;
  /** Waits until nothing is left to write. Rejects with a sentence for the user; a later call tries again. */
  flushChats(): Promise<void>;
}

export function createAgents(options: AgentsOptions): Agents {
  const { os, env, home, dataDir, clock, log, reportError, registry, desktop, standIns } = options;
  const { members } = zpAgent;
  const shell = createAgentShell({ os, env, home, clock });
  const profiles = new ProfileStore({ dir: dataDir, shell, clock, report: reportError });
  const variables = new EnvStore({ dir: dataDir, secrets: options.secrets, report: reportError });
  const models = createAgentModels({ clock });
  const engine = createEngine({ shell, models, clock, reportError });
  const git = createGit(shell);
  const folders = createOwnFolders(dataDir, reportError);

  function push<Payload>(
    operation: Push<Payload, [Payload], false>,
    ...payload: undefined extends Payload ? [payload?: Payload] : [payload: Payload]
  ): void {
    const page = options.dashboard();
    if (page) registry.push(page, operation, ...payload);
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

  const chats = createChatStore({
    clock,
    writer: standIns?.writer ?? createChatWriter(),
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

  const turns = createTurns({
    chats,
    engine: standIns?.engine ?? engine,
    models,
    profiles,
    variables,
    shell,
    folders,
    clock,
    log,
    reportError,
    isOn: options.isOn,
    accountOf: (login) => accountFor(login, { env, home }),
    sendChatEvent,
    onLoginMoved: (move) => push(members.onLoginChanged, move),
  });

  function registerOperations(): void {
    const choose = (question: OpenOptions) => desktop.dialog.open(options.mainWindow(), question);
    registerProjectOperations(registry, { git, os, home, log, choose, flushProject: chats.flushProject });
    registerLoginOperations(registry, { shell, profiles });
    registerModelOperations(registry, { shell, models, dataDir, canRunChats });
    registerVariableOperations(registry, { variables, choose });
    registerChatOperations(registry, { chats, folders, clock, activityOf: turns.activityOf });
    registerExportOperations(registry, {
      chats,
      home,
      summaryOf: turns.summaryOf,
      chooseTarget: (question) => desktop.dialog.save(options.mainWindow(), question),
      reveal: (path) => desktop.shell.reveal(path),
    });
    turns.registerOperations(registry);
  }

  return {
    ...turns.face,
    chats,
    sendChatEvent,
    onChatEvent(listener) {
      listeners.add(listener);
      return () => void listeners.delete(listener);
    },
    registerOperations,
    start: () => void shell.warmLoginPath(),
    findProgram: (name) => shell.resolveExecutable(name),
    whenPathIsRead: () => shell.warmLoginPath(),
    runningCounts: () => ({ agents: turns.count() }),
    stopTurns: turns.stopAll,
    close() {
      shell.resetLoginPath();
      return engine.closeAll();
    },
    async flushChats() {
      const failure = await chats.flushWrites();
      if (failure) throw new Error(whyNotSaved(failure));
    },
  };
}
