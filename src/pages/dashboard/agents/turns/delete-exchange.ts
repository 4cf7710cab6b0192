import type { UserMessage } from "../../../../common/contract/records/chat-message.ts";
import { dialog } from "../../../design/dialog.ts";
import { forgetCorrections } from "../model/chats/unsent-corrections.ts";
import { state } from "../model/state.ts";
import { refuseWhileAnswering, shortenChat } from "./shorten-chat.ts";

/** Asks first. Both Return and Escape keep the exchange. */
export function deleteExchange(message: UserMessage, chat: { id: string }): void {
  if (chat.id !== state.activeChatId || refuseWhileAnswering(chat.id, "delete")) return;
  async function remove(): Promise<void> {
    // A turn may have begun while the question was open.
    if (refuseWhileAnswering(chat.id, "delete")) return;
    if (await shortenChat("delete", chat.id, message.id)) forgetCorrections(chat.id, message.id);
  }
  dialog.open({
    kind: "alert",
    icon: "trash",
    title: "Delete this message and its answer?",
    text: "Both are removed from this chat for good. The rest of the chat stays.",
    buttons: [
      { label: "Delete", danger: true, act: () => void remove() },
      { label: "Cancel", primary: true, default: true, cancel: true },
    ],
  });
}
