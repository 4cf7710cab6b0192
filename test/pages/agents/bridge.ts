/** The main process as a page test needs it: chats in memory, every answer open to change, every call on record. */

import { zpAgent } from "../../../src/common/contract/agents.ts";
import { zpDash } from "../../../src/common/contract/app.ts";
import { zpBackend } from "../../../src/common/contract/backend.ts";
import type { PageOfChat } from "../../../src/common/contract/chats.ts";
import { zpConnectors } from "../../../src/common/contract/connectors.ts";
import { zpWindowsDictation } from "../../../src/common/contract/dictation.ts";
import type { PageObject } from "../../../src/common/contract/operations.ts";
import { zpWebView } from "../../../src/common/contract/preview-window.ts";
import type {
  ChatAddress,
  ChatRecord,
  ChatSendRequest,
  ChatWords,
  OpenedChat,
  TurnOutcome,
} from "../../../src/common/contract/records/chat.ts";
import type { ChatNews } from "../../../src/common/contract/records/chat-event.ts";
import type { ChatMessage, UserMessage } from "../../../src/common/contract/records/chat-message.ts";
import type {
  AgentCli,
  EffortLadder,
  ListedModel,
  ModelCatalog,
} from "../../../src/common/contract/records/clis.ts";
import { zpRemote } from "../../../src/common/contract/remote.ts";
import { zpScheduler } from "../../../src/common/contract/schedules.ts";
import { holdsPath } from "../../../src/common/rules/projects/folder-path.ts";
import { inline } from "../../../src/pages/design/icons.ts";
import { chatRecord, closing, listed, said, user } from "./records.ts";

type Calls = PageObject<typeof zpAgent.members> &
  Omit<PageObject<typeof zpDash.members>, "authStatus"> &
  Pick<PageObject<typeof zpScheduler.members>, "call"> &
  Pick<PageObject<typeof zpConnectors.members>, "request">;
type Name = {
  [Key in keyof Calls]: Calls[Key] extends (...values: never[]) => unknown ? Key : never;
}[keyof Calls];
type Values<Key extends Name> = Parameters<Calls[Key]>;
type Reply<Key extends Name> = Awaited<ReturnType<Calls[Key]>>;
type Answerer<Key extends Name> = (...values: Values<Key>) => Reply<Key> | Promise<Reply<Key>>;

/** A turn that waits for the test to say what happens in it. */
export interface ScriptedTurn {
  /** Absent for a turn that the page didn't send. */
  request?: ChatSendRequest;
  stream(text: string, channel?: "text" | "thinking"): void;
  save(message: ChatMessage): void;
  /** Saves the answer, when there is one, and the closing row; then the turn is over. */
  end(answer?: string, outcome?: TurnOutcome): void;
}

export const DEFAULT_FOLDER = "/home/ada/Documents/.tamsel/default";

export class ScriptedBridge {
  /** What is on disk, by chat id. */
  readonly chats = new Map<string, ChatRecord & { repoPath: string }>();
  /** The turns that run, by chat id. */
  readonly turns = new Map<string, ScriptedTurn>();
  /** Stands between the page and every answer, to give it later or to put another one in its place. */
  around: (name: string, answer: () => unknown) => unknown = (_, answer) => answer();
  #answers = new Map<string, (...values: never[]) => unknown>();
  #calls: { name: string; values: unknown[] }[] = [];
  readonly #listeners = new Map<string, Set<(...heard: unknown[]) => void>>();

  /** Puts the dashboard's bridge objects on the window. */
  constructor() {
    const given = { platform: "linux", appRun: "first", modes: MODES, defaultMode: "build", legacyModes: {} };
    for (const { objectName, members } of [
      zpAgent,
      zpDash,
      zpBackend,
      zpWebView,
      zpScheduler,
      zpConnectors,
      zpRemote,
      zpWindowsDictation,
    ]) {
      const entries = Object.entries<{ kind: unknown }>(members as never).map(([name, { kind }]) => [
        name,
        kind === "given" ? given[name as keyof typeof given] : this.#member(name, kind),
      ]);
      Object.assign(window, { [objectName]: Object.fromEntries(entries) });
    }
    this.reset();
  }

  /** Sets how an operation answers from now on. If the function throws, the call fails with that error. */
  answer<Key extends Name>(name: Key, answerer: Answerer<Key>): void {
    this.#answers.set(name, answerer as never);
  }

  /**
   * Keeps the operation's calls waiting until the returned function is called. Later calls are answered at
   * once.
   */
  hold(name: Name): () => void {
    const usual = this.#answers.get(name) ?? notAvailable;
    const { promise, resolve } = Promise.withResolvers<void>();
    this.#answers.set(name, (...values) => promise.then(() => usual(...values)));
    return resolve;
  }

