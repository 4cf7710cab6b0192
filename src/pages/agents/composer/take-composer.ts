/** What the composer holds: reading it, taking it as a message, and putting a message back. */

import { draftOf, focusComposer, restoreDraft, saveDraft, setDraft } from "../model/chats/message-box.ts";
import { element } from "../model/frame.ts";
import { redraw } from "../model/redraw.ts";
import { composeMessage, paragraphs } from "../model/sending/composer-message.ts";
import { removeQueued } from "../model/sending/queue.ts";
import type { ComposerMessage, Draft } from "../model/sending/unsent.ts";
import { composerSettings } from "../model/settings/composer-settings.ts";
import { state } from "../model/state.ts";
import { suggestions } from "./suggestions.ts";

export function composerBox(): HTMLTextAreaElement {
  return element<HTMLTextAreaElement>("agentComposerInput")!;
}

export function readComposer(): Draft {
  return { text: composerBox().value, attachments: state.attachments, pastes: state.pastes };
}

export function composerIsEmpty(): boolean {
  const { text, attachments, pastes } = readComposer();
  return !/\S/.test(text) && !attachments.length && !pastes.length;
}

export function fillComposer({ text, attachments, pastes }: Draft): void {
  composerBox().value = text;
  state.attachments = attachments;
  state.pastes = pastes;
  saveDraft();
  redraw.composer();
}

export function clearComposerText(): void {
  fillComposer({ ...readComposer(), text: "" });
}

/** Empties the composer into a message. Nothing is taken when it holds nothing that can be sent yet. */
export function takeComposer(note = ""): ComposerMessage | undefined {
  const message = composeMessage(readComposer(), composerSettings(), note);
  if (!message) return undefined;

  const chatId = state.activeChatId ?? "";
  const taken = suggestions.taken;
  const wordsAlone = !message.attachments.length && !message.pastes.length;
  message.suggested = wordsAlone && taken?.chatId === chatId && taken.text === message.text;
  suggestions.taken = null;
  suggestions.byChat.delete(chatId);
  fillComposer({ text: "", attachments: [], pastes: [] });
  return message;
}

/** Moves a waiting message into a chat's draft, after what is there already. */
export function editQueued(chatId: string, message: ComposerMessage, intoChatId = chatId): void {
  if (!removeQueued(chatId, message)) return;
  saveDraft();
  const { text, attachments, pastes } = draftOf(intoChatId);
  setDraft(intoChatId, {
    text: paragraphs(text.trim(), message.text),
    attachments: [...attachments, ...message.attachments],
    pastes: [...pastes, ...message.pastes],
  });
  // The person may have moved on while the agent gave the message back.
  if (state.draftChatId !== intoChatId) return;
  restoreDraft(intoChatId);
  focusComposer();
}
