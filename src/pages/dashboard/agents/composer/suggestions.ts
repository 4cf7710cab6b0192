/** A next message that the agent proposes, and the one that the user took into the box. */
import { currentAnswer } from "../../../../common/rules/composer/current-answer.ts";
import { editDraft } from "../model/chats/draft-edits.ts";
import { messageBox } from "../model/chats/message-box.ts";
import { chatBodyOf } from "../model/chats/selection.ts";
import { ownState } from "../model/own-state.ts";
import type { Pane } from "../model/panes.ts";
import { redraw } from "../model/redraw.ts";
import type { ViewPart } from "../model/view-part.ts";

export const suggestions = ownState(() => ({
  byChat: new Map<string, { text: string; afterMessageId: string }>(),
  taken: null as { chatId: string; text: string } | null,
}));

export const suggestedReplies: ViewPart = {
  hears: {
    suggestion({ chatId, text, afterMessageId }) {
      if (text) suggestions.byChat.set(chatId, { text, afterMessageId });
      redraw.composer();
    },
  },
};

/** The chat's suggestion. Empty once the chat has gone on from the answer to which it replies. */
export function composerSuggestion(chatId: string): string {
  const suggestion = suggestions.byChat.get(chatId);
  const chat = chatBodyOf(chatId);
  return suggestion && chat && currentAnswer(chat.messages)?.id === suggestion.afterMessageId
    ? suggestion.text
    : "";
}

/** Returns whether it filled the box. Only a suggestion that the box shows is taken. */
export function acceptSuggestion(pane: Pane): boolean {
  const chatId = pane.chatId ?? "";
  const text = composerSuggestion(chatId);
  const { value, placeholder } = messageBox(pane);
  if (value || !text || placeholder !== withTabHint(text)) return false;
  suggestions.taken = { chatId, text };
  editDraft(pane, { insert: text });
  return true;
}

export function withTabHint(suggestion: string): string {
  return `${suggestion}   ⇥ Tab`;
}
