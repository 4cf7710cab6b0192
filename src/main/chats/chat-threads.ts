/**
 * A thread is a CLI's own record of a conversation, and lies in the folder of one login. Another model of
 * that CLI can go on with it; another CLI or login can't. So the thread is parked, and taken up again when
 * the chat comes back.
 *
 * A chat can also get a thread beside its first one (`threadAside`). That is for turns with other rights than
 * the work that still runs in the first thread's process.
 */
import { isDeepStrictEqual } from "node:util";
import type {
  ChatAddress,
  ChatRecord,
  ComposerSettings,
  ThreadKnowledge,
} from "../../common/contract/records/chat.ts";
import type { ChatMessage } from "../../common/contract/records/chat-message.ts";
import { cliOf } from "../../common/rules/clis/agent-clis.ts";
import { settingsWith } from "./chat-settings.ts";
import type { ChatFiles, ChatStoreOptions } from "./disk/chat-files.ts";
import { knowledgeOf, NO_THREADS, threadKey, withKnowledge } from "./thread-knowledge.ts";

/** What changes about a chat when its CLI no longer has the thread of its present model and login. */
export function withoutThread(chat: ChatRecord, key: string): Partial<ChatRecord> {
  const { [key]: _lost, ...threads } = chat.threads;
  const { [key]: _known, ...knowledge } = chat.knowledge ?? {};
  const { [key]: _told, ...sentContext } = chat.sentContext ?? {};
  return { sessionId: "", threads, knowledge, sentContext, contextTokens: 0, handoverPending: true };
}

/** The CLIs that can begin a thread as a copy of another one, even while a process works in that one. */
const COPIES_THREADS: readonly string[] = ["claude", "codex"];

