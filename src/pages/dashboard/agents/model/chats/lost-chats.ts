/** Chats that their projects have lost outside the app, and those that Git tracks, as the main process finds them. */
import type { ChatTrouble, LostChat } from "../../../../../common/contract/chats.ts";
import type { ProjectSpace } from "../../../../../common/contract/records/project.ts";
import { answerOf } from "../../../../shared/main-answers.ts";
import { flashNote } from "../notes.ts";
import { ownState } from "../own-state.ts";
import { visibleChatIds } from "../panes.ts";
import { redraw } from "../redraw.ts";
import { state } from "../state.ts";
import { retryChats } from "./chat-list-loading.ts";
import { spaceOfChat } from "./listed-chats.ts";
import { loaded } from "./loaded-chats.ts";

export const troubles = ownState(() => ({ byProject: new Map<string, ChatTrouble>() }));

export async function lookForTrouble(spaces: readonly ProjectSpace[]): Promise<void> {
  for (const { id, path } of spaces.filter((space) => space.path)) {
    const answer = await answerOf(window.zpAgent.chatTrouble({ repoPath: path }));
    if (answer.ok) troubles.byProject.set(id, answer);
    else troubles.byProject.delete(id);
  }
  redraw.lists();
  // A pane whose chat can't be read says whether the chat can be brought back.
  for (const chatId of visibleChatIds()) if (loaded.failures.has(chatId)) redraw.chat(chatId);
}

/** A lost chat may be back by itself, as when somebody has given a file back to its owner, or taken it from Git's stash. */
export async function lookForLostAgain(): Promise<void> {
  const count = () =>
    state.spaces.reduce((sum, { id }) => sum + (troubles.byProject.get(id)?.lost.length ?? 0), 0);
  const before = count();
  if (before === 0) return;
  await lookForTrouble(state.spaces.filter(({ id }) => troubles.byProject.get(id)?.lost.length));
  if (count() < before) await retryChats();
}

/** The chats of a project whose files are there and can't be read. */
export function unreadIn(spaceId: string): LostChat[] {
  return troubles.byProject.get(spaceId)?.lost.filter(({ reason }) => reason) ?? [];
}

/** Null for a chat that has no copy to come back from, or isn't lost. */
export function comebackOf(chatId: string): (() => Promise<void>) | null {
  const space = spaceOfChat(chatId);
  const lost = space && troubles.byProject.get(space.id)?.lost.find(({ id }) => id === chatId);
  return space && lost?.canComeBack ? () => bringBack(space, [lost]) : null;
}

export async function bringBack(space: ProjectSpace, lost: readonly LostChat[]): Promise<void> {
  const chatIds = lost.filter(({ canComeBack }) => canComeBack).map(({ id }) => id);
  const answer = await answerOf(window.zpAgent.bringChatsBack({ repoPath: space.path, chatIds }));
  // None was brought back if the chats had returned by themselves.
  const { name } = space;
  if (answer.ok)
    flashNote(
      answer.chats > 0 ? `Brought back ${chatsOf(answer.chats, space)}.` : `The chats of ${name} are back.`,
    );
  else flashNote(answer.error ?? "", "error");
  await retryChats();
  await lookForTrouble([space]);
}

export function chatsOf(count: number, { name }: ProjectSpace): string {
  return `${count} ${count === 1 ? "chat" : "chats"} of ${name}`;
}
