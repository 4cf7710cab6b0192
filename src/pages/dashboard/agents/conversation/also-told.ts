/**
 * A chat's file holds more for its agent than the messages, and it may have come with a cloned repository. All of that
 * stands at the chat's beginning, as plain text, so that no markup can hide a part of it.
 */
import type { OpenedChat } from "../../../../common/contract/records/chat.ts";
import { shownName } from "../../../../common/rules/chats/agent-chat-name.ts";
import { handoverNote } from "../../../../common/rules/chats/handover-note.ts";
import { paragraphs } from "../../../../common/rules/paragraphs.ts";
import { h } from "../../../design/elements.ts";
import { findChat } from "../model/chats/listed-chats.ts";
import { openChat } from "../model/chats/open-chat.ts";
import { fold } from "../turns/folds.ts";
import { lightenText } from "../turns/heavy-text.ts";
import type { KeptRows } from "../turns/kept-rows.ts";

const FOREIGN =
  "This chat came with the project's folder and was not written on this computer. Its agent reads all of it with your first message. From then on, you can edit and repeat what it says too.";
const OTHER_CHATS = "These other chats of the project";

/** No row when the agent is told nothing but the messages. */
export function alsoToldRows(chat: OpenedChat, rows: KeptRows): HTMLElement[] {
  return [...beginningRows(chat, rows), ...toldRows(chat, rows)];
}

/** Says over the message box why a foreign chat lacks the buttons that send. */
export function originRows({ id, isForeign }: OpenedChat, rows: KeptRows): HTMLElement[] {
  const row = () => h("p", { class: "agent-also-told" }, FOREIGN);
  return isForeign ? [rows.keep("foreign-chat", [id], row)] : [];
}

/** A fork shows none of the messages that it goes on from, so it says whose they are. */
function beginningRows(chat: OpenedChat, rows: KeptRows): HTMLElement[] {
  const sources = chat.messages.length > 0 ? [] : pickedChats(chat);
  if (sources.length === 0) return [];
  const names = sources.map(({ name }) => name);
  const build = () => {
    const links = sources.map(({ id, name, isGone }) =>
      isGone
        ? name
        : h("button", { type: "button", class: "agent-chat-link", click: () => openChat(id) }, name),
    );
    const named = new Intl.ListFormat("en-GB").formatToParts(names);
    const rest = `. With your first message, its agent gets ${sources.length > 1 ? "those conversations" : "that conversation"}.`;
    const words = named.map(({ type, value }) => (type === "element" ? links.shift()! : value));
    return h("p", { class: "agent-also-told" }, "This chat goes on from ", ...words, rest);
  };
  return [
    rows.keep("goes-on", [chat.id, ...sources.map(({ id, isGone }) => `${id} ${isGone}`), ...names], build),
  ];
}

function toldRows(chat: OpenedChat, rows: KeptRows): HTMLElement[] {
  // An empty chat names them already.
  const parts = alsoTold(chat).filter(({ name }) => chat.messages.length > 0 || name !== OTHER_CHATS);
  if (parts.length === 0) return [];
  const entries = () =>
    parts.flatMap(({ name, text }) => [h("dt", {}, name), lightenText(h("dd", {}, text))]);
  const row = rows.keep("also-told", [chat.id, ...parts.map(({ text }) => text)], () =>
    fold({
      key: `${chat.id}:also-told`,
      className: "agent-also-told",
      summary: ["What the agent is told besides the messages"],
      body: () => h("dl", { class: "agent-fold-body" }, ...entries()),
      openAtFirst: chat.messages.length === 0,
    }),
  );
  return [row];
}

/** The chats that this one has as context. They include deleted ones, of which a fork's agent is told too. */
function pickedChats({ contextChatIds, keptTalks }: OpenedChat) {
  return contextChatIds.flatMap((id) => {
    const row = findChat(id);
    const name = row ? shownName(row) : keptTalks?.[id]?.name;
    return name ? { id, name, isGone: !row } : [];
  });
}

export function alsoTold(chat: OpenedChat): { name: string; text: string }[] {
  const picked = pickedChats(chat).map(({ name }) => name);
  const kept = Object.values(chat.keptTalks ?? {}).map(({ text }) => text);
  return [
    { name: "This chat's notes", text: chat.notes?.trim() ?? "" },
    { name: "A summary of earlier work", text: handoverNote(chat).text },
    { name: OTHER_CHATS, text: picked.join("\n") },
    { name: "What was said in other chats", text: paragraphs(...kept) },
  ].filter(({ text }) => text);
}