export function createThreads(files: ChatFiles, loginFor: ChatStoreOptions["loginFor"]) {
  function threadLoginOf(chat: ChatRecord): string {
    return chat.threadLogin || loginFor(chat.coderChoiceId, chat.accountId);
  }

  function currentKey(chat: ChatRecord): string {
    return threadKey(chat.coderChoiceId, threadLoginOf(chat), chat.threadAside);
  }

  /** The session id of the chat's thread with this `threadAside`. Empty when it has none. */
  function sessionOn(chat: ChatRecord, aside: string): string {
    if (aside === (chat.threadAside ?? "")) return chat.sessionId;
    return chat.threads[threadKey(chat.coderChoiceId, threadLoginOf(chat), aside)] ?? "";
  }

  const firstSession = (chat: ChatRecord) => sessionOn(chat, "");

  function onThread(chat: ChatRecord, key: string): Partial<ChatRecord> {
    const sessionId = chat.threads[key] ?? "";
    return {
      threads: chat.sessionId ? { ...chat.threads, [currentKey(chat)]: chat.sessionId } : chat.threads,
      sessionId,
      contextTokens: 0,
      contextWindowMeasured: false,
      handoverPending: !sessionId && chat.messages.length > 0,
    };
  }

  function setAside(address: ChatAddress, threadAside: string): ChatRecord | null {
    const chat = files.readChat(address);
    if (!chat || (chat.threadAside ?? "") === threadAside) return chat;
    const key = threadKey(chat.coderChoiceId, threadLoginOf(chat), threadAside);
    const moved = onThread(chat, key);
    // A thread beside the first one isn't parked. The next one begins with what the first knows by then.
    const { [chat.threadAside ? currentKey(chat) : ""]: _left, ...threads } = moved.threads ?? {};
    return files.updateChat(address, { ...moved, threads, threadAside });
  }

  /** The thread that the next turn begins with a copy of. Empty when it copies none. */
  function threadToCopy(chat: ChatRecord): string {
    const isNew = chat.threadAside && !chat.sessionId && COPIES_THREADS.includes(cliOf(chat.coderChoiceId));
    const first = isNew ? firstSession(chat) : "";
    return first && firstKnowledge(chat)?.sessionId === first ? first : "";
  }

  const firstKnowledge = (chat: ChatRecord) =>
    chat.knowledge?.[threadKey(chat.coderChoiceId, threadLoginOf(chat))];

  /** What these settings change about a chat, its thread included. Saves nothing. */
  function modelUpdates(chat: ChatRecord, sent?: Partial<ComposerSettings>): Partial<ChatRecord> {
    const settings = settingsWith(chat, sent);
    // The login that really runs: for a chat that is pinned to none, the active one may have changed since.
    const threadLogin = loginFor(settings.coderChoiceId, settings.accountId);
    const key = threadKey(settings.coderChoiceId, threadLogin);
    if (key === threadKey(chat.coderChoiceId, threadLoginOf(chat))) return { ...settings, threadLogin };
    return { ...settings, threadLogin, ...onThread(chat, key), ...(chat.threadAside && { threadAside: "" }) };
  }

  function setModels(address: ChatAddress, settings?: Partial<ComposerSettings>): ChatRecord | null {
    const chat = files.readChat(address);
    return chat && files.updateChat(address, modelUpdates(chat, settings));
  }

  /**
   * Keeps the id that a CLI gave its thread. `key` is the one the turn began on: the user may have switched agents
   * since, and the new one must not be handed the old one's thread.
   */
  function setSession(address: ChatAddress, key: string, sessionId: string): void {
    const chat = files.readChat(address);
    if (!chat || !sessionId || key !== currentKey(chat)) return;
    if (chat.sessionId === sessionId && chat.threads[key] === sessionId) return;
    files.updateChat(address, {
      sessionId,
      threads: { ...chat.threads, [key]: sessionId },
      // A CLI may go on in a copy of the thread, under another id. That copy knows the same.
      knowledge: { ...chat.knowledge, [key]: { ...knowledgeOf(chat, key), sessionId } },
    });
  }

  /** Ends every thread of a chat whose conversation was cut: a parked one would remember what is gone just as well. */
  function forgetThreads(address: ChatAddress, updates: Partial<ChatRecord>): ChatRecord | null {
    return files.updateChat(address, { ...updates, ...NO_THREADS });
  }

  /**
   * What changes about a chat's threads when its newest message was taken out to be sent again, before any
   * agent had done something about it. Null when the present thread has read nothing else: it would only hear
   * that message twice. A thread beside the first one is then left alone, since work may go on in the first.
   */
  function knowledgeWithout(chat: ChatRecord, dropped: readonly ChatMessage[]): Partial<ChatRecord> | null {
    const knowledge = { ...chat.knowledge };
    // A thread that had heard the dropped message had also heard all before it.
    for (const [key, known] of Object.entries(knowledge))
      if (dropped.some(({ id }) => id === known.heardThrough))
        knowledge[key] = { ...known, heardThrough: chat.messages.at(-1)?.id ?? "" };
    const knowing = { ...chat, knowledge };
    if (!chat.sessionId || threadKnowledge(knowing).heardThrough) return { knowledge };
    return chat.threadAside ? withoutThread(knowing, currentKey(chat)) : null;
  }

  /** What the thread that the chat is on knows by now. */
  function threadKnowledge(chat: ChatRecord): ThreadKnowledge {
    return (threadToCopy(chat) && firstKnowledge(chat)) || knowledgeOf(chat, currentKey(chat));
  }

  /** Notes what a thread knows. That has to wait until its CLI has named the thread. */
  function noteKnowledge(address: ChatAddress, key: string, known: Omit<ThreadKnowledge, "sessionId">): void {
    const chat = files.readChat(address);
    const sessionId = chat && (key === currentKey(chat) ? chat.sessionId : chat.threads[key]);
    const record = { ...known, sessionId: sessionId ?? "" };
    if (!chat || !sessionId || isDeepStrictEqual(record, chat.knowledge?.[key])) return;
    files.changeUnlisted(address, { fields: withKnowledge(chat, key, record) });
  }

  return {
    threadLoginOf,
    currentKey,
    sessionOn,
    firstSession,
    setAside,
    threadToCopy,
    modelUpdates,
    setModels,
    setSession,
    forgetThreads,
    knowledgeWithout,
    threadKnowledge,
    noteKnowledge,
  };
}
