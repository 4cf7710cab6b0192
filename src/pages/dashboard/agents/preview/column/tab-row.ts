/** A row of tabs, each with its close button. An element lasts as long as its tab, so no press or focus is lost. */
import "../../../../shared/agent-strip.css";
import { describe, h, setText } from "../../../../design/elements.ts";
import { type IconName, iconElement } from "../../../../design/icons.ts";
import { ringElement } from "../../../../design/markup.ts";
import { afterResize } from "../../../../design/motion.ts";
import { fillOnce } from "../../model/controls.ts";

export interface RowTab {
  id: string;
  label: string;
  tip: string;
  icon: IconName | "loading";
  /** The dot of a tab that an agent opened. */
  dot?: "busy" | "idle" | "taken";
}

export interface TabRowOptions {
  id: string;
  label: string;
  select(id: string): void;
  close(id: string): void;
}

export function createTabRow({ id, label, select, close }: TabRowOptions) {
  const element = h("div", { id, class: "agent-column-tabs" });
  // A tab list may hold nothing but tabs, so it owns them from beside the row that also holds the close buttons.
  const list = h("div", { role: "tablist", "aria-label": label });
  const wraps = new Map<string, ReturnType<typeof buildTab>>();
  let made = 0;
  let shownId = "";

  element.addEventListener("wheel", ({ deltaY }) => element.scrollBy({ left: deltaY }), { passive: true });
  element.addEventListener("keydown", (event) => {
    const wrap = (event.target as Element).closest(".agent-column-tab");
    const next = { ArrowLeft: wrap?.previousElementSibling, ArrowRight: wrap?.nextElementSibling }[event.key];
    next?.querySelector("button")?.focus();
  });

  afterResize(element, showActive);

  function buildTab(tabId: string) {
    const mark = h("span", { class: "agent-column-tab-mark" });
    const title = h("span", { class: "agent-column-tab-title" });
    const button = h(
      "button",
      { id: `${id}-${++made}`, type: "button", role: "tab", click: () => select(tabId) },
      mark,
      title,
    );
    const cross = h(
      "button",
      { type: "button", class: "agent-column-tab-close", click: () => close(tabId) },
      iconElement("x", 12),
    );
    return {
      mark,
      title,
      button,
      cross,
      wrap: h("div", { class: "agent-column-tab", "data-tab-id": tabId }, button, cross),
    };
  }

  function draw(tabs: RowTab[], activeId: string): void {
    const focused = element.querySelector<HTMLElement>(":focus");
    for (const [tabId, { wrap }] of wraps) {
      if (tabs.some((tab) => tab.id === tabId)) continue;
      wrap.remove();
      wraps.delete(tabId);
    }
    for (const [at, tab] of tabs.entries()) {
      const parts = wraps.get(tab.id) ?? buildTab(tab.id);
      const { wrap, mark, title, button, cross } = parts;
      wraps.set(tab.id, parts);
      if (element.children[at] !== wrap) element.insertBefore(wrap, element.children[at] ?? null);
      fillOnce(mark, `${tab.dot} ${tab.icon}`, () => marksOf(tab));
      setText(title, tab.label);
      wrap.classList.toggle("is-active", tab.id === activeId);
      button.ariaSelected = String(tab.id === activeId);
      button.dataset.tip = tab.tip;
      describe(cross, `Close ${tab.label}`);
    }
    // A tab that changes its place has lost the focus, and its keys would go to the chat.
    if (!focused?.matches(":focus")) focused?.focus({ preventScroll: true });
    list.setAttribute("aria-owns", tabs.map((tab) => wraps.get(tab.id)!.button.id).join(" "));
    if (activeId === shownId) return;
    shownId = activeId;
    showActive();
  }

  function showActive(): void {
    wraps.get(shownId)?.wrap.scrollIntoView({ block: "nearest", inline: "nearest" });
  }

  return { element, nodes: [list, element], draw, wrapOf: (tabId: string) => wraps.get(tabId)?.wrap };
}

function marksOf({ dot, icon }: RowTab): Node[] {
  const drawing = icon === "loading" ? ringElement(0.3, "agent-column-tab-ring") : iconElement(icon, 14);
  return dot ? [h("span", { class: "t-dot agent-tab-dot", "data-state": dot }), drawing] : [drawing];
}
