/** What a chat holds, on disk and in memory, and the news of it that every part of the app hears. */
import { basename, join } from "node:path";
import { zpAgent } from "../../common/contract/agents.ts";
import type { ChatAddress } from "../../common/contract/records/chat.ts";
import type { ChatEvent, ChatNews } from "../../common/contract/records/chat-event.ts";
import type { ChatMessage } from "../../common/contract/records/chat-message.ts";
import { cliOf } from "../../common/rules/clis/agent-clis.ts";
import { PASTES_FOLDER } from "../../common/rules/composer/attachment-kinds.ts";
import type { Domain } from "../base/domain.ts";
import type { Host } from "../base/host.ts";
import type { Clis } from "../clis/index.ts";
import { DEFAULT_ID } from "../clis/logins/index.ts";
import { type Projects, STATE_EXCLUDES } from "../projects/index.ts";
import { type ChatStore, createChatStore } from "./agent-chats.ts";
import { createChatAccess } from "./chat-access.ts";
import type { MessageDraft } from "./chat-message-fields.ts";
import { type ChatOperationParts, registerChatOperations } from "./chat-operations.ts";
import { createChatStates } from "./chat-states.ts";
import { type ChatWriter, createChatWriter } from "./disk/chat-writer.ts";
import { whyNoCopy, whyNotSaved } from "./disk/disk-failures.ts";
import { type ExportParts, registerExportOperations } from "./export-operations.ts";
import { createKeptFiles } from "./kept-files.ts";
import { pasteReader, type ReadPaste } from "./told-words.ts";
import { registerTroubleOperations } from "./trouble-operations.ts";

export type { ChatStore } from "./agent-chats.ts";
export { addressOf, CHAT_GONE, CHAT_LOCKED } from "./chat-address.ts";
export { addUsage, type Usage } from "./chat-context-figures.ts";
export type { MessageDraft } from "./chat-message-fields.ts";
export { type Cut, lastTextMessage } from "./chat-messages.ts";
export { notesTurn } from "./chat-notes.ts";
export { renderedChat } from "./chat-pages.ts";
export { attachmentsOf } from "./chat-record.ts";
export { settingsWith } from "./chat-settings.ts";
export { withoutThread } from "./chat-threads.ts";
export { titleFrom } from "./chat-titles.ts";
export { briefChat, exportChat, handoverTranscript } from "./chat-transcripts.ts";
export { stepText, turnsFrom, type WorkStep } from "./chat-work-record.ts";
export type { SaveFailure } from "./disk/agent-chat-persistence.ts";
export { summarise } from "./disk/chat-index-row.ts";
export { changesDir, chatPath, sanitizeId } from "./disk/chat-paths.ts";
export type { ChatWriter } from "./disk/chat-writer.ts";
export { whyNotSaved } from "./disk/disk-failures.ts";
export { createKeptFiles } from "./kept-files.ts";
export { isAgentsWork, threadKey, unheard } from "./thread-knowledge.ts";
export {
  filesIn,
  pastedWith,
  type ReadPaste,
  withoutLostFiles,
  wordsWithPastes,
  wordsWithPaths,
} from "./told-words.ts";

const NOT_SAVED = "A chat could not be saved. Its latest changes are still in memory.";

export interface Chats extends Domain, ChatStore {
  /** Tells the window and every listener. It is the one way a chat's live state leaves the main process. */
  sendChatEvent(chatId: string, news: ChatNews): void;
  /** For what is said in a chat outside of its turns: saved, and told to the page. Null when the chat is gone. */
  addRow(address: ChatAddress, draft: MessageDraft): ChatMessage | null;
  /** Changes a saved row in the same way. */
  patchRow(address: ChatAddress, id: string, patch: Partial<ChatMessage>): void;
  /** The listener hears all chat events, also while no window is open. Returns the function that unsubscribes it. */
  onChatEvent(listener: (event: ChatEvent) => void): () => void;
  /** A chat's present state of one kind, such as "job-running". Undefined if it has none. */
  readonly stateOf: ReturnType<typeof createChatStates>["of"];
  readonly readPaste: ReadPaste;
  /** Waits until nothing is left to write. Rejects with a sentence for the user; a later call tries again. */
  saveAll(): Promise<void>;
}

