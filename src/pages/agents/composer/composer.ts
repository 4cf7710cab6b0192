/** The message box and its frame. The controls in its bar are parts of their own. */

import { h } from "../../../design/elements.ts";
import { messageBox, saveDraft } from "../model/chats/message-box.ts";
import { welcomeWanted } from "../model/chats/welcome-state.ts";
import type { Pane } from "../model/panes.ts";
import { forgetNewChatChoices } from "../model/settings/new-chat-defaults.ts";
import type { PanePart } from "../model/view-part.ts";
import { bindComposerFocusReport, bindComposerFocusWindow } from "./composer-focus.ts";
import { onComposerKey } from "./composer-keys.ts";
import { bindStartAhead } from "./start-ahead.ts";
import { submitComposer } from "./submit-composer.ts";

export const composer: PanePart = {
  slot: "foot",
  build: (partsIn) => [
    h(
      "form",
      { id: "agentComposer", class: "t-composer agent-composer", hidden: true },
      h("textarea", { id: "agentComposerInput", rows: 1, "aria-label": "Message", autocomplete: "off" }),
      h(
        "div",
        { class: "t-composer__bar" },
        ...partsIn("composer-start"),
        h("span", { class: "agent-composer__gap" }),
        ...partsIn("composer-end"),
      ),
    ),
  ],
  start: bindComposerFocusWindow,
  bind: bindBox,
  follows: ["composer"],
  draw(pane) {
    // The welcome's starters put their words into the box, and the first message makes the chat.
    pane.part("agentComposer").hidden = !pane.chatId && !welcomeWanted(pane);
    if (pane.isFocused && pane.chatId) forgetNewChatChoices();
  },
};

function bindBox(pane: Pane): void {
  const box = messageBox(pane);
  box.addEventListener("input", () => saveDraft(pane));
  box.addEventListener("keydown", onComposerKey);
  bindStartAhead(box);
  bindComposerFocusReport(box);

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
