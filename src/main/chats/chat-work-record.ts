/** A conversation as a record of what was said and done, the same for every CLI: what a project can learn from. */
import type { ChatRecord } from "../../common/contract/records/chat.ts";
import type { ChatMessage } from "../../common/contract/records/chat-message.ts";
import { writtenPaths } from "../../common/rules/chats/edited-paths.ts";
import { oneLine } from "../../common/rules/one-line.ts";
import { clipped } from "./told-words.ts";

const MAX_TURN_CHARS = 4000;
const NOT_LEARNED_FROM: readonly ChatMessage["kind"][] = ["thinking", "meta", "compact", "error", "context"];

export interface WorkStep {
  role: ChatMessage["role"];
  text: string;
  /** Tool calls are counted, not carried. */
  toolCalls: number;
  /** The files that a tool call wrote. */
  files?: string[];
}

export function turnsFrom({ messages }: ChatRecord, fromIndex = 0): WorkStep[] {
  return messages.slice(Math.max(0, fromIndex)).flatMap((message): WorkStep[] => {
    if (NOT_LEARNED_FROM.includes(message.kind)) return [];
    if (message.kind === "tool") {
      const files = writtenPaths(message);
      return [{ role: "assistant", text: "", toolCalls: 1, ...(files.length > 0 && { files }) }];
    }
    const text = stepText(message.text);
    return text ? [{ role: message.role, text, toolCalls: 0 }] : [];
  });
}

export function stepText(text: string): string {
  return clipped(oneLine(text), MAX_TURN_CHARS);
}
