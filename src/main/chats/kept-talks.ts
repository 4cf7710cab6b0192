/**
 * A fork goes on from the talk as it was when it was forked. Whatever is said, edited or deleted in the other chats later
 * is no part of it, so the fork keeps what its agents are told of them.
 */
import type { ChatAddress, KeptTalk } from "../../common/contract/records/chat.ts";
import { shownName } from "../../common/rules/chats/agent-chat-name.ts";
import type { ChatStore } from "./agent-chats.ts";
import { briefChat } from "./chat-transcripts.ts";

/**
 * The talks that a new fork keeps. Those that its source has kept are handed on as they are. A chat without
 * messages is kept as an empty text, so that the fork isn't told what is said there later.
 */
export async function talksAtFork(
  { loadChat }: Pick<ChatStore, "loadChat">,
  source: ChatAddress,
  chatIds: string[],
): Promise<Record<string, KeptTalk>> {
  const handedOn = (await loadChat(source))?.keptTalks;
  const talks: Record<string, KeptTalk> = {};
  for (const chatId of chatIds) {
    const kept = handedOn?.[chatId];
    const chat = kept ? null : await loadChat({ ...source, chatId });
    if (kept) talks[chatId] = kept;
    else if (chat)
      talks[chatId] = { name: shownName(chat), text: chat.messages.length > 0 ? briefChat(chat) : "" };
  }
  return talks;
}
