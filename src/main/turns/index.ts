/** A chat's turns: one message from the send to its end, and what runs beside it. */

import { join } from "node:path";
import { zpAgent } from "../../common/contract/agents.ts";
import type { Answer } from "../../common/contract/answers.ts";
import type {
  ChatAddress,
  ChatRecord,
  ChatSendRequest,
  TurnOutcome,
} from "../../common/contract/records/chat.ts";
import type { Stopped } from "../../common/contract/turns.ts";
import { isStopped } from "../../common/rules/chats/going-on.ts";
import { paragraphs } from "../../common/rules/paragraphs.ts";
import { within } from "../base/clock.ts";
import type { Domain } from "../base/domain.ts";
import { startingSettingsIn } from "../base/files/starting-settings.ts";
import type { Host } from "../base/host.ts";
import { addressOf, type Chats, type SaveFailure } from "../chats/index.ts";
import { type ReviewedSize, reviewerPrompt } from "../clis/catalog/index.ts";
import type { Clis } from "../clis/index.ts";
import { accountFor, isTrustedInTerminal } from "../clis/logins/index.ts";
import { chatScopes, type Redactor, redactor } from "../clis/variables/index.ts";
import type { Engine } from "../engine/index.ts";
import type { Projects } from "../projects/index.ts";
import type { ChatEngine } from "./launch/chat-agent.ts";
import { createFolderSettings } from "./launch/folder-settings.ts";
import { chatFolder, chatRunEnv } from "./launch/run-env.ts";
import { chatTurnSettings, threadAsideFor } from "./launch/turn-settings.ts";
import type { TurnParticipant } from "./participant.ts";
import { Participants } from "./participant-runner.ts";
import { createLiveJoins } from "./participants/agent-live-join.ts";
import { ownParticipants } from "./participants/index.ts";
import { createKeptWords } from "./participants/kept-words.ts";
import {
  closeIfIdle,
  deleteChat,
  endChatProcesses,
  forgetDeletedChat,
  isWorking,
  stopChat,
} from "./running/agent-chat-processes.ts";
import { type AutoPick, type AutoQuestion, autoPick } from "./running/auto-pick.ts";
import { ChatPasses, type PassResult } from "./running/chat-passes.ts";
import { ChatRuntimes } from "./running/chat-runtimes.ts";
import { createSummaries, type Summarise } from "./running/chat-summary.ts";
import { type CheapPass, cheapPass, type PassRun, startPassAhead } from "./running/cheap-pass.ts";
import { type Errand, newErrand, WorkRecord } from "./running/work-record.ts";
import type { TurnTrigger } from "./turn.ts";
import { chatSecrets, toolCallMasker } from "./turn-masking.ts";
import { registerTurnOperations } from "./turn-operations.ts";
import type { TurnServices } from "./turn-services.ts";
import { sendMessage } from "./turn-start.ts";

export { isQuotaError } from "./agent-quota.ts";
export { resumeLine } from "./agent-turn-log.ts";
export type { ChatAgent, ChatEngine } from "./launch/chat-agent.ts";
export type { TurnEnd, TurnHooks, TurnParticipant } from "./participant.ts";
export { type Listener, listenerFor, mayTell } from "./running/own-runs.ts";
export type { Errand, Work, WorkRecord } from "./running/work-record.ts";
export type { Turn } from "./turn.ts";
export type { TurnSwitch } from "./turn-services.ts";

type ReviewerQuestion = Pick<AutoQuestion, "address" | "choiceId" | "stop"> & { size: ReviewedSize };

/**
 * Added to a report after Stop. By itself a report asks the agent to mend what failed, which would go on with
 * the very work that was stopped.
 */
const ONLY_TELL =
  "Your work for the user was stopped, and they have not asked you to go on with it. Whatever is said above, only tell them the result: change nothing and start nothing.";

/** How long a stopped agent has to end its turn by itself. */
const STOP_GRACE_MS = 2000;

export interface TurnsNeeds {
  clis: Clis;
  chats: Chats;
  engine: ChatEngine & Pick<Engine, "endProcesses" | "readClaudeContext">;
  projects: Pick<Projects, "folders" | "git">;
}

