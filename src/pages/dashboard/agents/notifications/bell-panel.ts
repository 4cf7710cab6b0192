/**
 * The list under the bell. What is new stays marked until the panel closes, though it counts as seen at once. The view goes
 * on behind it: a press there does what it says, and what is typed is for the chat.
 */
import "./bell-panel.css";
import type { NotificationItem, NotificationList } from "../../../../common/contract/records/outputs.ts";
import { shownName } from "../../../../common/rules/chats/agent-chat-name.ts";
import { agentIconElement } from "../../../design/agent-icon.ts";
import { h } from "../../../design/elements.ts";
import { iconElement } from "../../../design/icons.ts";
import { settle } from "../../../design/motion.ts";
import { coversPages } from "../../../shared/web-view/covers.ts";
import { refreshChats } from "../model/chats/chat-list-loading.ts";
import { agentPlaceName, findChat } from "../model/chats/listed-chats.ts";
import { element, viewIsShown } from "../model/frame.ts";
import { flashNote } from "../model/notes.ts";
import { popupIsOpen } from "../model/popups.ts";

const TICK_MS = 30_000;
/** Long enough for the slide to finish. */
const CLOSE_MS = 340;

export interface BellPanel {
  isOpen(): boolean;
  /** With `byKey`, the bell was pressed by keyboard, and the panel takes the focus. */
  toggle(way: { byKey: boolean }): void;
  apply(list: NotificationList): void;
}

interface PanelParts {
  bell: HTMLElement;
  list: NotificationList;
  /** Called when the panel has opened or closed. */
  changed(): void;
}

