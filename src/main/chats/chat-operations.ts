/** What a window does to saved chats outside a turn. */

import { dirname } from "node:path";
import { setImmediate } from "node:timers/promises";
import { zpAgent } from "../../common/contract/agents.ts";
import type { ChangedRow, PageOfChat } from "../../common/contract/chats.ts";
import type {
  ChatAddress,
  ChatIndexRow,
  ChatRecord,
  ListedChat,
} from "../../common/contract/records/chat.ts";
import { listOf, numberOf, textOf } from "../../common/rules/loose-json.ts";
import { FOLDER_AWAY } from "../../common/rules/projects/folder-away.ts";
import type { Clock } from "../base/clock.ts";
import { mayLookUp } from "../base/files/network-paths.ts";
import { type PageRegistry, type ReplyOf, refusalOf } from "../base/page-registry.ts";
import type { AgentModels } from "../clis/catalog/index.ts";
import { folderAnswers, isFolder, isInside, type OwnFolders } from "../projects/index.ts";
import type { ChatStore } from "./agent-chats.ts";
import { addressOf, CHAT_GONE } from "./chat-address.ts";
import { AGENT_MAX_CHARS, cleanNotes, nextNotesStamp } from "./chat-notes.ts";
import { chatPage, renderedChat } from "./chat-pages.ts";
import { chatProperties, createPropertiesSum } from "./chat-properties.ts";
import type { createChatStates } from "./chat-states.ts";
import { createOwnChatList } from "./chats-of-copied-projects.ts";
import { isLinked, LINKED_FOLDER } from "./disk/chat-file-write.ts";
import { restingRow, summarise } from "./disk/chat-index-row.ts";
import { indexPath } from "./disk/chat-paths.ts";
import { whyNotSaved } from "./disk/disk-failures.ts";
import type { KeptFiles } from "./kept-files.ts";
import { talksAtFork } from "./kept-talks.ts";
import { nextSavedAnswers } from "./saved-answers.ts";

const MAX_NAME_CHARS = 80;
const MAX_SUMMED_CHATS = 2000;
const AWAY = { ok: false, error: FOLDER_AWAY } as const;

export interface ChatOperationParts {
  chats: ChatStore;
  folders: Pick<OwnFolders, "add" | "has">;
  keptFiles: Pick<KeptFiles, "mayLack" | "tookOver">;
  clock: Clock;
  models: Pick<AgentModels, "autoSettings">;
  states: Pick<ReturnType<typeof createChatStates>, "of">;
  /** Whether the chat has a turn, from the moment that its message is let in. */
  isAnswering(chatId: string): boolean;
}

