/** The message box and its frame. The controls in its bar are parts of their own. */

import { containsMarkdownTable } from "../../../../common/rules/composer/tidy-tables.ts";
import { h } from "../../../design/elements.ts";
import { typingAhead } from "../model/actions/typing-ahead.ts";
import { messageBox, saveDraft } from "../model/chats/message-box.ts";
import { awaitsFirstMessage } from "../model/chats/welcome-state.ts";
import type { Pane } from "../model/panes.ts";
import { forgetNewChatChoices } from "../model/settings/new-chat-defaults.ts";
import type { PanePart } from "../model/view-part.ts";
import { bindCaretReport } from "./composer-focus.ts";
import { onComposerKey } from "./composer-keys.ts";
import { bindClipboard } from "./editing/clipboard.ts";
import { bindEditing } from "./editing/edit-keys.ts";
import { bindStartAhead } from "./start-ahead.ts";
import { submitComposer } from "./submit-composer.ts";

export const composer: PanePart = {
  slot: "foot",
  build: (partsIn) => [
    h(
      "form",
      { id: "agentComposer", class: "t-composer agent-composer", hidden: true },
      h("div", { id: "agentAttachments", class: "agent-tiles", hidden: true }),
      h("textarea", {
        id: "agentComposerInput",
        rows: 1,
        "aria-label": "Message",
        autocomplete: "off",
        enterkeyhint: "send",
      }),
      // For the keyboard: Shift+Tab steps the effort, and Tab goes through all of the sidebar first.
      h(
        "button",
        { id: "agentSkipToChat", type: "button", class: "t-btn t-btn--primary agent-skip-link" },
        "Go to the conversation",
      ),
      h(
        "div",
        { class: "t-composer__bar" },
        ...partsIn("composer-start"),
        h("span", { class: "agent-composer__gap" }),
        ...partsIn("composer-end"),
      ),
    ),
  ],
  start() {
    bindCaretReport();
    keepCaretFromMenus();
  },
  bind: bindBox,
  follows: ["composer"],
  draw(pane) {
    // The chat that is being made gets what is typed meanwhile.
    const isBeingMade = pane.isFocused && typingAhead.chat !== null && !typingAhead.isElsewhere();
    pane.part("agentComposer").hidden = !pane.chatId && !isBeingMade && !awaitsFirstMessage(pane);
    pane.part("agentSkipToChat").hidden = !pane.chatId;
    markTable(pane);
    if (pane.isFocused && pane.chatId) forgetNewChatChoices();
  },
};

/** A table's columns line up only in the code face. */
function markTable(pane: Pane): void {
  pane.part("agentComposer").classList.toggle("has-table", containsMarkdownTable(messageBox(pane).value));
}

function bindBox(pane: Pane): void {
  const box = messageBox(pane);
  box.addEventListener("input", (event) => {
    // Many editors drag a file as its path. The browser selects what was dropped, and the next key would replace it.
    if ((event as InputEvent).inputType === "insertFromDrop") box.selectionStart = box.selectionEnd;
    saveDraft(pane);
    markTable(pane);
  });
  box.addEventListener("keydown", (event) => onComposerKey(pane, event));
  bindEditing(pane);
  bindClipboard(pane);
  bindStartAhead(box);

  const form = pane.part<HTMLFormElement>("agentComposer");
  form.addEventListener("submit", (event) => {
    event.preventDefault();
    submitComposer();
  });
  // The whole frame looks like the field, so a press anywhere on it puts the caret there.
  form.addEventListener("mousedown", (event) => {
    if ((event.target as Element).closest("button, textarea")) return;
    event.preventDefault();
    box.focus();
  });
}

/**
 * After a choice in a menu by mouse, the message box gets the focus, so that the next keys are typed there.
 * The menu itself gives the focus to its button.
 */
function keepCaretFromMenus(): void {
  let isByMouse = false;
  const follow = (event: Event) => (isByMouse = event instanceof MouseEvent && event.detail > 0);
  for (const type of ["click", "keydown"]) window.addEventListener(type, follow, { capture: true });
  window.addEventListener("focusin", ({ target, relatedTarget }) => {
    if (!isByMouse || !(relatedTarget instanceof Element) || !relatedTarget.closest(".t-menu")) return;
    (target as Element).closest(".agent-composer")?.querySelector("textarea")?.focus();
  });
}
