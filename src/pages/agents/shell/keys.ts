/**
 * The keys that work from anywhere in the view. A key press is offered in this order, until somebody takes it:
 *
 * 1. the rows of `KEYS_FIRST`;
 * 2. the open menu, or else the open dialog (`design/open-layer.ts`);
 * 3. the focused element;
 * 4. the rows of `KEYS`.
 *
 * Whoever takes a key prevents its default. The order follows from the phases of the event, so it is the same whatever
 * was bound or opened first. A key that no row takes keeps its meaning for the window and the application menu.
 */

import { dialog } from "../../../design/dialog.ts";
import { menu } from "../../../design/menu.ts";
import { isReopenTabKey } from "../../../rules/preview/keys.ts";
import { canStopByKey, stopOrSteer } from "../composer/composer-keys.ts";
import { modelMenu, stepBackInModelMenu } from "../composer/models/model-menu.ts";
import { caretIsInBox, isPageKey, pageConversation } from "../conversation/scrolling/page-keys.ts";
import { focusComposer } from "../model/chats/message-box.ts";
import { createUntitledAgent } from "../model/chats/new-chat.ts";
import { viewIsShown } from "../model/frame.ts";
import { command, plain, typesText } from "../model/key-presses.ts";
import { cursorIsTaken, popupIsOpen } from "../model/popups.ts";
import {
  canStepBack,
  closeColumnTab,
  focusIsInColumn,
  goToAddressField,
  hasAddressField,
  newColumnTab,
  reopenColumnTab,
  stepBack,
} from "../preview/keys.ts";

interface KeyRow {
  key(event: KeyboardEvent): boolean;
  when(): boolean;
  run(event: KeyboardEvent): void;
  /** The browser still delivers the key, to wherever the focus is after `run`. */
  leavesKey?: true;
}

/** These rows see a key before anything else does, an open menu or dialog included: `when` must allow for those. */
const KEYS_FIRST: KeyRow[] = [
  // To the shared menu, Escape only ever means "close".
  {
    key: ({ key, isComposing }) => key === "Escape" && !isComposing,
    when: () => modelMenu.open !== null,
    run: stepBackInModelMenu,
  },
];

const KEYS: KeyRow[] = [
  { key: command("t"), when: focusIsInColumn, run: newColumnTab },
  { key: command("w"), when: focusIsInColumn, run: closeColumnTab },
  { key: isReopenTabKey, when: focusIsInColumn, run: reopenColumnTab },
  { key: command("l"), when: hasAddressField, run: goToAddressField },
  { key: plain("Escape"), when: () => !popupIsOpen() && canStepBack(canStopByKey()), run: stepBack },
  { key: typesText, when: () => noDialog() && !cursorIsTaken(), run: focusComposer, leavesKey: true },
  { key: command("l"), when: noDialog, run: goToComposer },
  { key: plain("Escape"), when: () => !popupIsOpen() && canStopByKey(), run: stopOrSteer },
  { key: command("t"), when: noDialog, run: startAgent },
  { key: isPageKey, when: caretIsInBox, run: pageConversation },
];

export function bindKeys(): void {
  window.addEventListener("keydown", (event) => offer(KEYS_FIRST, event), { capture: true });
  window.addEventListener("keydown", (event) => offer(KEYS, event));
}

function offer(rows: KeyRow[], event: KeyboardEvent): void {
  if (event.defaultPrevented || !viewIsShown()) return;
  const row = rows.find(({ key, when }) => key(event) && when());
  if (!row) return;
  if (!row.leavesKey) {
    event.preventDefault();
    event.stopPropagation();
  }
  row.run(event);
}

function noDialog(): boolean {
  return !dialog.isOpen();
}

function goToComposer(): void {
  menu.close();
  focusComposer();
}

/** A key that is held down makes one chat. */
function startAgent({ repeat }: KeyboardEvent): void {
  menu.close();
  if (!repeat) void createUntitledAgent();
}
