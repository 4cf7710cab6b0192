/** The keys that work from anywhere in the view. */
import { dialog } from "../../../design/dialog.ts";
import { menu } from "../../../design/menu.ts";
import { focusComposer } from "../model/chats/message-box.ts";
import { createUntitledAgent } from "../model/chats/new-chat.ts";
import { viewIsShown } from "../model/frame.ts";
import { cursorIsTaken } from "../model/popups.ts";

export function bindKeys(): void {
  document.addEventListener("keydown", (event) => {
    if (event.defaultPrevented || !viewIsShown() || dialog.isOpen()) return;
    if (event.metaKey || event.ctrlKey) runShortcut(event);
    // The key is left alone: the browser delivers it to where the focus is by then.
    else if (isStrayTyping(event)) focusComposer();
  });
}

function runShortcut(event: KeyboardEvent): void {
  const key = event.key.toLowerCase();
  if (event.shiftKey || event.altKey || (key !== "t" && key !== "l")) return;
  event.preventDefault();
  menu.close();
  if (key === "l") focusComposer();
  else if (!event.repeat) void createUntitledAgent();
}

function isStrayTyping({ key, isComposing }: KeyboardEvent): boolean {
  const types = (key.length === 1 && key !== " ") || key === "Dead" || key === "Process" || isComposing;
  return types && !cursorIsTaken();
}
