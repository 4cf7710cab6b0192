/** The row of tabs over the panes: the open chats of the place on screen. */
import "./tabs.css";
import { isSecondClick } from "../../../design/double-click.ts";
import { describe, h } from "../../../design/elements.ts";
import { fitEach } from "../../../design/fit-middle.ts";
import { type IconName, iconElement } from "../../../design/icons.ts";
import { hasCommandKey } from "../../../shared/key-presses.ts";
import { here } from "../../../shared/platform-words.ts";
import { whenFontChanges } from "../../../shared/text-sizes.ts";
import { createUntitledAgent } from "../model/actions/new-chat.ts";
import { typeAheadOf } from "../model/actions/typing-ahead.ts";
import { tabsForSpace } from "../model/chats/tab-memory.ts";
import { redraw } from "../model/redraw.ts";
import { state } from "../model/state.ts";
import type { ViewPart } from "../model/view-part.ts";
import { tabShortcut } from "./navigation.ts";
import { bindReordering } from "./reordering.ts";
import { createTab, type Tab } from "./tab.ts";

/** What stays in sight of the tabs that were there before a press of a scroll button. */
const SCROLL_OVERLAP = 44;

let strip: ReturnType<typeof createStrip>;

export const tabStrip: ViewPart = {
  slot: "above-panes",
  build() {
    strip = createStrip();
    return [strip.root];
  },
  follows: ["lists", "composer"],
  draw: () => strip.draw(),
};

function createStrip() {
  const tabs = new Map<string, Tab>();
  const glider = h("div", { class: "agent-tab-glider" });
  const row = h("div", { id: "agentTabs", class: "agent-tab-row" });
  // A tab list may hold nothing but tabs, so it owns them from beside the row that also holds the close buttons.
  const list = h("div", { role: "tablist", "aria-label": "Chats" });
  const back = iconButton("chevron-left", "Scroll chats left", () => scrollBy(-1));
  const forward = iconButton("chevron-right", "Scroll chats right", () => scrollBy(1));
  const add = iconButton("plus", "", (event) => isSecondClick(event) || typeAheadOf(createUntitledAgent));
  const scroller = h("div", { class: "agent-tab-scroller", tabindex: -1 }, row, glider);
  const root = h("div", { class: "agent-tabs" }, list, scroller, back, forward, add);
  // Sizes are read when the browser has laid the page out anyway, and never in the middle of a redraw.
  const sizes = new ResizeObserver(() => requestAnimationFrame(() => follow(false)));
  let drawn = "";

  add.id = "agentNewTab";
  for (const watched of [root, row]) sizes.observe(watched);
  scroller.addEventListener("scroll", markScroll, { passive: true });
  scroller.addEventListener("wheel", ({ deltaY }) => scroller.scrollBy({ left: deltaY }), { passive: true });
  row.addEventListener("keydown", walkTabs);
  // In a hidden view nothing can be measured, so the next drawing fits them.
  whenFontChanges(() => {
    for (const { label } of tabs.values()) delete label.dataset.full;
    redraw.lists();
  });
  bindReordering(row);

  function draw(): void {
    const chats = tabsForSpace(state.activeSpaceId);
    const chatIds = new Set(chats.map(({ id }) => id));
    for (const [chatId, tab] of tabs) if (!chatIds.has(chatId) && tabs.delete(chatId)) tab.remove();

    const unfitted = chats.flatMap((chat, at) => {
      const tab = tabs.get(chat.id) ?? createTab(chat.id);
      tabs.set(chat.id, tab);
      if (row.children[at] !== tab.root) row.insertBefore(tab.root, row.children[at] ?? null);
      return tab.paint(chat, tabShortcut(at, chats.length)) ? tab.label : [];
    });
    fitEach(unfitted);
    // A name that could not be measured while the view was hidden is fitted at the next drawing.
    for (const label of unfitted) if (label.clientWidth === 0) delete label.dataset.full;

    add.disabled = !state.activeSpaceId;
    describe(add, add.disabled ? "Add a project first" : here("New chat in this project (⌘T)"));

    const showing = `${state.activeChatId} ${[...chatIds]}`;
    if (showing === drawn) return;
    drawn = showing;
    list.hidden = chats.length === 0;
    list.setAttribute("aria-owns", chats.map(({ id }) => tabs.get(id)!.button.id).join(" "));
    requestAnimationFrame(() => follow(true));
  }

  /** Brings the open tab into sight, and the glider under it. */
  function follow(slides: boolean): void {
    root.classList.toggle("is-overflowing", row.offsetWidth + 2 * add.offsetWidth > root.clientWidth);
    const open = tabs.get(state.activeChatId ?? "")?.root;
    glider.classList.toggle("is-still", !slides || glider.hidden === true);
    glider.hidden = !open?.offsetWidth;
    if (open) {
      const { offsetLeft: left, offsetWidth: width } = open;
      Object.assign(glider.style, { translate: `${left}px`, width: `${width}px` });
      scroller.scrollLeft = Math.min(
        left,
        Math.max(scroller.scrollLeft, left + width - scroller.clientWidth),
      );
    }
    markScroll();
  }

  function markScroll(): void {
    const { scrollLeft, clientWidth } = scroller;
    back.disabled = scrollLeft <= 1;
    forward.disabled = scrollLeft + clientWidth >= row.offsetWidth - 1;
    root.classList.toggle("is-scrolled", !back.disabled);
  }

  function scrollBy(direction: number): void {
    scroller.scrollLeft += direction * Math.max(1, scroller.clientWidth - SCROLL_OVERLAP);
  }

  return { root, draw };
}

function walkTabs(event: KeyboardEvent): void {
  const tab = (event.target as Element).closest(".agent-tab");
  const next = { ArrowLeft: tab?.previousElementSibling, ArrowRight: tab?.nextElementSibling }[event.key];
  if (!hasCommandKey(event)) next?.querySelector("button")?.focus();
}

function iconButton(icon: IconName, label: string, click: (event: MouseEvent) => unknown): HTMLButtonElement {
  const classes = `t-icon-btn t-icon-btn--sm agent-tabs-${icon}`;
  const button = h("button", { type: "button", class: classes, click }, iconElement(icon));
  describe(button, label);
  return button;
}