export function registerChatOperations(registry: PageRegistry, parts: ChatOperationParts): void {
  const { chats, folders, keptFiles, clock, states } = parts;
  const { members } = zpAgent;
  const listOwnChats = createOwnChatList(chats, keptFiles, clock.now);
  const quietly = (payload: ChatAddress, updates: Partial<ChatRecord>) =>
    chats.updateChat(addressOf(payload), updates, { quiet: true });
  /** The chat, read from disk if need be: a list can change chats that nobody has opened. */
  const loaded = (payload: ChatAddress) => chats.loadChat(addressOf(payload));

  /**
   * Answers once the chat is on disk, because the window then shows the change as made. A failed save has a
   * chat event of its own.
   */
  async function savedRow(payload: ChatAddress, chat: ChatRecord | null): Promise<ChangedRow> {
    await chats.flushWords(addressOf(payload));
    return changedRow(chat);
  }

  registry.handle(members.chatList, (_, payload) => listChats(addressOf(payload).repoPath).catch(refusalOf));
  registry.handle(members.chatOpen, (_, payload) => openChat(payload).catch(refusalOf));

  registry.handle(members.chatCreate, async (_, request) => {
    const { repoPath } = addressOf(request);
    if (!repoPath) return { ok: false, error: "No project selected" };
    const chat = chats.createChat(repoPath, parts.models.autoSettings(null, request));
    const address = { repoPath, chatId: chat.id };
    // If the folder takes no files, the user hears of it now, not after the first answer.
    const failure = await chats.flushChat(address);
    if (failure) {
      chats.discardChat(address);
      return { ok: false, error: whyNotSaved(failure) };
    }
    folders.add(repoPath, [chat.cwd, ...chat.extraDirs]);
    return { ok: true, chat };
  });

  registry.handle(members.chatRename, async (_, payload) => {
    const agentName = textOf(payload.agentName).trim().slice(0, MAX_NAME_CHARS);
    if (!agentName) return { ok: false, error: "Give the agent a name." };
    await loaded(payload);
    return savedRow(payload, chats.updateChat(addressOf(payload), { agentName }));
  });

  registry.handle(members.chatBookmark, async (_, payload) => {
    await loaded(payload);
    return savedRow(payload, quietly(payload, { bookmarked: Boolean(payload.bookmarked) }));
  });
  registry.handle(members.chatPin, async (_, payload) => {
    await loaded(payload);
    return savedRow(payload, quietly(payload, { pinned: Boolean(payload.pinned) }));
  });

  registry.handle(members.chatMarkRead, async (_, payload) => {
    const chat = await loaded(payload);
    const readAt = numberOf(payload.at) || clock.now();
    // A second window or a late call must never make a chat unread again.
    return savedRow(payload, readAt > numberOf(chat?.readAt) ? quietly(payload, { readAt }) : chat);
  });

  registry.handle(members.chatSetContext, async (_, payload) => {
    const contextChatIds = listOf(payload.contextChatIds).map(textOf).filter(Boolean);
    await loaded(payload);
    const { forkOf: chatId, repoPath } = payload;
    const keptTalks = chatId && (await talksAtFork(chats, addressOf({ repoPath, chatId }), contextChatIds));
    const context = { contextChatIds, ...(keptTalks && { keptTalks }) };
    if (keptTalks) keptFiles.tookOver(addressOf(payload).chatId, { messages: [], keptTalks });
    return savedRow(payload, chats.updateChat(addressOf(payload), context));
  });

  registry.handle(members.chatNotes, async (_, payload) => {
    const chat = await loaded(payload);
    return chat ? { ok: true, notes: chat.notes ?? "", max: AGENT_MAX_CHARS } : CHAT_GONE;
  });

  registry.handle(members.chatSetNotes, async (_, payload) => {
    const chat = await loaded(payload);
    if (!chat) return { ok: false, error: "That chat is gone, so the notes were not saved." };
    const notes = cleanNotes(textOf(payload.notes));
    if (notes !== (chat.notes ?? "")) quietly(payload, { notes, notesAt: nextNotesStamp(chat, clock.now()) });
    // The window says "Saved" at this answer, so the notes have to be on disk by then.
    const failure = await chats.flushChat(addressOf(payload));
    if (failure) return { ok: false, error: whyNotSaved(failure) };
    return { ok: true, hasNotes: notes.trim() !== "" };
  });

  registry.handle(members.chatSavedAnswer, async (_, payload) => {
    const chat = await loaded(payload);
    if (!chat) return CHAT_GONE;
    const before = chat.savedAnswers ?? [];
    const answer = nextSavedAnswers(before, payload, clock.now());
    if (!answer.ok || answer.savedAnswers === before) return answer;
    if (!quietly(payload, { savedAnswers: answer.savedAnswers })) return CHAT_GONE;
    const failure = await chats.flushOrRefuse(addressOf(payload));
    if (!failure) return answer;
    quietly(payload, { savedAnswers: before });
    return { ok: false, error: whyNotSaved(failure) };
  });

  registry.handle(members.chatProperties, async (_, payload) => {
    const chat = await loaded(payload);
    return chat ? { ok: true, properties: chatProperties(chat) } : CHAT_GONE;
  });

  registry.handle(members.projectProperties, async (_, payload) => {
    const { repoPath } = addressOf(payload);
    if (!repoPath) return { ok: false, error: "This project has no folder." };
    const chatIds = listOf(payload.chatIds).map(textOf).filter(Boolean).slice(0, MAX_SUMMED_CHATS);
    const sum = createPropertiesSum();
    for (const chatId of chatIds) {
      const chat = await chats.loadChat({ repoPath, chatId });
      if (chat) sum.add(chat);
    }
    const properties = sum.result();
    return { ok: true, properties: { ...properties, unread: chatIds.length - properties.chats } };
  });

  let lastList = Promise.resolve();
  async function listChats(repoPath: string): Promise<ReplyOf<typeof members.chatList>> {
    // A drive that is not plugged in must not look as if its chats had been deleted. It may come or go during
    // the reading, so this is asked before and after it.
    if (repoPath && !(await folderAnswers(clock, repoPath))) return AWAY;
    const rows = repoPath ? await listOwnChats(repoPath) : [];
    // The view asks for the lists of all projects at once. They are answered one by one, with time for other
    // work in between.
    lastList = lastList.then(() => setImmediate());
    await lastList;
    if (repoPath && !isFolder(repoPath)) return AWAY;
    const file = indexPath(repoPath);
    if (repoPath && isLinked(dirname(file)))
      return { ok: false, error: whyNotSaved({ file, code: LINKED_FOLDER, error: "" }) };
    return { ok: true, chats: rows.map((row) => listedChat(repoPath, row)) };
  }

  function listedChat(repoPath: string, row: ChatIndexRow): ListedChat {
    const isForeign = !chats.isOwnChat({ repoPath, chatId: row.id });
    // A chat with a running job isn't at rest: the job's report goes on with its turn. Nor is a foreign chat
    // known to be, because nobody here saw its last turn end.
    const rests = !parts.isAnswering(row.id) && !states.of(row.id, "job-running") && !isForeign;
    return {
      ...inItsProject(repoPath, rests ? restingRow(row) : row),
      activeStartedAt: states.of(row.id, "activity")?.startedAt ?? 0,
      ...(isForeign && { isForeign }),
    };
  }

  /** After its project was copied or renamed, a chat still names the old folder. It works in the new one. */
  function inItsProject<Chat extends Pick<ChatRecord, "cwd" | "worktreeId">>(
    repoPath: string,
    chat: Chat,
  ): Chat {
    const { cwd, worktreeId } = chat;
    const isHere =
      !cwd || isInside(cwd, repoPath) || (mayLookUp(cwd) && (worktreeId || folders.has(repoPath, cwd)));
    return isHere ? chat : { ...chat, cwd: repoPath };
  }

  async function openChat(request: ChatAddress & PageOfChat): Promise<ReplyOf<typeof members.chatOpen>> {
    const address = addressOf(request);
    const saved = await chats.loadChat(address);
    if (!saved) return { ok: false, error: chats.whyUnread(address) };
    const chat = inItsProject(address.repoPath, saved);
    if (chat !== saved) chats.updateChat(address, { cwd: chat.cwd }, { quiet: true });
    const opened = request.exchangeLimit ? chatPage(chat, request) : renderedChat(chat);
    if (!opened)
      return { ok: false, error: "This conversation changed. Reopen it to load earlier messages." };
    const unsaved = chats.whyUnsaved(address);
    const isForeign = !chats.isOwnChat(address);
    const { cwd, worktreeId, branchSlug } = chat;
    // A fork of this chat may work in the same folder, which then counts as the user's own choice. The chat's
    // file may be anybody's, so only a folder that the user has given the project will do.
    const isUsable = folders.has(address.repoPath, cwd) && isFolder(cwd);
    return {
      ok: true,
      chat: {
        ...opened,
        // A foreign chat's agent would be told the kept talks. Anybody may have written them, so the user
        // gets to read them first.
        ...(isForeign && { isForeign, ...(chat.keptTalks && { keptTalks: chat.keptTalks }) }),
        ...(isUsable && { forkPlace: { cwd, worktreeId, branchSlug } }),
        ...(unsaved && { unsaved }),
      },
    };
  }
}

function changedRow(chat: ChatRecord | null): ChangedRow {
  return chat ? { ok: true, chat: summarise(chat) } : CHAT_GONE;
}
