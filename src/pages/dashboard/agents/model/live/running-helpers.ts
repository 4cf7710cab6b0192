import type { HelperMessage } from "../../../../../common/contract/records/chat-message.ts";
import { loaded } from "../chats/loaded-chats.ts";

export function isHelperRunning({ done, stranded }: HelperMessage): boolean {
  return !done && !stranded;
}

/** As far as the chat itself shows them. */
export function runningHelpers(chatId: string): HelperMessage[] {
  const messages = loaded.chatById.get(chatId)?.messages ?? [];
  return messages.filter((message) => message.kind === "agent").filter(isHelperRunning);
}
