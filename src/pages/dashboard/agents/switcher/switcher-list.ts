import "./switcher.css";
import { chatCategory } from "../../../../common/rules/chats/agent-chat-category.ts";
import { shownName } from "../../../../common/rules/chats/agent-chat-name.ts";
import { agentIconElement, agentRowLabel } from "../../../design/agent-icon.ts";
import { h } from "../../../design/elements.ts";
import { here } from "../../../shared/platform-words.ts";
import { chatStatus } from "../model/chats/chat-activity.ts";
import { agentLocation } from "../model/chats/listed-chats.ts";
import type { ChatRow } from "../model/state.ts";

export interface SwitcherList {
  mark(index: number): void;
  remove(): void;
}

export function showSwitcherList(chats: ChatRow[], pick: (index: number) => void): SwitcherList {
  const rows = chats.map((chat, index) => chatRow(chat, index, pick));
  const list = h("div", { role: "listbox", "aria-label": "Recent chats", tabindex: 0 }, ...rows);
  const key = (keys: string) => h("kbd", { class: "t-keycap" }, here(keys).replace(/\+$/, ""));
  const foot = h(
    "div",
    { class: "agent-switcher-foot" },
    h("span", {}, key("⌘`"), " older"),
    h("span", {}, key("⌘⇧`"), " newer"),
    h("span", {}, "Let go of ", key("⌘"), " to open"),
  );
  const panel = document.body.appendChild(h("div", { class: "t-menu agent-switcher" }, list, foot));

  return {
    mark(index) {
      for (const [at, row] of rows.entries()) row.ariaSelected = String(at === index);
      list.setAttribute("aria-activedescendant", rows[index]!.id);
      rows[index]!.scrollIntoView({ block: "nearest" });
    },
    remove: () => panel.remove(),
  };
}

function chatRow(chat: ChatRow, index: number, pick: (index: number) => void): HTMLElement {
  const [name, kind, state, location] = [
    shownName(chat),
    chatCategory(chat),
    chatStatus(chat),
    agentLocation(chat),
  ];
  return h(
    "div",
    {
      id: `agent-switcher-row-${index}`,
      role: "option",
      "aria-label": agentRowLabel(`${name}, ${location}`, kind, state),
      // On the press, which must not take the caret: with Control held, a Mac makes no click of it.
      mousedown(event: MouseEvent) {
        event.preventDefault();
        pick(index);
      },
    },
    agentIconElement(kind, { id: chat.id, state }),
    h("span", { class: "agent-switcher-name" }, name),
    " ",
    h("span", { class: "agent-switcher-place" }, location),
  );
}
