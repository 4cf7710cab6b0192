import type { OpenedChat } from "../../../../../common/contract/records/chat.ts";
import type { ToolMessage } from "../../../../../common/contract/records/chat-message.ts";
import { sanitize } from "../../../../../common/rules/chats/agent-edit-diff.ts";
import { h } from "../../../../design/elements.ts";
import { iconElement } from "../../../../design/icons.ts";
import { asItRuns } from "../../../../shared/read-first.ts";
import { editCards } from "../changes/edit-card.ts";
import { announceToggle, foldChevron, folds } from "../folds.ts";
import { lightenText } from "../heavy-text.ts";
import { toolPresentation, toolSaid } from "./tool-presentation.ts";

/** More than any line has room for. */
const PREVIEW_CHARS = 400;
const REFUSED = "Not allowed";

/** Every tool is drawn as a command is: what it was, and one line that opens in place. */
export function toolRow(message: ToolMessage, chat: OpenedChat): HTMLElement {
  const { kind, icon, label, preview } = toolPresentation(message);
  const key = `toolRow:${message.id || `${message.name}:${message.text}`}`;
  const control = h(
    "div",
    {
      class: "agent-tool-head",
      role: "button",
      tabindex: 0,
      // Selecting the command to copy it must not fold it.
      click: () => getSelection()?.toString() || toggle(),
      keydown: onKey,
    },
    h(
      "span",
      { class: "agent-tool-icon", "aria-hidden": "true" },
      kind === "shell" ? ">_" : iconElement(icon, 14),
    ),
    h("span", { class: "agent-tool-label" }, label),
    message.refused && h("span", { class: "agent-tool-refused" }, REFUSED),
    h("span", { class: "agent-tool-preview" }, asItRuns(preview.slice(0, PREVIEW_CHARS))),
    foldChevron(),
  );
  const edit = sanitize(message.edit);
  const row = h(
    "div",
    { class: "agent-msg-tool", "data-tool-kind": kind, "data-tool-id": message.id },
    control,
    edit && editCards(edit, chat, message.id),
  );
  show(folds.open.get(key) ?? false);
  return row;

  function isOpen(): boolean {
    return control.ariaExpanded === "true";
  }

  function show(open: boolean): void {
    control.ariaExpanded = String(open);
    if (open) control.after(toolBody(message));
    else row.querySelector(".agent-tool-body")?.remove();
  }

  function toggle(): void {
    show(!isOpen());
    folds.open.set(key, isOpen());
    announceToggle(row);
  }

  function onKey(event: KeyboardEvent): void {
    if (event.key !== "Enter" && event.key !== " " && !(event.key === "Escape" && isOpen())) return;
    // The key must not bubble up to the view, where Escape stops the running turn.
    event.stopPropagation();
    event.preventDefault();
    toggle();
  }
}

function toolBody(message: ToolMessage): HTMLElement {
  const { said, command = message.text } = toolSaid(message) ?? {};
  return h(
    "div",
    { class: "agent-tool-body" },
    said && h("p", {}, said),
    lightenText(h("pre", {}, asItRuns(command))),
  );
}
