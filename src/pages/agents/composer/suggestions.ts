/** A next message that the agent proposes, and the one that the user took into the box. */
import { ownState } from "../model/own-state.ts";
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
