/**
 * A thread is a CLI's own record of a conversation, and lies in the folder of one login. Another model of that CLI
 * can go on with it; another CLI or login can't. So the thread is parked, and taken up again on the way back.
 */
import type {
  ChatAddress,
  ChatRecord,
  ComposerSettings,
  ToldContext,
} from "../../common/contract/records/chat.ts";
import { cliOf } from "../../common/rules/clis/agent-clis.ts";
import { settingsWith } from "./chat-settings.ts";
import type { ChatFiles, ChatStoreOptions } from "./disk/chat-files.ts";

function threadKey(choiceId: string, loginId: string): string {
  return `${cliOf(choiceId)}|${loginId}`;
}

/** What changes about a chat when its CLI no longer has the thread of its present model and login. */
export function withoutThread(chat: ChatRecord, key: string): Partial<ChatRecord> {
  const { [key]: _lost, ...threads } = chat.threads;
  const { [key]: _told, ...sentContext } = chat.sentContext ?? {};
  return { sessionId: "", threads, sentContext, contextTokens: 0, handoverPending: true };
}

export function createThreads(files: ChatFiles, loginFor: ChatStoreOptions["loginFor"]) {
  function threadLoginOf(chat: ChatRecord): string {
    return chat.threadLogin || loginFor(chat.coderChoiceId, chat.accountId);
  }

  function currentKey(chat: ChatRecord): string {
    return threadKey(chat.coderChoiceId, threadLoginOf(chat));
  }

  /** What these settings change about a chat, its thread included. Saves nothing. */
  function modelUpdates(chat: ChatRecord, sent?: Partial<ComposerSettings>): Partial<ChatRecord> {
    const settings = settingsWith(chat, sent);
    // The login that really runs: for a chat that is pinned to none, the active one may have changed since.
    const threadLogin = loginFor(settings.coderChoiceId, settings.accountId);
    const key = threadKey(settings.coderChoiceId, threadLogin);
    if (key === currentKey(chat)) return { ...settings, threadLogin };

    const sessionId = chat.threads[key] ?? "";
    return {
      ...settings,
      threadLogin,
      threads: chat.sessionId ? { ...chat.threads, [currentKey(chat)]: chat.sessionId } : chat.threads,
      sessionId,
      contextTokens: 0,
      contextWindowMeasured: false,
      handoverPending: !sessionId && chat.messages.length > 0,
    };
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
    files.updateChat(address, { sessionId, threads: { ...chat.threads, [key]: sessionId } });
  }

  /** Ends every thread of a chat whose conversation was cut: a parked one would remember what is gone just as well. */
  function forgetThreads(address: ChatAddress, updates: Partial<ChatRecord>): ChatRecord | null {
    return files.updateChat(address, {
      ...updates,
      sessionId: "",
      threads: {},
      sentContext: {},
      contextTokens: 0,
    });
  }

  /** What the chat's thread was told already. Null for one that has to hear everything. */
  function carriedContext(chat: ChatRecord): ToldContext | null {
    return (chat.sessionId && chat.sentContext?.[currentKey(chat)]) || null;
  }

  /** Only after a turn that went through: after any other the next one carries everything again. */
  function markContextSent(address: ChatAddress, key: string, told: ToldContext): void {
    const chat = files.readChat(address);
    if (!chat) return;
    const before = chat.sentContext?.[key];
    const record: ToldContext = {
      ...told,
      memory: [...new Set([...(before?.memory ?? []), ...told.memory])],
      runnerInstructionsStamp: told.runnerInstructionsStamp || before?.runnerInstructionsStamp || "",
      notesAt: told.notesAt || before?.notesAt || 0,
    };
    if (JSON.stringify(record) === JSON.stringify(before)) return;
    files.changeUnlisted(address, { fields: { sentContext: { ...chat.sentContext, [key]: record } } });
  }

  return {
    threadLoginOf,
    currentKey,
    modelUpdates,
    setModels,
    setSession,
    forgetThreads,
    carriedContext,
    markContextSent,
  };
}
