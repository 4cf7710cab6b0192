/** The browser and terminal buttons in the bar over the chat. */
import "./buttons.css";
import { isSecondClick } from "../../../design/double-click.ts";
import { describe, h } from "../../../design/elements.ts";
import { type IconName, iconElement } from "../../../design/icons.ts";
import { keepingKeys } from "../../../shared/keeping-keys.ts";
import { focusComposer } from "../model/chats/message-box.ts";
import { element } from "../model/frame.ts";
import { PREVIEW } from "../model/preview/column.ts";
import type { ViewPart } from "../model/view-part.ts";
import { column, isOnScreen, setOpen } from "./column-state.ts";
import { previewHalf, terminalHalf } from "./halves.ts";
import { focusIsIn } from "./keys.ts";

export const columnButtons: ViewPart = {
  slot: "bar",
  build: () => [
    h(
      "div",
      { class: "agent-crumb-tools" },
      button("agentCrumbBrowser", "globe", () => keepingKeys(pressBrowser)),
      button("agentCrumbTerminal", "terminal", () => keepingKeys(pressTerminal)),
    ),
  ],
  start() {
    for (const type of ["focusin", "focusout"]) document.addEventListener(type, markTerminalButton);
  },
  follows: [PREVIEW, "lists"],
  draw: markButtons,
};

function button(id: string, icon: IconName, press: () => unknown): HTMLElement {
  return h(
    "button",
    {
      id,
      type: "button",
      class: "t-icon-btn t-icon-btn--sm",
      // What a press on Terminal does depends on who has the keyboard, which the press must not take first.
      mousedown: (event: MouseEvent) => event.preventDefault(),
      click: (event: MouseEvent) => isSecondClick(event) || press(),
    },
    iconElement(icon),
  );
}

function markButtons(): void {
  const browser = element("agentCrumbBrowser")!;
  const hasAgentTab = column.unseenAgentTabs.length > 0;
  const isWaiting = column.hasTabs && !isOnScreen("preview");
  browser.classList.toggle("has-agent-tab", hasAgentTab);
  browser.classList.toggle("is-open", isWaiting);
  if (hasAgentTab) describe(browser, "Show the page an agent opened");
  else if (isWaiting) describe(browser, "Show preview", "Show the preview");
  else describe(browser, "Browser", "Open a web page in the preview");
  markTerminalButton();
}

function markTerminalButton(): void {
  const terminal = element("agentCrumbTerminal");
  if (!terminal) return;
  if (isTyping()) describe(terminal, "Hide terminal", "Hide the terminal");
  else if (column.open.terminal) describe(terminal, "Terminal", "Go to the terminal");
  else describe(terminal, "Terminal", "Open a terminal in the project");
  terminal.classList.toggle("is-open", column.open.terminal);
  terminal.ariaExpanded = String(column.open.terminal);
}

/** Nobody types in a shell that has ended: who is there wants another. */
function isTyping(): boolean {
  return focusIsIn("terminal") && !terminalHalf.code?.hasEnded();
}

async function pressBrowser(): Promise<void> {
  const preview = await previewHalf.use();
  const unseen = column.unseenAgentTabs.at(-1);
  if (unseen) preview.reveal(unseen);
  else if (column.hasTabs && !isOnScreen("preview")) preview.reveal();
  else preview.newBrowser();
}

/** Whoever is elsewhere wants to type in it, and would otherwise send the next command to an agent. */
async function pressTerminal(): Promise<void> {
  const terminal = await terminalHalf.use();
  if (!isTyping()) return terminal.open();
  setOpen("terminal", false);
  focusComposer();
}
