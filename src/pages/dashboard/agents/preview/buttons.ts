/** The browser and terminal buttons in the bar over the chat. */
import "./buttons.css";
import { isSecondClick } from "../../../design/double-click.ts";
import { describe, h } from "../../../design/elements.ts";
import { type IconName, iconElement } from "../../../design/icons.ts";
import { keepingKeys } from "../../../shared/typed-meanwhile.ts";
import { element } from "../model/frame.ts";
import { PREVIEW } from "../model/preview/column.ts";
import type { ViewPart } from "../model/view-part.ts";
import { column, isChatInFront, isOnScreen, setOpen } from "./column-state.ts";
import { previewHalf, terminalHalf } from "./halves.ts";

export const columnButtons: ViewPart = {
  slot: "bar",
  build: () => [
    h(
      "div",
      { class: "agent-crumb-tools" },
      button("agentCrumbBrowser", "globe", () => keepingKeys(pressBrowser)),
      button("agentCrumbTerminal", "terminal", pressTerminal),
    ),
  ],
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
      // The focus stays where it is, so that a user who hides the terminal can go on writing.
      mousedown: (event: MouseEvent) => event.preventDefault(),
      click: (event: MouseEvent) => isSecondClick(event) || press(),
    },
    iconElement(icon),
  );
}

function markButtons(): void {
  const browser = element("agentCrumbBrowser")!;
  const hasAgentTab = column.unseenAgentTabs.length > 0;
  const isWaiting = column.open.preview && isChatInFront();
  browser.classList.toggle("has-agent-tab", hasAgentTab);
  browser.classList.toggle("is-open", isWaiting);
  if (hasAgentTab) describe(browser, "Show the page an agent opened");
  else if (isWaiting) describe(browser, "Show preview", "Show the preview");
  else describe(browser, "Browser", "Open a web page in the preview");

  const terminal = element("agentCrumbTerminal")!;
  describe(terminal, "Terminal", "Open a terminal in the project");
  terminal.classList.toggle("is-open", column.open.terminal);
  terminal.ariaExpanded = String(column.open.terminal);
}

async function pressBrowser(): Promise<void> {
  const preview = await previewHalf.use();
  const unseen = column.unseenAgentTabs.at(-1);
  if (unseen) preview.reveal(unseen);
  else if (column.open.preview && isChatInFront()) preview.reveal();
  else preview.newBrowser();
}

/** A terminal that waits behind the chat is shown, not closed out of sight. */
function pressTerminal(): void {
  if (isOnScreen("terminal")) setOpen("terminal", false);
  else void keepingKeys(async () => (await terminalHalf.use()).open());
}