  /** The values of each call so far. */
  calls<Key extends Name>(name: Key): Values<Key>[] {
    return this.#calls.filter((call) => call.name === name).map((call) => call.values as Values<Key>);
  }

  /** `push("onFocusChat", { chatId })` */
  push(subscription: string, ...heard: unknown[]): void {
    for (const listener of this.#listeners.get(subscription) ?? []) listener(...structuredClone(heard));
  }

  tell(chatId: string, news: ChatNews): void {
    this.push("onChatEvent", { chatId, ...news });
  }

  /** Begins a turn as a schedule or another window would. A send of the page does this by itself. */
  begin(chatId: string, request?: ChatSendRequest, over = (_outcome: TurnOutcome) => {}): ScriptedTurn {
    const chat = this.chats.get(chatId)!;
    const save = (message: ChatMessage) => {
      chat.messages.push(message);
      chat.updatedAt = Date.now();
      this.tell(chatId, { kind: "message", message });
    };
    const turn: ScriptedTurn = {
      request,
      save,
      stream: (text, channel = "text") => this.tell(chatId, { kind: "delta", channel, text }),
      end: (answer, outcome = { ok: true }) => {
        if (answer) save(said(answer));
        save(closing());
        this.turns.delete(chatId);
        const { ok, stopped, waitingForUser } = outcome;
        this.tell(chatId, { kind: "turn-end", ok, waitingForUser, ...(stopped && { stopped }) });
        this.tell(chatId, { kind: "activity", startedAt: 0 });
        over(outcome);
      },
    };
    if (request) save(rowOf(request));
    this.turns.set(chatId, turn);
    this.tell(chatId, { kind: "activity", startedAt: Date.now() });
    return turn;
  }

  /** Forgets the calls and the changed answers. The chats and the page's subscriptions stay. */
  reset(): void {
    this.around = (_, answer) => answer();
    this.#calls = [];
    this.#answers = new Map();
    const done = () => ({ ok: true }) as const;
    const row = (chat: ChatRecord) =>
      listed(chat, { activeStartedAt: this.turns.has(chat.id) ? Date.now() : 0 });
    const change = ({ repoPath: _, chatId, ...fields }: ChatAddress & { readAt?: number }) => {
      const chat = this.chats.get(chatId);
      return chat ? ({ ok: true, chat: row(Object.assign(chat, fields)) } as const) : GONE;
    };

    this.answer("chatList", ({ repoPath }) => ({
      ok: true,
      chats: [...this.chats.values()].filter((chat) => chat.repoPath === repoPath).map(row),
    }));
    this.answer("chatCreate", (request) => {
      const chat = { ...chatRecord(request), repoPath: request.repoPath };
      this.chats.set(chat.id, chat);
      return { ok: true, chat };
    });
    this.answer("chatOpen", ({ chatId, ...page }) => {
      const chat = this.chats.get(chatId);
      if (!chat) return GONE;
      const { cwd, worktreeId, branchSlug, repoPath } = chat;
      const isOfProject = !cwd || holdsPath(repoPath, cwd);
      return pageOf({ ...chat, ...(isOfProject && { forkPlace: { cwd, worktreeId, branchSlug } }) }, page);
    });
    this.answer("chatDelete", ({ chatId }) => (this.chats.delete(chatId) ? done() : GONE));
    this.answer("chatSend", (request) => {
      if (!this.chats.has(request.chatId)) return { ...GONE, refused: true };
      if (this.turns.has(request.chatId))
        return { ok: false, refused: true, busy: true, error: "That agent is still answering." };
      Object.assign(this.chats.get(request.chatId)!, request.settings);
      return new Promise((resolve) => this.begin(request.chatId, request, resolve));
    });
    this.answer("settingsBrought", ({ repoPath }) => ({
      ok: true,
      folder: repoPath,
      files: [],
      areUsed: false,
    }));
    this.answer("chatStop", ({ chatId }) => {
      const turn = this.turns.get(chatId);
      // On a busy page this may run only after the test has ended. By then the chat's turn may be one of the
      // next test.
      setTimeout(() => {
        if (turn && turn === this.turns.get(chatId)) turn.end("", { ok: false, stopped: true });
      });
      return { ok: true, stopped: turn !== undefined };
    });
    this.answer("chatCatchUp", () => {
      for (const chatId of this.turns.keys()) this.tell(chatId, { kind: "activity", startedAt: Date.now() });
      return { ok: true };
    });
    this.answer("chatRunning", () => ({ ok: true, chatIds: [...this.turns.keys()] }));
    this.answer("backgroundTasks", () => ({ ok: true, tasks: [], agents: [] }));
    this.answer("chatProcesses", ({ chatId }) => ({
      ok: true,
      busy: this.turns.has(chatId),
      jobs: [],
    }));
    this.answer("chatJoin", () => ({ ok: false, reason: "refused" }));
    this.answer("chatPrewarm", () => ({ ok: true, starting: true }));
    this.answer("chatMarkRead", ({ at = Date.now(), ...address }) => change({ ...address, readAt: at }));
    for (const name of ["chatSetModels", "chatRename", "chatBookmark", "chatPin", "chatSetContext"] as const)
      this.answer(name, change);
    for (const name of ["chatReopen", "chatApproval", "copyText"] as const) this.answer(name, done);
    for (const name of ["listModels", "listSavedModels"] as const)
      this.answer(name, () => ({ ok: true, ...CATALOG }));
    this.answer("envTextsWithSecrets", () => ({ ok: true, texts: [] }));
    this.answer("envList", () => ({ ok: true, vars: [] }));
    this.answer("previewShowNative", done);
    this.answer("previewFilledIn", () => []);
    this.answer("unlistedRows", () => []);
    this.answer("listShells", () => ({ ok: true, shells: [] }));
    this.answer("listTerminals", () => ({ ok: true, terminals: [] }));
    this.#answers.set("watch", () => ({ zoom: 1, pictures: "/none?" }));
    this.answer("formerProjectFolder", () => ({ ok: true, path: "" }));
    this.answer("defaultProject", () => ({ ok: true, id: "default", name: "Default", path: DEFAULT_FOLDER }));
    this.answer(
      "prepareAgent",
      (request) => ({ ok: true, ...request, branchSlug: "untitled", env: {} }) as never,
    );
  }

  #member(name: string, kind: unknown) {
    if (kind === "push") {
      // Two objects may have a push of the same name.
      const listeners = this.#listeners.get(name) ?? new Set<(...heard: unknown[]) => void>();
      this.#listeners.set(name, listeners);
      return (listener: (...heard: unknown[]) => void) => {
        listeners.add(listener);
        return () => void listeners.delete(listener);
      };
    }
    // Values and answers are copied, as between two processes: a page that changes an answer must not change
    // the disk.
    return async (...given: unknown[]) => {
      const values = structuredClone(given);
      this.#calls.push({ name, values });
      await Promise.resolve();
      const answer = () => (this.#answers.get(name) ?? notAvailable)(...(values as never[]));
      return structuredClone(await this.around(name, answer));
    };
  }
}

/** How a message of the user's is saved. */
export function rowOf({ id, text, display = text, attachments = [] }: ChatWords): UserMessage {
  return user(display, { sendId: id, ...(attachments.length > 0 && { attachments }) });
}

const GONE = { ok: false, error: "That chat is gone." } as const;
const notAvailable = () => ({ ok: false, error: "This is not available yet." });

function pageOf(
  chat: OpenedChat,
  { exchangeLimit, beforeMessageId, fromMessageId }: PageOfChat,
): Reply<"chatOpen"> {
  if (!exchangeLimit) return { ok: true, chat: { ...chat, messages: chat.messages.slice(-500) } };
  const indexOf = (id?: string) => chat.messages.findIndex((message) => message.id === id);
  const end = beforeMessageId ? indexOf(beforeMessageId) : chat.messages.length;
  if (end < 0) return { ok: false, error: "This conversation changed. Reopen it to load earlier messages." };
  const openers = chat.messages.slice(0, end).filter((message) => message.role === "user" && !message.joined);
  const usual = openers.length > exchangeLimit ? indexOf(openers.at(-exchangeLimit)!.id) : 0;
  const start = indexOf(fromMessageId) < 0 ? usual : Math.min(usual, indexOf(fromMessageId));
  const messages = chat.messages.slice(start, end);
  return { ok: true, chat: { ...chat, messages, historyBefore: start > 0 ? messages[0]!.id : null } };
}

const MODES = [
  { id: "build", label: "Build", description: "Makes the changes.", icon: inline("hammer") },
  { id: "planner", label: "Planner", description: "Plans, and changes nothing.", icon: inline("planner") },
];

const LADDER: EffortLadder = {
  effortLevels: ["low", "medium", "high", "max"],
  defaultEffort: "high",
  topEffort: "",
};

function model(cli: AgentCli, cliLabel: string, name: string, label: string): ListedModel {
  return { id: `${cli}:${name}`, cli, cliLabel, model: name, label, available: true, ...LADDER };
}

export const CATALOG: ModelCatalog = {
  choices: [
    { ...model("claude", "Claude", "opus", "Opus"), fast: true },
    model("claude", "Claude", "sonnet", "Sonnet"),
    model("codex", "Codex", "gpt", "GPT"),
  ],
  effortByCli: { claude: LADDER, codex: LADDER } as ModelCatalog["effortByCli"],
  installed: { claude: "/usr/bin/claude", codex: "/usr/bin/codex" },
  checks: {},
};
