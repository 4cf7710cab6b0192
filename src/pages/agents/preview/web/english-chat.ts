/** Tells English learning which chat is on screen, since that one's agent explains the words. */
import { addressOf } from "../../model/chats/listed-chats.ts";
import { ownState } from "../../model/own-state.ts";
import { state } from "../../model/state.ts";
import type { ViewPart } from "../../model/view-part.ts";

export const chatOnScreen = () => (state.activeChatId ? addressOf(state.activeChatId) : null);

const told = ownState(() => ({ chatId: "" }));

export const englishChat: ViewPart = {
  follows: ["lists"],
  draw() {
    const chat = chatOnScreen();
    if (!chat || chat.chatId === told.chatId) return;
    told.chatId = chat.chatId;
    window.zpAgent.englishChat(chat);
  },
};
