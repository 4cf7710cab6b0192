/** Wren's own chat: an ordinary one in the workspace's Default project, which does what Wren hands on. */
import type { Answer } from "../../../../common/contract/answers.ts";
import type { ProjectSpace } from "../../../../common/contract/records/project.ts";
import { readStoredJson, writeStoredJson } from "../../../shared/page-store.ts";
import { ensureDefaultSpace, isDefaultSpace } from "../model/actions/default-project.ts";
import { createUntitledAgent } from "../model/actions/new-chat.ts";
import { renameChat } from "../model/chats/chat-changes.ts";
import { refreshChats } from "../model/chats/chat-list-loading.ts";
import { findChat } from "../model/chats/listed-chats.ts";
import { draftOf, forgetDraft, replaceDraft, unmadeChatIn } from "../model/chats/message-box.ts";
import { openChat, openPlace } from "../model/chats/open-chat.ts";
import { ownState } from "../model/own-state.ts";
import { currentWorkspaceId, shownSpaces } from "../model/projects/shown-projects.ts";
import { state } from "../model/state.ts";
import { textsByKey } from "../model/stored-values.ts";

/** The ids of Wren's chats, by the id of their Default project. Wren's memory is in the notes of its chat. */
const WREN_CHATS_KEY = "tamsel_wren_chats";
const WREN_NAME = "Wren";

type WrenChat = Answer<{ chatId: string }>;

const asked = ownState(() => ({ chat: null as Promise<WrenChat> | null }));

/** The id of Wren's chat, or empty if there is none. It never makes one. */
export function wrenChatId(): string {
  const space = shownSpaces().find(isDefaultSpace);
  return (space && findChat(readChats()[space.id])?.id) ?? "";
}

/** Finds Wren's chat, or makes it if it is missing. Two calls at once get the same chat. */
export function wrenChat(): Promise<WrenChat> {
  asked.chat ??= findOrMake().finally(() => {
    asked.chat = null;
  });
  return asked.chat;
}

async function findOrMake(): Promise<WrenChat> {
  if (!wrenChatId()) await refreshChats();
  const known = wrenChatId();
  if (known) return { ok: true, chatId: known };

  const space = await ensureDefaultSpace(currentWorkspaceId());
  if (!space) return { ok: false, error: "Could not set up the Default project." };
  const chatId = await makeBehind(space);
  if (!chatId) return { ok: false, error: "Could not start a chat there." };
  writeStoredJson(WREN_CHATS_KEY, { ...readChats(), [space.id]: chatId });
  await renameChat(chatId, WREN_NAME);
  return { ok: true, chatId };
}

/**
 * Makes a chat that the user doesn't see. A new chat comes on screen, and takes the words that were typed for
 * its project's first chat. Both are undone here.
 */
async function makeBehind(space: ProjectSpace): Promise<string | undefined> {
  const { activeSpaceId, activeWorktreeId, activeChatId } = state;
  // Never in a worktree that the user happens to be in.
  openPlace(space.id, null);
  const unmade = unmadeChatIn(space.id);
  const draft = draftOf(unmade);
  forgetDraft(unmade);
  const made = await createUntitledAgent();
  if (activeChatId) await openChat(activeChatId);
  else openPlace(activeSpaceId, activeWorktreeId);
  replaceDraft(unmade, draft);
  return made?.id;
}

function readChats(): Record<string, string> {
  return textsByKey(readStoredJson(WREN_CHATS_KEY));
}
