/** Until its first message, a chat offers the earlier chats of its place. Its agent starts from those that are picked. */
import "./context-picker.css";
import type { OpenedChat } from "../../../../common/contract/records/chat.ts";
import { shownName } from "../../../../common/rules/chats/agent-chat-name.ts";
import { h } from "../../../design/elements.ts";
import { countLabel } from "../../../shared/formats.ts";
import { setContextChats } from "../model/actions/fork-and-copy.ts";
import { chatsForSpace, chatWorktreeId, findChat, spaceOfChat } from "../model/chats/listed-chats.ts";
import { flashNote } from "../model/notes.ts";
import type { ChatRow } from "../model/state.ts";
import type { KeptRows } from "../turns/kept-rows.ts";

const SHOWN_AT_FIRST = 4;

export function contextPickerRows(chat: OpenedChat, rows: KeptRows): HTMLElement[] {
  if (chat.messages.length > 0) return [];
  const rowId = chatWorktreeId(findChat(chat.id) ?? chat);
  const offered = chatsForSpace(spaceOfChat(chat.id)?.id ?? null).filter(
    (other) => other.id !== chat.id && other.messageCount > 0 && chatWorktreeId(other) === rowId,
  );
  if (offered.length === 0) return [];
  const names = offered.map((other) => `${other.id} ${shownName(other)}`).join();
  const picker = rows.keep("context-picker", [chat.id, names], () => buildPicker(chat.id, offered));
  for (const chip of picker.querySelectorAll<HTMLElement>("[data-context-chat]"))
    chip.ariaPressed = String(chat.contextChatIds.includes(chip.dataset.contextChat!));
  return [picker];
}

function buildPicker(chatId: string, offered: ChatRow[]): HTMLElement {
  // Each pick starts from what the one before it has stored.
  let picking = Promise.resolve();
  const chips = offered.map((other) =>
    h(
      "button",
      {
        type: "button",
        "data-context-chat": other.id,
        "data-tip": countLabel(other.messageCount, "message"),
        click() {
          picking = picking.then(() => toggleContextChat(chatId, other.id));
        },
      },
      shownName(other),
    ),
  );
  const rest = chips.slice(SHOWN_AT_FIRST);
  const more = h("button", { type: "button", click: () => showRest(rest[0]!.hidden === true) });

  function showRest(shows: boolean): void {
    for (const chip of rest) chip.hidden = !shows;
    more.textContent = shows ? "Show less" : `+${rest.length} more`;
  }

  showRest(false);
  return h(
    "div",
    { class: "agent-context-picker" },
    "Add chat transcripts:",
    h("div", {}, ...chips, rest.length > 0 && more),
  );
}

async function toggleContextChat(chatId: string, otherId: string): Promise<void> {
  const picked = new Set(findChat(chatId)?.contextChatIds);
  if (!picked.delete(otherId)) picked.add(otherId);
  if (!(await setContextChats(chatId, [...picked]))) flashNote("That choice could not be saved.", "error");
}