export interface ChatsNeeds extends Pick<ChatOperationParts, "isAnswering">, Pick<ExportParts, "summaryOf"> {
  clis: Pick<Clis, "models" | "profiles">;
  projects: Pick<Projects, "folders" | "git">;
  /** Writes in the place of the disk, for tests. */
  writer?: ChatWriter;
}

export function createChats(host: Host, needs: ChatsNeeds): Chats {
  const { clis, projects, isAnswering, summaryOf } = needs;
  const { clock, dataDir, desktop, home, log, mainWindow, pages } = host;
  const { reportError } = host.errors;
  const { members } = zpAgent;

  const states = createChatStates();
  const listeners = new Set<(event: ChatEvent) => void>();
  function tellPage(event: ChatEvent): void {
    // A crashed page is sent it too, and hears it when it is back: its queue waits for the turn's end.
    const page = mainWindow.dashboard();
    if (page) pages.pushTo(page, members.onChatEvent, event);
  }
  function sendChatEvent(chatId: string, news: ChatNews): void {
    const event = { chatId, ...news };
    states.hear(event);
    tellPage(event);
    for (const listener of listeners) {
      try {
        listener(event);
      } catch (error) {
        reportError("chat-event", error);
      }
    }
  }

  const thread = createChatWriter();
  const store = createChatStore({
    clock,
    writer: needs.writer ?? thread,
    access: createChatAccess({
      dataDir,
      report: reportError,
      hasLevels: () => host.settings.isOn("agentApprovalPicker"),
    }),
    copiesDir: join(host.dataDir, "chat-copies"),
    loginFor: (choiceId, accountId) => clis.profiles.get(cliOf(choiceId), accountId)?.id ?? DEFAULT_ID,
    onFirstChat: (repoPath) => void projects.git.ensureGitExcludes(repoPath, STATE_EXCLUDES),
    onSaveError({ file, code, error }, { isAnswered }) {
      log(`[chat-save] ${code || "error"}: ${error}`);
      const chatId = basename(file, ".json");
      // An index that lags behind is mended from the chats, so the user needn't hear of it.
      if (chatId !== "index" && !isAnswered) sendChatEvent(chatId, { kind: "save-error", text: NOT_SAVED });
    },
    onSaved: (file) => sendChatEvent(basename(file, ".json"), { kind: "unsaved", text: "" }),
    onNoCopy(file, why) {
      log(`[chat-save] no copy: ${why.code || "error"}: ${why.error}`);
      sendChatEvent(basename(file, ".json"), { kind: "save-error", text: whyNoCopy(why) });
    },
    onIndexRebuilt(repoPath) {
      log(`[chat-save] index rebuilt in ${repoPath}`);
      pages.push(members.onChatListRebuilt, { repoPath });
    },
  });

  async function saveAll(): Promise<void> {
    const failure = await store.flushWrites();
    if (failure) throw new Error(whyNotSaved(failure));
  }

  return {
    ...store,
    sendChatEvent,
    addRow(address, draft) {
      const message = store.appendMessage(address, draft);
      if (message) sendChatEvent(address.chatId, { kind: "message", message });
      return message;
    },
    patchRow(address, id, patch) {
      const message = store.updateMessage(address, id, patch);
      if (message) sendChatEvent(address.chatId, { kind: "message-update", message });
    },
    onChatEvent(listener) {
      listeners.add(listener);
      return () => void listeners.delete(listener);
    },
    stateOf: states.of,
    readPaste: pasteReader(join(dataDir, PASTES_FOLDER)),
    saveAll,

    operations(registry) {
      const { models } = clis;
      registerChatOperations(registry, {
        chats: store,
        folders: projects.folders,
        keptFiles: createKeptFiles(dataDir, clock),
        clock,
        models,
        states,
        isAnswering,
      });
      registry.handle(members.chatCatchUp, () => {
        for (const event of structuredClone(states.all())) tellPage(event);
        return { ok: true };
      });
      registerTroubleOperations(registry, host, { ...store, sendChatEvent });
      registerExportOperations(registry, {
        chats: store,
        home,
        summaryOf,
        chooseTarget: (question) => desktop.dialog.save(mainWindow.window(), question),
        reveal: (path) => desktop.shell.reveal(path),
      });
    },
    quitSteps: {
      save: { chats: saveAll },
      exit: { "held saves": store.close, "chat writer": thread.close },
    },
  };
}
