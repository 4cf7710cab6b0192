/** Correcting a sent message: its bubble becomes a box, and Send takes the chat back to before it. */
import type { UserMessage } from "../../../../../common/contract/records/chat-message.ts";
import { filesAfterEdit } from "../../../../../common/rules/composer/paste-tokens.ts";
import { isSecondClick } from "../../../../design/double-click.ts";
import { h } from "../../../../design/elements.ts";
import { belongsToInputMethod, command } from "../../../../shared/key-presses.ts";
import { focusComposer } from "../../model/chats/message-box.ts";
import { activeSpace, chatBodyOf } from "../../model/chats/selection.ts";
import { correctionOf, forgetCorrections, keepCorrection } from "../../model/chats/unsent-corrections.ts";
import { flashNote } from "../../model/notes.ts";
import { ownState } from "../../model/own-state.ts";
import type { Pane } from "../../model/panes.ts";
import { runTurns } from "../../model/sending/run-turns.ts";
import { state } from "../../model/state.ts";
import { announceToggle } from "../folds.ts";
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

/** What a newly drawn row shows: its bubble, or the editor if the message is being edited. */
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
    enterkeyhint: "send",
    input: () => keepCorrection(chatId, message.id, box.value),
  });
  box.value = correctionOf(chatId, message.id) ?? message.text;
  const editor = messageEditor(box);
  editing.edit = { chatId, message, editor, box, bubble, isSending: false };
  bubble.replaceWith(editor);
  box.focus({ preventScroll: true });
  editor.scrollIntoView({ block: "nearest" });
  announceToggle(editor);
}

/** Called after a draw, which may have moved the editor to a new row, or dropped its message or its chat. */
export function settleMessageEditor(pane: Pane): void {
  const { edit } = editing;
  if (!edit) return;
  if (!edit.editor.isConnected) editing.edit = null;
  else if (pane.isFocused && pane.chatId === edit.chatId && document.activeElement === document.body)
    edit.box.focus({ preventScroll: true });
}

function messageEditor(box: HTMLTextAreaElement): HTMLElement {
  const button = (label: string, look: string, click: (event: MouseEvent) => unknown) =>
    h("button", { type: "button", class: `t-btn t-btn--sm ${look}`, click }, label);
  const foot = h(
    "div",
    {},
    button("Cancel", "", closeMessageEdit),
    // Send appears under the pointer that has pressed the pencil. A double click there must not send.
    button("Send", "t-btn--primary", (event) => (isSecondClick(event) ? box.focus() : submitMessageEdit())),
  );
  return h("div", { class: "agent-msg-editor", keydown }, box, foot);

  function keydown(event: KeyboardEvent): void {
    if (editing.edit?.isSending && !/^(Enter|Escape)$/.test(event.key)) {
      // The correction is on its way, so this is the next message.
      focusComposer();
      return;
    }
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
  const { edit } = editing;
  if (!edit || edit.isSending) return;
  forgetCorrections(edit.chatId, edit.message.id);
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
  if (!edit || !space || edit.isSending || edit.chatId !== state.activeChatId) return;
  const { chatId, message, box } = edit;
  const text = box.value.trim();
  if (!text) return flashNote(EMPTY, "error");
  if (refuseWhileAnswering(chatId, "edit")) return;
  const attachments = filesAfterEdit(message.attachments ?? [], message.text, text);
  const correction = askAgain([{ ...message, text, attachments }], chatBodyOf(chatId)?.messages ?? []);
  edit.isSending = true;
  const action = text === message.text.trim() ? "retry" : "edit";
  const rewound = await makeRoomFor(correction, action, chatId, message.id);
  edit.isSending = false;
  if (!rewound) return;

  forgetCorrections(chatId, message.id);
  if (editing.edit === edit) editing.edit = null;
  if (chatId === state.activeChatId) focusComposer();
  await runTurns(space, { id: chatId }, correction);
}
