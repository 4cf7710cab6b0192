/** Taking a chat's conversation elsewhere: into another chat as its context, or to the clipboard. */
import type { ChatRecord } from "../../../../../common/contract/records/chat.ts";
import { shownName } from "../../../../../common/rules/chats/agent-chat-name.ts";
import { copyText } from "../../../../shared/clipboard.ts";
import { answerOf } from "../../../../shared/main-answers.ts";
import { loadChat } from "../chats/chat-loading.ts";
import { addressOf, chatsForSpace, findChat, patchChat, spaceOfChat } from "../chats/listed-chats.ts";
import { flashNote } from "../notes.ts";
import { redraw } from "../redraw.ts";
import { refuse } from "./new-chat.ts";
import { startChat } from "./start-chat.ts";

/** Opens a new chat in the same place. Its agent gets the old conversation with the first message. */
export async function forkChat(
  chatId: string | null,
  isElsewhere?: () => boolean,
): Promise<ChatRecord | undefined> {
  const source = findChat(chatId);
  if (!source) return refuse("Open a chat to fork it.");
  const space = spaceOfChat(source.id);
  if (!space?.path) return refuse("Choose a project first.");

  // The chat is read because its row doesn't say what its agent may do.
  const opened = await answerOf(
    window.zpAgent.chatOpen({ repoPath: space.path, chatId: source.id, exchangeLimit: 1 }),
  );
  if (!opened.ok) return refuse(opened.error || "Could not set up the fork.");

  const { coderChoiceId, reviewerChoiceId } = source;
  const { forkPlace } = opened.chat;
  const place = forkPlace ?? { cwd: space.path, worktreeId: "", branchSlug: "" };
  const fork = {
    agentName: freeName(`${shownName(source)} fork`, space.id),
    cwd: place.cwd,
    fullPermissions: opened.chat.fullPermissions !== false,
  };
  const session = await answerOf(
    window.zpAgent.prepareAgent({
      ...fork,
      repoPath: space.path,
      useWorktree: false,
      coderChoiceId,
      reviewerChoiceId,
    }),
  );
  if (!session.ok) return refuse(session.error || "Could not set up the fork.");

  const { threadLogin, accountId } = opened.chat;
  const options = {
    ...fork,
    // The login that had this conversation. Another one may be active by now.
    accountId: threadLogin || accountId,
    branchSlug: place.branchSlug || session.branchSlug,
    worktreeId: place.worktreeId,
    env: session.env,
  };
  const chat = await startChat(space, opened.chat, options, isElsewhere);
  if (!chat) return undefined;
  // The chats that the old one had as context belong to its conversation.
  if (await setContextChats(chat.id, [...opened.chat.contextChatIds, source.id], source.id)) {
    flashNote(
      `New chat, carrying the one you forked from as context.${forkPlace ? "" : " It works in the project's own folder."}`,
    );
    // The new chat's record now has the old one's name, which it needs if that chat is deleted.
    void loadChat(chat.id, { live: true });
  } else flashNote("The new chat could not be given the old one as context.", "error");
  return chat;
}

function freeName(wanted: string, spaceId: string): string {
  const taken = new Set(chatsForSpace(spaceId).map(shownName));
  let name = wanted;
  for (let number = 2; taken.has(name); number++) name = `${wanted} ${number}`;
  return name;
}

/** Returns whether the list was stored. Only then does the view show it. */
export async function setContextChats(
  chatId: string,
  contextChatIds: string[],
  forkOf?: string,
): Promise<boolean> {
  const address = addressOf(chatId);
  const context = { contextChatIds, ...(forkOf && { forkOf }) };
  const answer = address && (await answerOf(window.zpAgent.chatSetContext({ ...address, ...context })));
  if (!answer?.ok) return false;
  patchChat(chatId, { contextChatIds });
  redraw.lists();
  redraw.chatLive(chatId);
  return true;
}

/** Copies a chat's conversation, and tells the user how that went. Returns whether it is on the clipboard. */
export async function copyWholeChat(
  chatId: string,
  { mode = "full" }: { mode?: "full" | "summary" } = {},
): Promise<boolean> {
  const address = addressOf(chatId);
  if (!address) return false;
  if (mode === "summary") flashNote("Claude is writing the summary.");
  const answer = await answerOf(window.zpAgent.chatExport({ ...address, mode }));
  const isCopied = answer.ok && (await copyText(answer.text));
  if (isCopied) flashNote(mode === "summary" ? "Summary copied." : "Chat copied.");
  else if (answer.ok) flashNote("Could not copy. Try again.", "error");
  else flashNote(answer.error || "Could not read that chat.", "error");
  return isCopied;
}