export interface Turns extends Domain {
  /** Takes the same road as a message from the window, and answers when the turn is over. */
  send(request: ChatSendRequest, trigger: TurnTrigger): Promise<TurnOutcome>;
  /**
   * Like `send`, but answers only when the agents and jobs that the turn has left at work are over too, with
   * the outcome of the last of them. Only the sender tells the user of that. A turn that asks the user
   * something is answered at once.
   */
  runErrand(request: ChatSendRequest, trigger: TurnTrigger): Promise<TurnOutcome>;
  /** Has the chat's agent report on the work of these errands. Without any, it is an errand of its own. */
  report(request: ChatSendRequest, errands: readonly Errand[]): Promise<TurnOutcome>;
  /** Does what the Stop button does. */
  stop(address: ChatAddress): Promise<Stopped>;
  isAnswering(chatId: string): boolean;
  /** The chat's agent does nothing for now: it waits for the user, or for a helper or job still at work. */
  isWaiting(chatId: string): boolean;
  /** The thread of the chat's next turn, which reaches only the helpers that were started on it. */
  nextSession(repoPath: string, chat: ChatRecord): string;
  /** Masks the chat's secrets in lines of a file, where a secret of several lines may show only in part. */
  lineMasker(address: ChatAddress): (text: string) => string;
  /** A turn runs, or work after one, or a job, a review or a background agent. */
  isWorking(chatId: string): boolean;
  /** The chat's tab was closed, also while it still works. Nothing is made ready for a next message then. */
  isClosed(chatId: string): boolean;
  /** The work that goes on outside the turns, for all chats. */
  readonly work: WorkRecord;
  /** Ends the processes that wait for the chat's next message, with the background agents in them. */
  endChatProcesses(address: ChatAddress): void;
  /** Deletes a chat with all that belongs to it. Returns why when the disk refuses: then all of it stays. */
  deleteChat(address: ChatAddress): Promise<SaveFailure | null>;
  /** Lets go of all that belongs to a chat whose files have gone with their folder. */
  forgetDeletedChat(address: ChatAddress): void;
  /** What is kept under a project's path, such as its variables, follows the folder. */
  moveRepoPath(from: string, to: string): void;
  /** Drops the variables of a deleted worktree row, or of a whole project. A chat's go with the chat. */
  forgetVariables(scope: { repoPath: string; worktreeId: string }): void;
  /** Where the chat's agent works. */
  folderOf(repoPath: string, chat: ChatRecord): string;
  /** Whether the app may start Claude there by itself, which would obey the project's own settings. */
  mayAskClaude(repoPath: string): boolean;
  /** The one door to a run of the app's own. `running/own-runs.ts` lists them all, and who reads each. */
  cheapPass(pass: CheapPass): Promise<PassResult>;
  startPassAhead(pass: PassRun): Promise<void>;
  /** Auto's choice of the model for a review, among those of the reviewer's CLI. */
  pickReviewer(question: ReviewerQuestion): Promise<AutoPick>;
  /** Masks the chat's secrets; without a chat id, the project's. */
  redactorFor(address: ChatAddress): Redactor;
  /** The variables that the user has set for the chat, without any login's. */
  userVariablesOf(address: ChatAddress): Record<string, string>;
  /** This domain's own participants, for the app's list. */
  readonly participants: ReturnType<typeof ownParticipants>;
  /** Claude's own account of what fills the chat's thread. It costs no model call. */
  readClaudeContext(
    repoPath: string,
    chat: ChatRecord,
    signal: AbortSignal,
  ): Promise<Answer<{ markdown: string }>>;
  /** The summary that the chat is exported as. */
  readonly summaryOf: Summarise;
  /** A card of its running turn waits for the user. */
  asksUser(chatId: string): boolean;
  isAnyRunning(): boolean;
  running(): { agents: number };
  /** Stops the turns, ends every agent process and saves the chats. New turns may start afterwards. */
  stopRunning(): Promise<void>;
  /** Stops all turns for good: none starts after it. Resolves when every turn has ended and saved its last rows. */
  stopAll(): Promise<void>;
  /** Called once with the app's whole list, when every domain is made. */
  setParticipants(list: readonly TurnParticipant[]): void;
}

