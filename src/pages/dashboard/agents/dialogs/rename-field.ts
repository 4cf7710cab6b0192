import { shownName } from "../../../../common/rules/chats/agent-chat-name.ts";
import { h } from "../../../design/elements.ts";
import { hasCommandKey } from "../../../shared/key-presses.ts";
import { renameChat } from "../model/chats/chat-changes.ts";
import { redraw } from "../model/redraw.ts";
import type { ChatRow } from "../model/state.ts";

const MAX_NAME = 80;

interface Renaming {
  before: string;
  label: string;
  /** Only for a name that is new and not empty. */
  save(name: string): unknown;
}

export function beginChatRename(button: HTMLElement, chat: ChatRow): void {
  beginRename(button, {
    before: shownName(chat),
    label: "Agent name",
    save: (name) => renameChat(chat.id, name),
  });
}

/** Lays a text field over the button of a row or a tab. Return and a click elsewhere keep the name, Escape drops it. */
export function beginRename(button: HTMLElement, { before, label, save }: Renaming): void {
  if (!button.isConnected) return;
  const field = h("input", {
    class: "t-field agent-row-rename",
    value: before,
    maxlength: MAX_NAME,
    "aria-label": label,
    keydown(event: KeyboardEvent) {
      // Chords go on to the view's keys, which know that a name is being edited.
      if (!hasCommandKey(event)) event.stopPropagation();
      if (event.isComposing || (event.key !== "Enter" && event.key !== "Escape")) return;
      event.preventDefault();
      if (event.key === "Escape") field.value = before;
      button.focus();
    },
    blur() {
      const name = field.value.trim();
      field.remove();
      redraw.lists();
      if (name && name !== before) void save(name);
    },
  });
  button.after(field);
  field.focus();
  field.select();
}
