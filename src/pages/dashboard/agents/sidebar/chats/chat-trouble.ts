/** Tells the user what became of their chats outside the app: lost ones, and chats that Git tracks. */

import type { LostChat } from "../../../../../common/contract/chats.ts";
import type { ProjectSpace } from "../../../../../common/contract/records/project.ts";
import { busy } from "../../../../design/busy.ts";
import { dialog } from "../../../../design/dialog.ts";
import { h } from "../../../../design/elements.ts";
import { afterStart } from "../../../../shared/after-start.ts";
import { answerOf } from "../../../../shared/main-answers.ts";
import { retryChats } from "../../model/chats/chat-list-loading.ts";
import { findChat, spaceOfChat } from "../../model/chats/listed-chats.ts";
import { bringBack, chatsOf, lookForTrouble, troubles, unreadIn } from "../../model/chats/lost-chats.ts";
import { flashNote } from "../../model/notes.ts";
import { state } from "../../model/state.ts";
import type { ViewPart } from "../../model/view-part.ts";
import type { Notice } from "../list/nav-list.ts";

const LISTED_TITLES = 8;

/**
 * Looks for lost chats after each turn, in which an agent may have deleted them. If somebody else did, they
 * are missing when the lists are next read.
 */
export const chatTrouble: ViewPart = {
  load: () => void afterStart().then(() => lookForTrouble(state.spaces)),
  hears: {
    activity({ chatId, startedAt }) {
      // If the turn's own chat has vanished too, nobody knows any more in which project it was.
      const spaceId = findChat(chatId)?.spaceId;
      if (!startedAt) void lookForTrouble(state.spaces.filter(({ id }) => !spaceId || id === spaceId));
    },
    "chat-unread"({ chatId }) {
      const space = spaceOfChat(chatId);
      if (space) void lookForTrouble([space]);
    },
    "chats-unlisted": ({ spaceIds }) =>
      void lookForTrouble(state.spaces.filter(({ id }) => spaceIds.includes(id))),
  },
};

/** Stands over the projects until the user has decided. */
export function troubleNotice(): Notice | null {
  for (const space of state.spaces) {
    const { lost = [], isInGit = false } = troubles.byProject.get(space.id) ?? {};
    const unread = unreadIn(space.id);
    if (unread.length > 0) return unreadNotice(space, unread);
    if (lost.length > 0)
      return {
        text: `${chatsOf(lost.length, space)} vanished from its folder.`,
        action: { label: "Bring back", run: (button) => busy(button, () => lookAndOffer(space)) },
      };
    if (isInGit)
      return {
        text: `Git has the chats of ${space.name}.`,
        action: { label: "What to do", run: () => explainGit(space) },
      };
  }
  return null;
}

/** The damaged files stay, under other names, so bringing the chats back needs no question. */
function unreadNotice(space: ProjectSpace, unread: LostChat[]): Notice {
  const [first, ...others] = unread;
  // Each has a reason of its own.
  const more = others.length > 0 ? ` ${others.length} more can't be read either.` : "";
  return {
    text: `${space.name}: ${first!.title} can't be read. ${first!.reason}${more}`,
    action: unread.some(({ canComeBack }) => canComeBack)
      ? { label: "Bring back", run: (button) => busy(button, () => bringBack(space, unread)) }
      : { label: "What to do", run: () => explainUnread(space, unread) },
  };
}

function explainUnread(space: ProjectSpace, unread: LostChat[]): void {
  const { close } = dialog.open({
    kind: "alert",
    title: `${chatsOf(unread.length, space)} can't be read`,
    text: "Tamsel has no copy that it could bring back. As soon as their files can be read again, the chats are here.",
    body: listOf(unread.map(({ title, reason }) => `${title}. ${reason}`)),
    buttons: [
      { label: "Delete for good", danger: true, act: () => void deleteLost(space, unread).then(close) },
      { spacer: true },
      { label: "OK", primary: true, default: true, cancel: true },
    ],
  });
}

/** Looks again before it offers anything, since the chats may be back by now. */
async function lookAndOffer(space: ProjectSpace): Promise<void> {
  await lookForTrouble([space]);
  const lost = (troubles.byProject.get(space.id)?.lost ?? []).filter(({ reason }) => !reason);
  if (lost.length > 0) return offerVanished(space, lost);
  await retryChats();
  flashNote(`The chats of ${space.name} are back.`);
}

function offerVanished(space: ProjectSpace, lost: LostChat[]): void {
  const { close } = dialog.open({
    kind: "alert",
    title: `Bring back ${chatsOf(lost.length, space)}?`,
    text: "Their files were deleted outside Tamsel, perhaps by an agent that cleaned the folder. Tamsel has a copy of each.",
    body: listOf(lost.map(({ title }) => title)),
    buttons: [
      { label: "Delete for good", danger: true, act: () => finish(deleteLost) },
      { spacer: true },
      { label: "Not now", cancel: true },
      { label: "Bring back", primary: true, default: true, act: () => finish(bringBack) },
    ],
  });

  function finish(work: typeof bringBack): Promise<void> {
    close();
    return work(space, lost);
  }
}

async function deleteLost(space: ProjectSpace, lost: readonly LostChat[]): Promise<void> {
  for (const { id: chatId } of lost) {
    const answer = await answerOf(window.zpAgent.chatDelete({ repoPath: space.path, chatId, ifLost: true }));
    if (!answer.ok) flashNote(answer.error ?? "", "error");
  }
  await retryChats();
  await lookForTrouble([space]);
}

function explainGit(space: ProjectSpace): void {
  dialog.open({
    kind: "alert",
    title: `Git has the chats of ${space.name}`,
    text: "Whoever gets this repository can read them. New chats stay out of it. To take out the others, run the line below in the project's folder, then commit. Earlier commits still hold them.",
    body: h("pre", {}, h("code", {}, "git rm -r --cached .tamsel")),
    buttons: [{ spacer: true }, { label: "OK", primary: true, default: true, cancel: true }],
    onClose() {
      void answerOf(window.zpAgent.chatsInGitSeen({ repoPath: space.path })).then(() =>
        lookForTrouble([space]),
      );
    },
  });
}

function listOf(lines: string[]): HTMLElement {
  const more = lines.length - LISTED_TITLES;
  const shown = lines.slice(0, LISTED_TITLES).map((line) => h("li", {}, line));
  return h("ul", { class: "agent-lost-chats" }, ...shown, more > 0 && h("li", {}, `and ${more} more`));
}