export function createTurns(host: Host, { clis, chats, engine, projects }: TurnsNeeds): Turns {
  const { clock, dataDir, env, home } = host;
  const { reportError } = host.errors;
  const { members } = zpAgent;
  const { models, profiles, shell, variables } = clis;
  const folderSettings = createFolderSettings(dataDir, reportError, (folder, cli) =>
    startingSettingsIn(folder, cli, { home }),
  );
  const runtimes = new ChatRuntimes(chats.sendChatEvent);
  const passes = new ChatPasses(engine);
  const work = new WorkRecord(clock, (chatId) => closeIfIdle(services, chatId));
  const participants = new Participants(reportError);
  const services: TurnServices = {
    chats,
    engine,
    models,
    profiles,
    variables,
    shell,
    folders: projects.folders,
    git: projects.git,
    folderSettings,
    clock,
    log: host.log,
    reportError,
    analytics: host.analytics,
    isOn: host.settings.isOn,
    isTrustedInTerminal: (folder) => isTrustedInTerminal(folder, { env, home }),
    accountOf: (login) => accountFor(login, { env, home }),
    sendChatEvent: chats.sendChatEvent,
    onLoginMoved: (move) => host.pages.push(members.onLoginChanged, move),
    runtimes,
    passes,
    work,
    participants,
  };
  const liveJoins = createLiveJoins(services);
  const keptWords = createKeptWords(join(dataDir, "unsaved-words"), services);
  const scopesOf = (address: ChatAddress) =>
    chatScopes(address.repoPath, chats.readChat(address)?.worktreeId ?? "", address.chatId);

  async function runErrand(request: ChatSendRequest, trigger: TurnTrigger): Promise<TurnOutcome> {
    const errand = { ...newErrand(), isAwaited: true };
    try {
      const outcome = await sendMessage(services, request, trigger, [errand]);
      if (!outcome.ok || outcome.needsUser) return outcome;
      await work.finished(errand);
      return errand.ended?.outcome ?? outcome;
    } finally {
      errand.isAwaited = false;
    }
  }

  async function report(request: ChatSendRequest, errands: readonly Errand[]): Promise<TurnOutcome> {
    const { messages = [] } = (await chats.loadChat(addressOf(request))) ?? {};
    const text = paragraphs(request.text, isStopped(messages) && ONLY_TELL);
    const concerned = errands.length > 0 ? errands : [newErrand()];
    return sendMessage(services, { ...request, text }, "background_continuation", concerned);
  }

  /** Stops all turns for good. Resolves when every turn has ended and saved its last rows. */
  function stopAll(): Promise<void> {
    passes.close();
    return runtimes.quit();
  }

  return {
    send: (request, trigger) => sendMessage(services, request, trigger),
    runErrand,
    report,
    stop: (address) => stopChat(services, address),
    lineMasker(address) {
      const chat = chats.readChat(address);
      const mask = toolCallMasker(chat ? chatSecrets(services, address.repoPath, chat) : []);
      return (text) => String(mask(text));
    },
    isAnswering: (chatId) => runtimes.isAnswering(chatId),
    isWaiting: (chatId) =>
      runtimes.isWaiting(chatId) ||
      (!runtimes.isAnswering(chatId) &&
        work.of(chatId).some(({ kind }) => kind === "agent" || kind === "job")),
    nextSession: (repoPath, chat) =>
      chats.sessionOn(chat, threadAsideFor(services, chat, chatTurnSettings(services, repoPath, chat))),
    isWorking: (chatId) => isWorking(services, chatId),
    isClosed: (chatId) => runtimes.isClosed(chatId),
    work,
    endChatProcesses: (address) => endChatProcesses(services, address),
    deleteChat: (address) => deleteChat(services, address),
    forgetDeletedChat: (address) => forgetDeletedChat(services, address, chats.readChat(address)),
    moveRepoPath(from, to) {
      variables.moveRepoPath(from, to);
      folderSettings.move(from, to);
      chats.moveAccess(from, to);
    },
    forgetVariables: (scope) => variables.forget(scope),
    folderOf: (repoPath, chat) => chatFolder(services, repoPath, chat),
    mayAskClaude: (repoPath) =>
      folderSettings.isKnown(repoPath) &&
      folderSettings.leftOut({ folder: repoPath, cwd: repoPath }, "claude").length === 0,
    cheapPass: (pass) => cheapPass(services, pass),
    startPassAhead: (pass) => startPassAhead(services, pass),
    pickReviewer: ({ size, ...question }) =>
      autoPick(services, {
        ...question,
        role: "reviewer",
        contextTokens: 0,
        prompt: (candidates) => reviewerPrompt(size, candidates),
      }),
    redactorFor: (address) => redactor(variables.secretValues(scopesOf(address))),
    userVariablesOf: (address) => variables.resolve(scopesOf(address)),
    participants: ownParticipants(services, liveJoins, keptWords),
    readClaudeContext: (repoPath, chat, signal) =>
      engine.readClaudeContext({
        choice: models.findChoice(chat.coderChoiceId),
        sessionId: chat.sessionId,
        signal,
        // Claude finds a thread only from the folder that it ran in.
        cwd: chatFolder(services, repoPath, chat),
        env: chatRunEnv(services, repoPath, chat),
        projectSettings: !chatTurnSettings(services, repoPath, chat).withoutProject,
      }),
    summaryOf: createSummaries(services),
    asksUser: (chatId) => runtimes.asksUser(chatId),
    isAnyRunning: () => runtimes.answering().length > 0,
    setParticipants: (list) => participants.set(list),

    async stopRunning() {
      passes.stopAll();
      const stopped = Promise.all(runtimes.answering().map((chatId) => runtimes.stop(chatId)));
      await within(clock, STOP_GRACE_MS, stopped, null);
      await engine.endProcesses();
      await stopped;
      await chats.saveAll();
    },
    stopAll,

    operations: (registry) => registerTurnOperations(registry, services, liveJoins),
    running: () => ({ agents: runtimes.countAtWork() }),
    startSteps: { recover: { "unsaved words": keptWords.recover } },
    quitSteps: {
      stopWork: { turns: stopAll },
      // A turn whose agent ignored the stop ends only now, with its process, and its closing row must be there before
      // the chats are saved.
      release: { "last turns": stopAll },
    },
  };
}
