/** Tells the user what became of their chats outside the app: files that have vanished, and chats that Git tracks. */

import type { ChatTrouble } from "../../../../../common/contract/chats.ts";
import type { ProjectSpace } from "../../../../../common/contract/records/project.ts";
import { dialog } from "../../../../design/dialog.ts";
import { h } from "../../../../design/elements.ts";
import { afterStart } from "../../../../shared/after-start.ts";
import { answerOf } from "../../../../shared/main-answers.ts";
import { refreshChats } from "../../model/chats/chat-list-loading.ts";
import { findChat } from "../../model/chats/listed-chats.ts";
import { flashNote } from "../../model/notes.ts";
import { ownState } from "../../model/own-state.ts";
import { redraw } from "../../model/redraw.ts";
import { state } from "../../model/state.ts";
import type { ViewPart } from "../../model/view-part.ts";
import type { Notice } from "../list/nav-list.ts";

const LISTED_TITLES = 8;

const troubles = ownState(() => ({ byProject: new Map<string, ChatTrouble>() }));

/** An agent that cleans a project out does so within a turn. When somebody else does, the lists tell. */
export const chatTrouble: ViewPart = {
  load: () => void afterStart().then(() => look(state.spaces)),
  hears: {
    activity({ chatId, startedAt }) {
      // Its own chat may be among those that have vanished, and then nobody knows any more where it was.
      const spaceId = findChat(chatId)?.spaceId;
      if (!startedAt) void look(state.spaces.filter(({ id }) => !spaceId || id === spaceId));
    },
    "chats-unlisted": ({ spaceIds }) => void look(state.spaces.filter(({ id }) => spaceIds.includes(id))),
  },
};

/** Stands over the projects until the user has decided. */
export function troubleNotice(): Notice | null {
  for (const space of state.spaces) {
    const { lost = [], isInGit = false } = troubles.byProject.get(space.id) ?? {};
    if (lost.length > 0)
      return {
        text: `${chatsOf(lost.length, space)} vanished from its folder.`,
        action: { label: "Bring back", run: () => offerLost(space, lost) },
      };
    if (isInGit)
      return {
        text: `Git has the chats of ${space.name}.`,
        action: { label: "What to do", run: () => explainGit(space) },
      };
  }
  return null;
}

async function look(spaces: readonly ProjectSpace[]): Promise<void> {
  for (const { id, path } of spaces.filter((space) => space.path)) {
    const answer = await answerOf(window.zpAgent.chatTrouble({ repoPath: path }));
    if (answer.ok) troubles.byProject.set(id, answer);
    else troubles.byProject.delete(id);
  }
  redraw.lists();
}

function offerLost(space: ProjectSpace, lost: ChatTrouble["lost"]): void {
  const more = lost.length - LISTED_TITLES;
  const titles = lost.slice(0, LISTED_TITLES).map(({ title }) => h("li", {}, title));
  const repoPath = space.path;
  const chatIds = lost.map(({ id }) => id);
  const { close } = dialog.open({
    kind: "alert",
    title: `Bring back ${chatsOf(lost.length, space)}?`,
    text: "Their files were deleted outside Tamsel, perhaps by an agent that cleaned the folder. Tamsel has a copy of each.",
    body: h("ul", { class: "agent-lost-chats" }, ...titles, more > 0 && h("li", {}, `and ${more} more`)),
    buttons: [
      { label: "Delete for good", danger: true, act: () => finish(deleteThem) },
      { spacer: true },
      { label: "Not now", cancel: true },
      { label: "Bring back", primary: true, default: true, act: () => finish(bringBack) },
    ],
  });

  async function finish(work: () => Promise<void>): Promise<void> {
    close();
    await work();
    await refreshChats();
    await look([space]);
  }

  async function bringBack(): Promise<void> {
    const answer = await answerOf(window.zpAgent.bringChatsBack({ repoPath, chatIds }));
    if (answer.ok) flashNote(`Brought back ${chatsOf(answer.chats, space)}.`);
    else flashNote(answer.error ?? "", "error");
  }

  async function deleteThem(): Promise<void> {
    for (const chatId of chatIds) await answerOf(window.zpAgent.chatDelete({ repoPath, chatId }));
  }
}

function explainGit(space: ProjectSpace): void {
  dialog.open({
    kind: "alert",
    title: `Git has the chats of ${space.name}`,
    text: "Whoever gets this repository can read them. New chats stay out of it. To take out the others, run the line below in the project's folder, then commit. Earlier commits still hold them.",
    body: h("pre", {}, h("code", {}, "git rm -r --cached .tamsel")),
    buttons: [{ spacer: true }, { label: "OK", primary: true, default: true, cancel: true }],
    onClose() {
      void answerOf(window.zpAgent.chatsInGitSeen({ repoPath: space.path })).then(() => look([space]));
    },
  });
}

function chatsOf(count: number, { name }: ProjectSpace): string {
  return `${count} ${count === 1 ? "chat" : "chats"} of ${name}`;
}
