import type { ThinkingMessage } from "../../../../../common/contract/records/chat-message.ts";
import { oneLine } from "../../../../../common/rules/one-line.ts";
import { h } from "../../../../design/elements.ts";
import { fold } from "../folds.ts";
import { lightenText } from "../heavy-text.ts";

const SUMMARY_CHARS = 120;

export function thinkingRow({ id, text }: ThinkingMessage, chatId: string): HTMLElement {
  const summary = oneLine(text).slice(0, SUMMARY_CHARS);
  return fold({
    key: `${chatId}:thought:${id}`,
    className: "agent-msg-thinking",
    summary: [h("span", { class: "agent-thought-line" }, summary)],
    body: () => lightenText(h("div", { class: "agent-thought-body" }, text)),
  });
}
