/** Wren's own chat: an ordinary one in the workspace's Default project, which does what Wren hands on. */
import type { Answer } from "../../../contract/answers.ts";
import { readStoredJson, writeStoredJson } from "../../shared/page-store.ts";
import { renameChat } from "../model/chats/chat-changes.ts";
import { refreshChats } from "../model/chats/chat-list-loading.ts";
import { findChat } from "../model/chats/listed-chats.ts";
import { openPlace } from "../model/chats/open-chat.ts";
import { ownState } from "../model/own-state.ts";
import { ensureDefaultSpace, isDefaultSpace } from "../model/projects/default-project.ts";
import { currentWorkspaceId, shownSpaces } from "../model/projects/shown-projects.ts";
import { textsByKey } from "../model/stored-values.ts";
import { newChat } from "./chats.ts";

/** Its chat's id, by the Default project's. Wren's memory lies in that chat's notes. */
const WREN_CHATS_KEY = "tamsel_wren_chats";
const WREN_NAME = "Wren";

type WrenChat = Answer<{ chatId: string; made?: boolean }>;

const asked = ownState(() => ({ chat: null as Promise<WrenChat> | null }));

/** Empty while there is none. It never makes one. */
export function wrenChatId(): string {
  const space = shownSpaces().find(isDefaultSpace);
  return (space && findChat(readChats()[space.id])?.id) ?? "";
}

/** Makes it when it is missing, and then it is on screen. Who asks twice at once gets the same chat. */
export function wrenChat(): Promise<WrenChat> {
  asked.chat ??= findOrMake().finally(() => {
    asked.chat = null;
  });
  return asked.chat;
}

async function findOrMake(): Promise<WrenChat> {
  if (!wrenChatId()) await refreshChats();
  const chatId = wrenChatId();
  if (chatId) return { ok: true, chatId };

  const space = await ensureDefaultSpace(currentWorkspaceId());
  if (!space) return { ok: false, error: "Could not set up the Default project." };
  // Never in a worktree that the user happens to be in.
  openPlace(space.id, null);
  const made = await newChat(space.id);
  if (!made.ok) return made;
  writeStoredJson(WREN_CHATS_KEY, { ...readChats(), [space.id]: made.chatId });
  await renameChat(made.chatId, WREN_NAME);
  return { ...made, made: true };
}

function readChats(): Record<string, string> {
  return textsByKey(readStoredJson(WREN_CHATS_KEY));
}
