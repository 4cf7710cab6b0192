import type { ChatMessage } from "../../common/contract/records/chat-message.ts";
import { leadingWords, oneLine } from "../../common/rules/one-line.ts";

const MAX_TITLE_CHARS = 60;

/** A screenshot dropped from the system's temporary folder, whose name has blanks in it. */
const DROPPED_SCREENSHOT = /^[\w./-]*[/\\](?:TemporaryItems|tmp)[/\\][^\n]*\n*/i;
const LEADING_FILES = /^(?:\/\S+\.(?:png|jpe?g|gif|webp|pdf|txt|csv|json|md|py|[jt]sx?)(?:\s+|$))+/i;

/** The name that a message of the user's gives a chat: its words without the files in front, else those files. */
export function titleFrom(message: ChatMessage | undefined): string {
  if (message?.role !== "user") return "";
  const text = message.text.trim();
  const words = oneLine(text.replace(DROPPED_SCREENSHOT, "").replace(LEADING_FILES, ""));
  const attached = message.attachments?.map(({ name }) => name).join(", ");
  const fileName = text.startsWith("/") ? text.split("\n", 1)[0]?.split("/").at(-1) : "";
  return leadingWords(words || attached || fileName || oneLine(text), MAX_TITLE_CHARS);
}
