import type { ClosingMessage } from "../../../../../common/contract/records/chat-message.ts";
import { h } from "../../../../design/elements.ts";
import { closingWords } from "./closing-words.ts";

export function closingLine(meta: ClosingMessage): HTMLElement {
  const { line, details } = closingWords(meta);
  return h("div", { class: "agent-msg-meta", "data-tip": details || null }, line);
}
