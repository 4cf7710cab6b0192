/** A next message that the agent proposes, and the one that the person took into the box. */
import { ownState } from "../model/own-state.ts";

export const suggestions = ownState(() => ({
  byChat: new Map<string, { text: string; afterMessageId: string }>(),
  taken: null as { chatId: string; text: string } | null,
}));
