/** Tells English learning which chat is on screen, since that one's agent explains the words. */
import { addressOf } from "../../model/chats/listed-chats.ts";
import { ownState } from "../../model/own-state.ts";
import { state } from "../../model/state.ts";
import type { ViewPart } from "../../model/view-part.ts";

export const chatOnScreen = () => (state.activeChatId ? addressOf(state.activeChatId) : null);

const told = ownState(() => ({ repoPath: "", chatId: "" }));

export const englishChat: ViewPart = {
  follows: ["lists"],
  draw() {
    const chat = chatOnScreen();
    // A chat that moves to another folder keeps its id.
    if (!chat || (chat.chatId === told.chatId && chat.repoPath === told.repoPath)) return;
    Object.assign(told, chat);
    window.zpAgent.englishChat(chat);
  },
};
