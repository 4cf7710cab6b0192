import type { ListedChat } from "../../../../../common/contract/records/chat.ts";
import type { ProjectSpace } from "../../../../../common/contract/records/project.ts";
import { ownState } from "../own-state.ts";
import { visibleChatIds } from "../panes.ts";
import { redraw } from "../redraw.ts";
import { type ChatRow, state } from "../state.ts";
import { loadChat } from "./chat-loading.ts";
import { chatsForSpace, findChat } from "./listed-chats.ts";
import { loaded } from "./loaded-chats.ts";
import { pruneSplitPanes } from "./pane-focus.ts";
import { setActiveChatId } from "./selection.ts";
import { chatToResume } from "./tab-memory.ts";
import { endWelcomeForExistingChats } from "./welcome-state.ts";

export const chatLists = ownState(() => ({
  /** Projects whose chats could not be read the last time. Their earlier rows stay listed. */
  errors: [] as ProjectSpace[],
  readsBegun: 0,
  /** The number of the read that the lists now come from. */
  readTaken: 0,
}));

/** Reads the chat lists of all projects at once. A project whose list can't be read keeps the rows it had. */
export async function refreshChats(): Promise<void> {
  const number = ++chatLists.readsBegun;
  const listedBefore = new Set(state.chats.map(({ id }) => id));
  const asked = state.spaces.filter(({ path }) => path);
  const lists = new Map(
    await Promise.all(asked.map(async ({ id, path }) => [id, await readList(path)] as const)),
  );
  if (number < chatLists.readTaken) return;
  chatLists.readTaken = number;

  chatLists.errors = state.spaces.filter(({ id }) => lists.get(id) === null);
  const readIds = new Set([...lists.values()].flatMap((rows) => rows?.map(({ id }) => id) ?? []));
  state.chats = state.spaces
    .flatMap(({ id }) => rowsOf(id, lists.get(id), listedBefore, readIds))
    .sort((one, other) => (other.updatedAt || 0) - (one.updatedAt || 0));
  endWelcomeForExistingChats();
  pruneSplitPanes();
  replaceLostChat();
  redraw.lists();
}

/** For the user who tries again: the chats on screen may have failed with their list. */
export async function retryChats(): Promise<void> {
  await refreshChats();
  await Promise.all(visibleChatIds().map((id) => loaded.chatById.has(id) || loadChat(id)));
}

/** Until the chats have been read, or the start has failed, whatever says that there are none would be wrong. */
export function viewHasStarted(): boolean {
  return chatLists.readTaken > 0 || state.startFailure !== "";
}

async function readList(repoPath: string): Promise<ListedChat[] | null> {
  const answer = await window.zpAgent.chatList({ repoPath }).catch(() => null);
  return answer?.ok ? answer.chats : null;
}

function rowsOf(
  spaceId: string,
  read: ListedChat[] | null | undefined,
  listedBefore: Set<string>,
  readIds: Set<string>,
): ChatRow[] {
  const held = chatsForSpace(spaceId);
  // A folder that was renamed and added again has its chats there now, and a message must not go to the old place.
  if (!read) return held.filter(({ id }) => !readIds.has(id));
  const madeMeanwhile = held.filter(({ id }) => !listedBefore.has(id) && !read.some((row) => row.id === id));
  // A read mark is set here first, and may not have reached the list that was read.
  const marks = new Map(held.map(({ id, readAt }) => [id, readAt]));
  const rows = read.map((row) => ({ ...row, spaceId, readAt: Math.max(row.readAt, marks.get(row.id) ?? 0) }));
  return [...madeMeanwhile, ...rows];
}

/** With no chat open too: that is how a start comes back to the last one. */
function replaceLostChat(): void {
  if (findChat(state.activeChatId)) return;
  const chatId = chatToResume(state.activeSpaceId)?.id ?? null;
  if (chatId === state.activeChatId) return;
  setActiveChatId(chatId);
  redraw.all();
  if (chatId && !loaded.chatById.has(chatId)) void loadChat(chatId);
}
