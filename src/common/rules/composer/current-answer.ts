import type { ChatMessage } from "../../contract/records/chat-message.ts";

/** The agent's last words, while the user has not replied to them. */
export function currentAnswer(messages: readonly ChatMessage[]): ChatMessage | undefined {
  const last = messages.findLast((message) => message.role === "user" || isAnswerText(message));
  return last?.role === "user" ? undefined : last;
}

function isAnswerText({ role, kind, text }: ChatMessage): boolean {
  return role === "assistant" && kind === "text" && text.trim() !== "";
}
