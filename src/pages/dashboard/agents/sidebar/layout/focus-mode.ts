/** Hides the sidebar, so that the chat gets the window's width. Resting the mouse on the chat's edge shows it for a while. */
import "./focus-mode.css";
import { dialog } from "../../../../design/dialog.ts";
import { describe, h } from "../../../../design/elements.ts";
import { iconElement } from "../../../../design/icons.ts";
import { menu } from "../../../../design/menu.ts";
import { settle } from "../../../../design/motion.ts";
import { command, commandHeld } from "../../../../shared/key-presses.ts";
import { readStored, writeStored } from "../../../../shared/page-store.ts";
import { here, onMac } from "../../../../shared/platform-words.ts";
import { element } from "../../model/frame.ts";
import { ownState } from "../../model/own-state.ts";
import { say } from "../../model/spoken-line.ts";
import type { ViewPart } from "../../model/view-part.ts";

const HIDDEN_KEY = "tamsel_agent_pane_hidden";
/** Earlier versions could hide the rail too, alone or with the sidebar. */
const OLD_RAIL_KEY = "tamsel_agent_rail_hidden";
const OLD_BOTH_KEY = "tamsel_agent_focus_mode";

/** A mouse that only passes by opens nothing. */
const PEEK_DELAY_MS = 150;
const UNPEEK_DELAY_MS = 300;

const focus = ownState(() => ({ isHidden: false, isPeeking: false, timer: 0 }));

export const focusButton: ViewPart = {
  slot: "bar",
  build: () => [
    h(
      "button",
      {
        id: "agentFocusToggle",
        type: "button",
        class: "t-icon-btn t-icon-btn--sm",
        "aria-keyshortcuts": onMac() ? "Meta+Backslash" : "Control+Backslash",
        click: toggleSidebar,
      },
      iconElement("sidebar"),
    ),
  ],
};

export const focusEdge: ViewPart = {
  slot: "left",
  build: () => [
    h("div", {
      id: "agentFocusEdge",
      mouseenter: () => later(PEEK_DELAY_MS, startPeek),
      mouseleave: leaveEdge,
    }),
  ],
  start() {
    sidebar().addEventListener("mouseenter", () => clearTimeout(focus.timer));
    for (const type of ["mouseleave", "focusout"]) sidebar().addEventListener(type, endPeekSoon);
    window.addEventListener("pointerdown", endPeekFromOutside, { capture: true });
  },
  load: restoreChoice,
};

export function isSidebarKey(event: KeyboardEvent): boolean {
  return command("\\")(event) && commandHeld(event);
}

export function toggleSidebar(): void {
  focus.isHidden = !focus.isHidden;
  writeStored(HIDDEN_KEY, focus.isHidden ? "1" : null);
  say(focus.isHidden ? "Sidebar hidden" : "Sidebar shown");
  endPeek();
}

/**
 * Whether the sidebar may hide again. Not while one of its menus or dialogs is open: they stand outside it,
 * and would be left pointing at nothing.
 */
export function canEndPeek(): boolean {
  const isEditing = sidebar().querySelector("input:focus") !== null;
  return focus.isPeeking && !menu.isOpen() && !dialog.isOpen() && !isEditing;
}

export function endPeek(): void {
  clearTimeout(focus.timer);
  focus.isPeeking = false;
  apply();
}

function startPeek(): void {
  focus.isPeeking = focus.isHidden;
  apply();
}

function leaveEdge(): void {
  // The mouse may be gone again before the sidebar has come in under it.
  if (focus.isPeeking) endPeekSoon();
  else clearTimeout(focus.timer);
}

function endPeekSoon(): void {
  if (!focus.isPeeking) return;
  later(UNPEEK_DELAY_MS, () => {
    if (sidebar().matches(":hover")) return;
    if (canEndPeek()) endPeek();
    else endPeekSoon();
  });
}

function endPeekFromOutside({ target }: Event): void {
  const own = '.agent-nav-pane, #agentFocusToggle, .t-menu, .t-scrim, [aria-modal="true"]';
  if (focus.isPeeking && !(target as Element).closest(own)) endPeek();
}

function restoreChoice(): void {
  if (readStored(OLD_BOTH_KEY) === "1") writeStored(HIDDEN_KEY, "1");
  for (const key of [OLD_BOTH_KEY, OLD_RAIL_KEY]) writeStored(key, null);
  focus.isHidden = readStored(HIDDEN_KEY) === "1";
  apply();
  if (!focus.isHidden) return;
  settle(sidebar());
  for (const slide of sidebar().getAnimations()) slide.finish();
}

function apply(): void {
  const { isHidden, isPeeking } = focus;
  const button = element("agentFocusToggle")!;
  const words = isHidden ? "Show sidebar" : "Hide sidebar";
  const isAway = isHidden && !isPeeking;
  if (isAway && sidebar().contains(document.activeElement)) button.focus();
  sidebar().inert = isAway;
  element("agentWorkspace")!.classList.toggle("agent-pane-hidden", isHidden);
  element("agentWorkspace")!.classList.toggle("agent-focus-peek", isPeeking);
  describe(button, here(`${words} (⌘\\)`), words);
  button.ariaExpanded = String(!isHidden);
}

function later(ms: number, run: () => void): void {
  clearTimeout(focus.timer);
  focus.timer = window.setTimeout(run, ms);
}

function sidebar(): HTMLElement {
  return element("agentWorkspace")!.querySelector(".agent-nav-pane")!;
}
