import type { HelperMessage } from "../../../../../common/contract/records/chat-message.ts";
import { loaded } from "../chats/loaded-chats.ts";

export function isHelperRunning({ done, stranded }: HelperMessage): boolean {
  return !done && !stranded;
}

/** The helpers that run, as far as the chat's loaded messages show them. */
export function runningHelpers(chatId: string): HelperMessage[] {
  const messages = loaded.chatById.get(chatId)?.messages ?? [];
  return messages.filter((message) => message.kind === "agent").filter(isHelperRunning);
}
