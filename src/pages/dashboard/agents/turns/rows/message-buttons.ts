import type { OpenedChat } from "../../../../../common/contract/records/chat.ts";
import type { UserMessage } from "../../../../../common/contract/records/chat-message.ts";
import { pastesIn, replaceTokens } from "../../../../../common/rules/composer/paste-tokens.ts";
import { iconButton, onPress } from "../../../../design/icon-button.ts";
import { savedPasteText } from "../../model/chats/message-box.ts";
import { copyButton } from "../copy-button.ts";
import { deleteExchange } from "../delete-exchange.ts";
import { startMessageEdit } from "../replies/message-edit.ts";
import { repeatButton } from "./repeat-button.ts";

/** The buttons on the hover line under one of the user's own messages. */
export function userMessageButtons(message: UserMessage, chat: OpenedChat): HTMLElement[] {
  return [
    ...(message.text ? [copyButton("Copy this message", () => withPastedText(message, chat))] : []),
    ...(chat.isForeign ? [] : repeatButton(message, chat.id)),
    // What was added while the agent worked has no answer of its own.
    ...(message.joined || chat.isForeign ? [] : [editButton(message, chat.id)]),
    ...(message.joined ? [] : [deleteExchangeButton(message, chat.id)]),
  ];
}

/** Outside this chat, the token of a long paste would stand for nothing. */
async function withPastedText(
  { text, attachments = [] }: UserMessage,
  { isForeign }: OpenedChat,
): Promise<string> {
  // A chat that came with a clone could put any file of the user's on the clipboard.
  if (isForeign) return text;
  const paths = attachments.map(({ path }) => path);
  const texts = new Map<string, string>();
  for (const { token, path } of pastesIn(text, paths)) texts.set(token, await savedPasteText(path));
  return replaceTokens(text, (token) => texts.get(token) || token);
}

function editButton(message: UserMessage, chatId: string): HTMLElement {
  const button = iconButton("pencil", "Edit and send again");
  onPress(button, () => startMessageEdit(message, chatId, button));
  return button;
}

function deleteExchangeButton(message: UserMessage, chatId: string): HTMLElement {
  const button = iconButton("trash", "Delete this message and its answer");
  button.dataset.analyticsId = "agent_delete_exchange";
  onPress(button, () => deleteExchange(message, { id: chatId }));
  return button;
}