export function createBellPanel({ bell, list, changed }: PanelParts): BellPanel {
  const fresh = new Set<string>();
  let isOpen = false;
  let ticker: number | undefined;
  let closing: number | undefined;
  /** Closes the panel when another screen shows, since the user doesn't see what arrives behind that. */
  const screenWatch = new MutationObserver(() => viewIsShown() || close());

  const clearButton = h(
    "button",
    {
      type: "button",
      class: "t-btn t-btn--sm t-btn--plain",
      "data-analytics-id": "agent_notifications_clear",
      click: clear,
    },
    "Clear all",
  );
  const closeButton = h(
    "button",
    {
      type: "button",
      class: "t-icon-btn",
      "aria-label": "Close notifications",
      "data-tip": "Close",
      click: dismiss,
    },
    iconElement("x"),
  );
  const body = h("div", { class: "bell-list" });
  const panel = h(
    "div",
    {
      class: "bell-panel",
      role: "region",
      "aria-label": "Notifications",
    },
    h("div", { class: "bell-head" }, h("h2", {}, "Notifications"), clearButton, closeButton),
    body,
  );
  const root = h("div", { class: "bell-host", hidden: true }, panel);
  coversPages(panel);
  element("agentWorkspace")!.append(root);

  function open({ byKey }: { byKey: boolean }): void {
    clearTimeout(closing);
    fresh.clear();
    isOpen = true;
    root.hidden = root.inert = false;
    panel.toggleAttribute("data-leaving", false);
    seeEverything();
    settle(root);
    root.classList.add("is-open");
    ticker = window.setInterval(paint, TICK_MS);
    screenWatch.observe(document.body, { attributeFilter: ["class"] });
    window.addEventListener("pointerdown", closeFromOutside, { capture: true });
    window.addEventListener("keydown", onKey, { capture: true });
    if (byKey) closeButton.focus({ preventScroll: true });
    changed();
  }

  function close(): void {
    if (!isOpen) return;
    isOpen = false;
    root.inert = true;
    panel.toggleAttribute("data-leaving", true);
    root.classList.remove("is-open");
    clearInterval(ticker);
    screenWatch.disconnect();
    window.removeEventListener("pointerdown", closeFromOutside, { capture: true });
    window.removeEventListener("keydown", onKey, { capture: true });
    closing = window.setTimeout(() => {
      root.hidden = true;
    }, CLOSE_MS);
    changed();
  }

  function dismiss(): void {
    const hadFocus = root.contains(document.activeElement);
    close();
    if (hadFocus) bell.focus();
  }

  function closeFromOutside({ target }: Event): void {
    if (![root, bell].some((own) => own.contains(target as Node))) close();
  }

  function onKey(event: KeyboardEvent): void {
    if (event.key !== "Escape" || event.isComposing || event.defaultPrevented || popupIsOpen()) return;
    // Otherwise the view would take this Escape, and stop the agent.
    event.preventDefault();
    event.stopPropagation();
    dismiss();
  }

  function clear(): void {
    closeButton.focus();
    window.zpAgent.clearNotifications().catch(() => {});
  }

  function seeEverything(): void {
    for (const { id, seen } of list.items) if (!seen) fresh.add(id);
    if (list.unseen > 0) window.zpAgent.markNotificationsSeen().catch(() => {});
    paint();
  }

  async function pick({ chatId }: NotificationItem): Promise<void> {
    if (chatId && !findChat(chatId)) await refreshChats();
    if (chatId && !findChat(chatId)) return flashNote("That chat is no longer available.", "error");
    close();
    if (chatId) await window.tamselOpenAgentChat(chatId);
    else window.tamselShowScreen("scheduler");
  }

  function paint(): void {
    const focused = body.querySelector<HTMLElement>(":focus")?.dataset.id;
    const section = (name: string, items: NotificationItem[]) =>
      items.length > 0 ? [h("h3", { class: "t-group-label" }, name), ...items.map(rowOf)] : [];
    const rows = [
      ...section(
        "New",
        list.items.filter(({ id }) => fresh.has(id)),
      ),
      ...section(
        "Earlier",
        list.items.filter(({ id }) => !fresh.has(id)),
      ),
    ];
    body.replaceChildren(...(rows.length > 0 ? rows : [nothingYet()]));
    clearButton.hidden = rows.length === 0;
    if (focused) rows.find((row) => row.dataset.id === focused)?.focus();
  }

  function rowOf(item: NotificationItem): HTMLElement {
    const chat = findChat(item.chatId);
    const name = (chat && shownName(chat)) || item.agent || "Agent chat";
    // The notice knows only the folder, which need not be called like its project.
    const place = chat ? agentPlaceName(chat) : item.place;
    return h(
      "button",
      {
        type: "button",
        class: "bell-row",
        "data-id": item.id,
        "data-analytics-id": "agent_notification_open",
        click: () => pick(item),
      },
      agentIconElement(null, { size: 16, state: item.state }),
      h(
        "span",
        { class: "bell-title" },
        fresh.has(item.id) && h("span", { class: "t-dot" }),
        h("span", {}, item.title),
      ),
      h("span", { class: "bell-age" }, relativeTime(item.at, Date.now())),
      h("span", { class: "bell-about" }, place ? `${name} in ${place}` : name),
    );
  }

  return {
    isOpen: () => isOpen,
    toggle: (way) => (isOpen ? dismiss() : open(way)),
    apply(next) {
      list = next;
      if (isOpen) seeEverything();
    },
  };
}

function nothingYet(): HTMLElement {
  return h(
    "div",
    { class: "t-empty" },
    iconElement("bell", 20),
    h("div", { class: "t-empty__title" }, "No notifications"),
    h(
      "div",
      { class: "t-empty__text" },
      "When an agent finishes, needs your approval or fails, it shows up here, if notifications are on in Settings > Agents.",
    ),
  );
}

function relativeTime(at: number, now: number): string {
  const minutes = Math.floor((now - at) / 60_000);
  if (minutes < 1) return "Just now";
  if (minutes < 60) return `${minutes} min ago`;
  return minutes < 1440 ? `${Math.floor(minutes / 60)} h ago` : `${Math.floor(minutes / 1440)} d ago`;
}
