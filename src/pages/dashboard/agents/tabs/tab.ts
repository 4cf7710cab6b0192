/** One chat's tab. Its element lasts as long as the tab, so that no press, name field or loader is lost to a redraw. */

import { shownName } from "../../../../common/rules/chats/agent-chat-name.ts";
import { tabDotLabel, tabDotState } from "../../../../common/rules/chats/agent-chat-status.ts";
import { describe, h } from "../../../design/elements.ts";
import { iconElement } from "../../../design/icons.ts";
import { here } from "../../../shared/platform-words.ts";
import { type MenuSpot, menuListeners } from "../dialogs/line-menu.ts";
import { beginChatRename } from "../dialogs/rename-field.ts";
import { closeTab } from "../model/chats/close-tabs.ts";
import { findChat } from "../model/chats/listed-chats.ts";
import { setActiveChat } from "../model/chats/open-chat.ts";
import { tabMemory } from "../model/chats/tab-memory.ts";
import { viewIsShown } from "../model/frame.ts";
import { paneForChat } from "../model/panes.ts";
import { effortInfo } from "../model/settings/model-choices.ts";
import { type ChatRow, state } from "../model/state.ts";
import { workOf } from "../model/work/chat-work.ts";
import { isAnswering } from "../model/work/send-state.ts";
import { startOrbit, stopOrbit } from "./hex-orbit.ts";

const DEEP_EFFORTS = ["xhigh", "max", "ultra", "ultracode"];
const REVIEWING = "The reviewer is checking the answer";

export type Tab = ReturnType<typeof createTab>;

export function createTab(chatId: string) {
  const loader = h("span", { class: "agent-tab-working" });
  const dot = h("span", { class: "t-dot agent-tab-result" });
  const label = h("span", { class: "agent-tab-label" });
  const button = h(
    "button",
    {
      id: `agentTab-${encodeURIComponent(chatId)}`,
      type: "button",
      role: "tab",
      draggable: "true",
      click: onClick,
    },
    h("span", { class: "agent-tab-status" }, loader, dot),
    label,
  );
  const cross = h(
    "button",
    { type: "button", class: "agent-tab-close", click: () => closeTab(chatId) },
    iconElement("x", 12),
  );
  const root = h(
    "div",
    {
      class: "agent-tab",
      "data-tab-chat": chatId,
      ...menuListeners(button, openMenu),
    },
    button,
    cross,
  );
  let orbit: "" | "plain" | "deep" = "";
  let wasOpenAtClick = false;

  // Tabs can shift between two clicks, so the second renames only the tab that the first one opened.
  function onClick({ detail }: MouseEvent): void {
    if (detail === 2 && wasOpenAtClick) rename();
    else void setActiveChat(chatId);
    wasOpenAtClick = true;
  }

  function rename(): void {
    const chat = findChat(chatId);
    if (chat) beginChatRename(button, chat);
  }

  async function openMenu(at: MenuSpot): Promise<void> {
    const { chatMenu } = await import("../dialogs/chat-menu.ts");
    const chat = findChat(chatId);
    if (chat) chatMenu(chat, at, { onRename: rename, canClose: true });
  }

  /** Returns whether the name has changed, and must be fitted again. */
  function paint(chat: ChatRow, shortcut: string): boolean {
    const name = shownName(chat);
    const isOpen = chatId === state.activeChatId;
    const isClosing = tabMemory.closingChatIds.has(chatId);
    wasOpenAtClick &&= isOpen;
    root.classList.toggle("active", isOpen);
    root.classList.toggle("in-split", !isOpen && paneForChat(chatId) !== undefined);
    button.ariaSelected = String(isOpen);
    button.tabIndex = isOpen ? 0 : -1;
    cross.tabIndex = button.tabIndex;
    cross.disabled = isClosing;
    describe(button, `Double-click to rename${shortcut && ` (${shortcut})`}`, name);
    describe(cross, isClosing ? "Stopping chat..." : here("Close tab (⌘W)"), `Close ${name}`);
    paintStatus(chat);
    if (label.dataset.full === name) return false;
    label.dataset.full = name;
    return true;
  }

  function paintStatus(chat: ChatRow): void {
    const answering = isAnswering(chatId);
    const working = answering || workOf(chatId).review !== undefined;
    const result = working ? "" : tabDotState(chat);
    const words = working ? (answering ? "Answering now" : REVIEWING) : tabDotLabel(result, chat);
    root.classList.toggle("is-working", working);
    root.classList.toggle("has-status", working || result !== "");
    button.ariaBusy = String(working);
    button.ariaDescription = words || null;
    dot.dataset.state = result;
    if (words) loader.parentElement!.dataset.tip = words;
    else delete loader.parentElement!.dataset.tip;
    setOrbit(working && viewIsShown() ? (answering && thinksDeep(chat) ? "deep" : "plain") : "");
  }

  function setOrbit(wanted: typeof orbit): void {
    if (wanted === orbit) return;
    orbit = wanted;
    if (wanted) startOrbit(loader, wanted === "deep");
    else stopOrbit(loader);
  }

  function remove(): void {
    setOrbit("");
    root.remove();
  }

  return { root, button, label, paint, remove };
}

function thinksDeep({ effort, coderChoiceId }: ChatRow): boolean {
  return DEEP_EFFORTS.includes(effort || effortInfo(coderChoiceId).defaultEffort);
}
