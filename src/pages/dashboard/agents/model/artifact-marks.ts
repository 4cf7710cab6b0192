import { ownState } from "./own-state.ts";
import { redraw } from "./redraw.ts";

const marks = ownState(() => ({
  /** The chats with artifacts that are new or updated since the user last looked. */
  unseen: new Set<string>(),
}));

export const hasUnseenArtifacts = (chatId: string) => marks.unseen.has(chatId);

export function markUnseenArtifacts(chatId: string, hasUnseen: boolean): void {
  if (hasUnseen === hasUnseenArtifacts(chatId)) return;
  marks.unseen[hasUnseen ? "add" : "delete"](chatId);
  redraw.topic("lists");
}
