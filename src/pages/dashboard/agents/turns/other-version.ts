/** Tells of a chat whose file was changed elsewhere: what the app has added to it, and what the file took out. */
import type { ChatEntries } from "../../../../common/contract/records/chat.ts";
import type { ChatMessage } from "../../../../common/contract/records/chat-message.ts";
import { dialog } from "../../../design/dialog.ts";
import { h } from "../../../design/elements.ts";
import { countLabel } from "../../../shared/formats.ts";
import { answerOf } from "../../../shared/main-answers.ts";
import { loadChat } from "../model/chats/chat-loading.ts";
import { addressOf } from "../model/chats/listed-chats.ts";
import { flashNote } from "../model/notes.ts";
import { showNotice } from "../model/notices.ts";
import { ownState } from "../model/own-state.ts";
import type { ViewEvent } from "../model/view-events.ts";
import { renderMarkdown } from "./markdown/blocks.ts";

/** What the user has been told of each chat. A notice that they have put away stays away until there is more. */
const told = ownState(() => ({ byChat: new Map<string, string>() }));

export function tellOfOtherVersion(event: Extract<ViewEvent, { kind: "chat-changed-elsewhere" }>): void {
  const { chatId, takenOut, broughtHome = 0 } = event;
  if (broughtHome > 0)
    showNotice(chatId, {
      text: `Tamsel has added what the file of this chat lacked: ${countLabel(broughtHome, "message")}.`,
    });
  if (!takenOut) return;
  const count = saidIn(takenOut).length;
  const text = count
    ? `A change made elsewhere took ${countLabel(count, "message")} out of this chat.`
    : "The notes of this chat were changed elsewhere.";
  if (told.byChat.get(chatId) === text) return;
  told.byChat.set(chatId, text);
  const button = { label: "Show", act: () => showTakenOut(chatId, takenOut) };
  showNotice(chatId, { text, holds: () => true, button });
}

function showTakenOut(chatId: string, takenOut: ChatEntries): void {
  async function decide(putBack: boolean): Promise<void> {
    const address = addressOf(chatId);
    if (!address) return;
    const answer = await answerOf(window.zpAgent.chatTakenOut({ ...address, putBack }));
    told.byChat.delete(chatId);
    if (!answer.ok) flashNote(answer.error || "Could not put that back.", "error");
    await loadChat(chatId, { live: true });
  }
  const notes = takenOut.notes && h("p", { class: "agent-taken-notes" }, takenOut.notes);
  dialog.open({
    title: "What a change made elsewhere took out",
    text: "The chat's file came without it, perhaps from your other computer. Only this computer still has it.",
    body: h("div", { class: "agent-taken-out", tabindex: 0 }, ...plainRows(saidIn(takenOut), ""), notes),
    buttons: [
      { label: "Delete for good", danger: true, act: () => void decide(false) },
      { spacer: true },
      { label: "Not now", cancel: true },
      { label: "Put back", primary: true, default: true, act: () => void decide(true) },
    ],
  });
}

const saidIn = ({ messages }: ChatEntries) =>
  messages.filter(({ role, kind }) => role === "user" || kind === "text");

/** Messages to be read, without anything that could be done to them. */
export function plainRows(messages: readonly ChatMessage[], cwd: string): HTMLElement[] {
  return messages.flatMap(({ role, kind, text }) => {
    if (role === "user") return h("div", { class: "agent-msg-user agent-full-question" }, text);
    return kind === "text" ? h("div", { class: "agent-msg-text" }, renderMarkdown(text, cwd)) : [];
  });
}
