/**
 * Older releases saved every file that changed while a turn ran, even those that another chat had changed.
 * Such files are left out when the chat is shown. What is saved stays.
 */
import type { ChatMessage, ClosingMessage, ToolMessage } from "../../contract/records/chat-message.ts";
import { numberOf, textOf } from "../loose-json.ts";
import { writtenPaths } from "./edited-paths.ts";
import { opensTurn } from "./turns.ts";

export function scopeChatChanges(messages: ChatMessage[]): ChatMessage[] {
  if (!messages.some(isUnscoped)) return messages;
  let rows: ToolMessage[] = [];
  return messages.map((message) => {
    const scoped = isUnscoped(message) ? withOwnFiles(message, rows) : message;
    if (message.kind === "tool") rows.push(message);
    else if (message.kind === "meta" || opensTurn(message)) rows = [];
    return scoped;
  });
}

function isUnscoped(message: ChatMessage): message is ClosingMessage {
  return (
    message.kind === "meta" && Array.isArray(message.changes?.files) && message.changes.ownership !== "answer"
  );
}

function withOwnFiles({ changes, ...message }: ClosingMessage, rows: ToolMessage[]): ClosingMessage {
  const written = rows.flatMap(writtenPaths);
  const files = changes!.files.filter((file) => written.some((path) => isSameFile(path, textOf(file?.path))));
  const sum = (field: "added" | "removed") => files.reduce((total, file) => total + numberOf(file[field]), 0);
  if (files.length === 0) return message;
  return {
    ...message,
    changes: { ...changes!, files, count: files.length, added: sum("added"), removed: sum("removed") },
  };
}

/** The two may be named from different folders: the disk's root, the repository's top or the chat's folder. */
function isSameFile(...paths: [string, string]): boolean {
  const [one = "", other = ""] = paths.map(
    (path) => `/${path.replaceAll("\\", "/").replace(/^(?:\.{0,2}\/|~\/)+/, "")}`,
  );
  return one.endsWith(other) || other.endsWith(one);
}
