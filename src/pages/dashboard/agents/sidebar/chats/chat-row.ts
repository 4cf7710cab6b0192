/** One chat as a line of the sidebar. */

import { chatCategory } from "../../../../../common/rules/chats/agent-chat-category.ts";
import { shownName } from "../../../../../common/rules/chats/agent-chat-name.ts";
import { type ChatDotState, chatDotLabel } from "../../../../../common/rules/chats/agent-chat-status.ts";
import {
  agentIconElement,
  agentRowLabel,
  setAgentIconState,
  TamselAgentIcon,
} from "../../../../design/agent-icon.ts";
import { describe, h } from "../../../../design/elements.ts";
import { type MenuSpot, menuListeners } from "../../dialogs/line-menu.ts";
import { beginChatRename } from "../../dialogs/rename-field.ts";
import { chatStatus, dotFacts } from "../../model/chats/chat-activity.ts";
import { toggleBookmark } from "../../model/chats/chat-changes.ts";
import { beginChatDrag } from "../../model/chats/chat-drag.ts";
import { findChat } from "../../model/chats/listed-chats.ts";
import { setActiveChat } from "../../model/chats/open-chat.ts";
import { chatSubtitle } from "../../model/settings/model-choices.ts";
import { type ChatRow, state } from "../../model/state.ts";
import { changeNumbers, paintChangeNumbers } from "../list/change-numbers.ts";
import { setName } from "../list/fit-names.ts";
import { type Line, part } from "../list/lines.ts";
import { rowButton } from "../list/row-button.ts";
import { clickRow } from "../list/row-clicks.ts";

type ChatLook = ReturnType<typeof lookOf>;

const chatMenus = () => import("../../dialogs/chat-menu.ts");

interface RowOptions {
  /** Spoken with the row, in a list whose headings don't say where the chat runs. */
  location?: string;
  /** False in a list whose pill marks something else. */
  marksOpenChat?: boolean;
  depth?: number;
  /** The lines that its agent changed take the place of its time. */
  showsChanges?: boolean;
}

export function chatLine(chat: ChatRow, options: RowOptions): Line<ChatLook> {
  const { marksOpenChat = true } = options;
  const isSelected = marksOpenChat && chat.id === state.activeChatId;
  return {
    // A folder that is reached through a link can be two projects, which list the same chats.
    key: `${chat.spaceId} ${chat.id}`,
    isSelected,
    look: () => lookOf(chat, options, isSelected),
    make: () => makeRow(chat.id),
    paint: paintRow,
  };
}

function lookOf(chat: ChatRow, { location = "", depth = 0, showsChanges }: RowOptions, isSelected: boolean) {
  const status = chatStatus(chat);
  return {
    name: shownName(chat),
    kind: chatCategory(chat),
    status,
    statusLabel: chatDotLabel(status, chat, dotFacts(chat)),
    when: rowWhen(chat, status),
    tooltip: `${chatSubtitle(chat)}\n${chat.cwd}`.trim(),
    location,
    depth,
    changes: showsChanges ? chat.changes : null,
    bookmarked: chat.bookmarked,
    isSelected,
  };
}

function rowWhen(chat: ChatRow, status: ChatDotState): string {
  if (status === "waiting") return "Needs you";
  const at = chat.lastAt || chat.updatedAt;
  if (!at) return "";
  const minutes = Math.floor((Date.now() - at) / 60_000);
  if (minutes < 1) return "now";
  if (minutes < 60) return `${minutes}m`;
  const hours = Math.floor(minutes / 60);
  return hours < 24 ? `${hours}h` : `${Math.floor(hours / 24)}d`;
}

function makeRow(id: string): HTMLElement {
  // Each reading of the lists makes new records, and the row outlives them.
  const withChat =
    <Values extends unknown[]>(act: (chat: ChatRow, ...values: Values) => unknown) =>
    (...values: Values) => {
      const chat = findChat(id);
      if (chat) act(chat, ...values);
    };
  const rename = withChat((chat) => beginChatRename(button, chat));

  const button = h(
    "button",
    {
      type: "button",
      class: "agent-nav-item agent-list-item",
      "data-row": true,
      "data-chat-id": id,
      draggable: "true",
      click: (event: MouseEvent) => clickRow(event, () => setActiveChat(id), rename),
      dragstart: (event: DragEvent) => beginChatDrag(event, id),
    },
    agentIconElement(null, { id }),
    h("span", { class: "agent-nav-name agent-item-title" }),
    " ",
    changeNumbers(),
    h("span", { class: "agent-nav-meta agent-item-when" }),
  );
  const actions = [
    rowButton(
      "agent-row-delete",
      "trash",
      withChat(async (chat) => (await chatMenus()).deleteChat(chat)),
    ),
    rowButton("agent-row-star", "star", withChat(toggleBookmark)),
  ];
  // Tab stops once a chat. The Right arrow reaches these.
  for (const action of actions) action.tabIndex = -1;
  const openMenu = withChat(async (chat, at: MenuSpot) =>
    (await chatMenus()).chatMenu(chat, at, { onRename: rename }),
  );
  return h(
    "div",
    { class: "agent-nav-line agent-list-row", ...menuListeners(button, openMenu) },
    button,
    ...actions,
  );
}

function paintRow(row: HTMLElement, look: ChatLook): void {
  const { name, kind, status, bookmarked } = look;
  const numbers = paintChangeNumbers(part(row, ".agent-tree-diff"), look.changes);
  const whenText = numbers && status !== "waiting" ? "" : look.when;
  row.style.setProperty("--space-depth", String(look.depth));
  const button = part(row, ".agent-list-item");
  button.classList.toggle("active", look.isSelected);
  button.classList.toggle("is-unread", status === "unread");
  button.ariaCurrent = look.isSelected ? "true" : null;
  // The accessible name begins with the visible words, so that voice control finds the row. Those of a chat that waits for
  // the user are its state.
  const shown = [name, numbers, whenText].filter(Boolean).join(", ");
  const label = agentRowLabel(shown, kind, status === "waiting" ? undefined : status);
  button.ariaLabel = [label, look.location].filter(Boolean).join(", ");
  button.title = look.tooltip;

  const face = part(row, ".t-agent-icon");
  setAgentIconState(face, status);
  face.dataset.type = TamselAgentIcon.type(kind);
  face.title = `${TamselAgentIcon.label(kind)}. ${look.statusLabel}`;
  setName(part(row, ".agent-item-title"), name);
  const when = part(row, ".agent-item-when");
  when.textContent = whenText;
  when.classList.toggle("is-waiting", status === "waiting");

  describe(part(row, ".agent-row-delete"), `Delete ${name}`);
  const star = describe(
    part(row, ".agent-row-star"),
    `${bookmarked ? "Remove bookmark from" : "Bookmark"} ${name}`,
  );
  star.classList.toggle("is-on", bookmarked);
  star.ariaPressed = String(bookmarked);
}
