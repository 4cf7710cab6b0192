import { h } from "../../../../design/elements.ts";
import { shownName } from "../../../../rules/chats/agent-chat-name.ts";
import { renameChat } from "../../model/chats/chat-changes.ts";
import { redraw } from "../../model/redraw.ts";
import type { ChatRow } from "../../model/state.ts";

const MAX_NAME = 80;

/** Lays a text field over the row's button. Return and a click elsewhere keep the name, Escape drops it. */
export function beginChatRename(button: HTMLElement, chat: ChatRow): void {
  if (!button.isConnected) return;
  const before = shownName(chat);
  const field = h("input", {
    class: "t-field agent-row-rename",
    value: before,
    maxlength: MAX_NAME,
    "aria-label": "Agent name",
    keydown(event: KeyboardEvent) {
      event.stopPropagation();
      if (event.isComposing || (event.key !== "Enter" && event.key !== "Escape")) return;
      event.preventDefault();
      if (event.key === "Escape") field.value = before;
      button.focus();
    },
    blur() {
      const name = field.value.trim();
      field.remove();
      redraw.lists();
      // The words that an untitled chat shows must not be stored as its name.
      if (name && name !== before) void renameChat(chat.id, name);
    },
  });
  button.after(field);
  field.focus();
  field.select();
}
