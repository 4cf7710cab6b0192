/** Correcting a sent message: its bubble becomes a box, and Send takes the chat back to before it. */
import type { ChatMessage, UserMessage } from "../../../../../common/contract/records/chat-message.ts";
import { h } from "../../../../design/elements.ts";
import { belongsToInputMethod, command } from "../../../../shared/key-presses.ts";
import { focusComposer } from "../../model/chats/message-box.ts";
import { activeSpace, chatBodyOf } from "../../model/chats/selection.ts";
import { flashNote } from "../../model/notes.ts";
import { ownState } from "../../model/own-state.ts";
import type { Pane } from "../../model/panes.ts";
import { previewColumn } from "../../model/preview/column.ts";
import { runTurns } from "../../model/sending/run-turns.ts";
import { state } from "../../model/state.ts";
import { findQueued } from "../../model/work/send-state.ts";
import { announceToggle } from "../folds.ts";
import { renderMarkdown } from "../markdown/blocks.ts";
import { askAgain, refuseMasked } from "../retry-turn.ts";
import { makeRoomFor, refuseWhileAnswering } from "../shorten-chat.ts";

const EMPTY = "An empty message cannot be sent. Press Escape to leave it as it was.";

interface Edit {
  chatId: string;
  message: UserMessage;
  /** Stays the same element through every redraw, so that its words, its caret and its undo history last. */
  editor: HTMLElement;
  box: HTMLTextAreaElement;
  /** What the editor stands in for. */
  bubble: Element;
  isSending: boolean;
}

const editing = ownState(() => ({ edit: null as Edit | null }));

/** What stands in a newly drawn row. */
export function bubbleOrEditor(bubble: HTMLElement, message: UserMessage, chatId: string): HTMLElement {
  const { edit } = editing;
  if (edit?.chatId !== chatId || edit.message.id !== message.id) return bubble;
  edit.bubble = bubble;
  return edit.editor;
}

export function isEditingIn(chatId: string): boolean {
  return editing.edit?.chatId === chatId;
}

/** `from` is anything in the message's row. */
export function startMessageEdit(message: UserMessage, chatId: string, from: Element): void {
  const bubble = from.closest(".agent-msg-user-row")?.querySelector(":scope > .agent-msg-user");
  if (!bubble || refuseWhileAnswering(chatId, "edit") || refuseMasked(message.text)) return;
  putBubbleBack();
  const box = h("textarea", {
    id: "agentMsgEditBox",
    rows: 1,
    dir: "auto",
    "aria-label": "Edit this message",
  });
  box.value = message.text;
  const editor = messageEditor(box);
  editing.edit = { chatId, message, editor, box, bubble, isSending: false };
  bubble.replaceWith(editor);
  box.focus({ preventScroll: true });
  editor.scrollIntoView({ block: "nearest" });
  announceToggle(editor);
}

/** After a draw, which may have moved the editor into a new row, or left it out with its message or its chat. */
export function settleMessageEditor(pane: Pane): void {
  const { edit } = editing;
  if (!edit) return;
  if (!edit.editor.isConnected) editing.edit = null;
  else if (pane.isFocused && pane.chatId === edit.chatId && document.activeElement === document.body)
    edit.box.focus({ preventScroll: true });
}

function messageEditor(box: HTMLTextAreaElement): HTMLElement {
  const button = (label: string, look: string, click: () => unknown) =>
    h("button", { type: "button", class: `t-btn t-btn--sm ${look}`, click }, label);
  const foot = h(
    "div",
    {},
    button("Cancel", "", closeMessageEdit),
    button("Send", "t-btn--primary", submitMessageEdit),
  );
  return h("div", { class: "agent-msg-editor", keydown }, box, foot);

  function keydown(event: KeyboardEvent): void {
    event.stopPropagation();
    // Left alone, this key would close the window over the correction.
    if (command("w")(event)) event.preventDefault();
    if (belongsToInputMethod(event)) return;
    const sends = event.key === "Enter" && !event.shiftKey && event.target === box;
    if (!sends && event.key !== "Escape") return;
    event.preventDefault();
    if (sends) void submitMessageEdit();
    else closeMessageEdit();
  }
}

function closeMessageEdit(): void {
  if (editing.edit?.isSending) return;
  putBubbleBack();
  focusComposer();
}

function putBubbleBack(): void {
  editing.edit?.editor.replaceWith(editing.edit.bubble);
  editing.edit = null;
}

async function submitMessageEdit(): Promise<void> {
  const { edit } = editing;
  const space = activeSpace();
  if (!edit || edit.isSending || !space || edit.chatId !== state.activeChatId) return;
  const { chatId, message, box } = edit;
  const text = box.value.trim();
  if (!text) return flashNote(EMPTY, "error");
  if (refuseWhileAnswering(chatId, "edit")) return;

  const { messages: held = [], cwd = "" } = chatBodyOf(chatId) ?? {};
  const correction = askAgain([{ ...message, text }], held);
  const replaced = held.slice(held.findIndex(({ id }) => id === message.id));
  edit.isSending = true;
  const rewound = await makeRoomFor(correction, "edit", chatId, message.id);
  edit.isSending = false;
  if (!rewound) return;

  if (editing.edit === edit) editing.edit = null;
  if (chatId === state.activeChatId) focusComposer();
  await runTurns(space, { id: chatId }, correction);
  if (findQueued(chatId, correction.id)) await showReplaced(`${chatId}:${message.id}`, replaced, cwd);
}

/** A correction that was refused waits in the queue, but what it was to replace has already left the chat. */
async function showReplaced(key: string, messages: ChatMessage[], cwd: string): Promise<void> {
  const rows = messages.flatMap(({ role, kind, text }) => {
    if (role === "user") return h("div", { class: "agent-msg-user agent-full-question" }, text);
    return kind === "text" ? h("div", { class: "agent-msg-text" }, renderMarkdown(text, cwd)) : [];
  });
  const page = h("div", { class: "agent-reading-tab", tabindex: 0 }, ...rows);
  (await previewColumn()).openCustom({
    id: `replaced:${key}`,
    label: "Before the edit",
    title: "The messages that your edit replaces",
    icon: "undo",
    render: () => page,
  });
}
