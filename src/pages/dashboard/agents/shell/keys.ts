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
 *
 * A letter typed elsewhere may go on to the message box only if no dialog and no menu is open, no panel that has a text
 * field, and the keyboard is neither in a field nor in the column, except in what can only be read there. An agent acts on what lands there.
 */

import { isReloadKey, isReopenTabKey } from "../../../../common/rules/preview/keys.ts";
import { dialog } from "../../../design/dialog.ts";
import { menu } from "../../../design/menu.ts";
import { openLayers } from "../../../design/open-layer.ts";
import {
  belongsToInputMethod,
  command,
  commandHeld,
  commandShift,
  hasCommandKey,
  plain,
  typesText,
} from "../../../shared/key-presses.ts";
import { onMac } from "../../../shared/platform-words.ts";
import { isKept } from "../../../shared/typed-meanwhile.ts";
import { canStopByKey, stopOrSteer } from "../composer/composer-keys.ts";
import { attachByKey, canAttach, isAttachKey } from "../composer/files/attachments.ts";
import { modelMenu } from "../composer/models/model-menu-state.ts";
import { HAS_KEYS } from "../conversation/reader-mouse.ts";
import {
  caretIsInBox,
  giveToClicked,
  isForClicked,
  isPageKey,
  isReaderKey,
  isReading,
  pageConversation,
} from "../conversation/scrolling/page-keys.ts";
import { forkChat } from "../model/actions/fork-and-copy.ts";
import { createUntitledAgent } from "../model/actions/new-chat.ts";
import { typeAheadOf } from "../model/actions/typing-ahead.ts";
import { closeTab, reopenClosedTab } from "../model/chats/close-tabs.ts";
import { focusComposer, readComposer } from "../model/chats/message-box.ts";
import { closePane, stepPaneFocus } from "../model/chats/pane-focus.ts";
import { viewIsShown } from "../model/frame.ts";
import { ownState } from "../model/own-state.ts";
import { focusedPane, isSplit } from "../model/panes.ts";
import { cursorIsTaken, popupIsOpen, switchingIsBlocked, typingIsTaken } from "../model/popups.ts";
import { state } from "../model/state.ts";
import {
  canStepBack,
  closeColumnTab,
  columnHearsTyping,
  focusIsIn,
  focusIsInColumn,
  goToAddressField,
  hasAddressField,
  newColumnTab,
  reloadColumnTab,
  reopenColumnTab,
  stepBack,
} from "../preview/keys.ts";
import { isCloseShellKey } from "../preview/terminal/close-key.ts";
import { canEndPeek, endPeek, isSidebarKey, toggleSidebar } from "../sidebar/layout/focus-mode.ts";
import { isNavigationKey, navigateByKey, openTabForKey, tabForKey } from "../tabs/navigation.ts";
import { choiceButtonForKey } from "../turns/replies/reply-buttons.ts";

interface KeyRow {
  key(event: KeyboardEvent): boolean;
  when(event: KeyboardEvent): boolean;
  run(event: KeyboardEvent): void;
  /** The browser still delivers the key, to wherever the focus is after `run`. */
  leavesKey?: true;
}

/** Before the row of tabs or the divider that was clicked. */
const GO_ON_WRITING: KeyRow = {
  key: goesOnWriting,
  when: () => typingIsFree() && isLeftByClick() && hasWords(),
  run: goOnWriting,
  leavesKey: true,
};

/** These rows see a key before anything else does, an open menu or dialog included: `when` must allow for those. */
const KEYS_FIRST: KeyRow[] = [
  { key: ({ key }) => key === "Enter", when: isForButton, run: stayWithButton },
  // To the shared menu, Escape only ever means "close".
  {
    key: ({ key, isComposing }) => key === "Escape" && !isComposing,
    when: () => modelMenu.open !== null,
    run: () => modelMenu.open?.stepBack(),
  },
  { key: writesOn, when: isOverPanel, run: writeOverPanel, leavesKey: true },
  { key: isNavigationKey, when: canSwitch, run: once(navigateByKey) },
  { key: plain("Escape"), when: canEndPeek, run: endPeek },
  { key: isForClicked, when: () => !popupIsOpen(), run: giveToClicked, leavesKey: true },
  { key: isReaderKey, when: () => isReading() && !popupIsOpen(), run: pageConversation },
  // In a terminal, Ctrl+\\ ends the program that runs there. Command+\\ means nothing to it.
  {
    key: isSidebarKey,
    when: () => noDialog() && (onMac() || !focusIsIn("terminal")),
    run: once(toggleSidebar),
  },
  GO_ON_WRITING,
];

const KEYS: KeyRow[] = [
  { key: command("t"), when: focusIsInColumn, run: newColumnTab },
  { key: isCloseShellKey, when: () => focusIsIn("terminal"), run: closeColumnTab },
  { key: command("w"), when: () => focusIsIn("terminal"), run() {} },
  { key: command("w"), when: focusIsInColumn, run: closeColumnTab },
  { key: isReopenTabKey, when: focusIsInColumn, run: reopenColumnTab },
  { key: command("l"), when: hasAddressField, run: goToAddressField },
  { key: isReloadKey, when: () => focusIsIn("preview"), run: reloadColumnTab },
  { key: plain("Escape"), when: () => !popupIsOpen() && canStepBack(canStopByKey()), run: once(stepBack) },
  {
    key: (event) => Boolean(choiceButtonForKey(event)),
    when: typingIsFree,
    run: (event) => choiceButtonForKey(event)!.click(),
  },
  {
    key: (event) => typesText(event) || command("v")(event),
    when: () => noDialog() && !typingIsTaken() && !columnHearsTyping(),
    run: focusComposer,
    leavesKey: true,
  },
  // Once more, for the space that has just ended a menu.
  GO_ON_WRITING,
  { key: command("l"), when: noDialog, run: goToComposer },
  { key: plain("Escape"), when: () => !popupIsOpen() && canStopByKey(), run: stopOrSteer },
  { key: command("t"), when: canSwitch, run: once(() => typeAheadOf(createUntitledAgent)) },
  { key: commandShift("t"), when: canSwitch, run: once(reopenClosedTab) },
  // Left alone, the key would close the window over a name or a dialog that is half filled in.
  { key: command("w"), when: switchingIsBlocked, run() {} },
  // A key that is still held when the last tab has closed must not go on to close the window.
  {
    key: command("w"),
    when: ({ repeat }) => repeat || hasChatToClose(),
    run: once(closeChat),
  },
  {
    key: command("f"),
    // In a terminal the key is the program's, and whoever presses it over a page or a file looks for a word there.
    when: () => canSwitch() && !focusIsInColumn(),
    run: once(forkByKey),
  },
  {
    key: (event) => paneStep(event) !== undefined,
    when: () => canSwitch() && isSplit(),
    run: (event) => stepPaneFocus(paneStep(event)!),
  },
  { key: (event) => tabForKey(event) !== undefined, when: canSwitch, run: once(openTabForKey) },
  { key: isAttachKey, when: () => canAttach() && !focusIsIn("terminal"), run: attachByKey },
  { key: isPageKey, when: caretIsInBox, run: pageConversation },
];

const CARET_MOVES: Record<string, [direction: string, unit: string]> = {
  ArrowLeft: ["left", "character"],
  ArrowRight: ["right", "character"],
  ArrowUp: ["backward", "line"],
  ArrowDown: ["forward", "line"],
  Home: ["backward", "lineboundary"],
  End: ["forward", "lineboundary"],
};

const TEXT_FIELD =
  "textarea, select, [contenteditable], input:not([type=range], [type=checkbox], [type=radio], [type=button])";

/** How long the hand must have rested before Enter no longer means the button that it was last pressed on. */
const REST_MS = 1500;
/** The same after a box of the window. Whoever has chosen a file there often sends it next. */
const REST_AFTER_BOX_MS = 700;

const hand = ownState(() => ({
  /** Whether the user has come by Tab to what has the focus, and presses it by keyboard. */
  isTabbing: true,
  /** Not 0 after Enter, after Tab to a button, and after a press in a box of the window over this page. */
  restMs: 0,
  /** Set when the focus has moved on from there by itself, until something else is pressed. */
  restedAt: null as number | null,
}));

export function bindKeys(): void {
  const follow = (event: Event) => {
    const { key } = event as Partial<KeyboardEvent>;
    if (key === "Tab") hand.isTabbing = true;
    // A menu gives its button the focus back, and whoever has chosen there goes on writing.
    else if (!key || (key === "Enter" && openLayers.menu?.anchor?.closest(".agent-composer")))
      hand.isTabbing = false;
    hand.restMs = key === "Enter" ? REST_MS : 0;
    if (key !== "Enter") hand.restedAt = null;
  };
  for (const type of ["pointerdown", "keydown"]) window.addEventListener(type, follow, { capture: true });
  window.addEventListener("focusin", ({ target }) => {
    if (hand.restMs) hand.restedAt = performance.now() + hand.restMs;
    // Enter is on its way to it, also when it vanishes first, as Stop does at the end of an answer.
    else if (hand.isTabbing && (target as Element).matches("button")) hand.restMs = REST_MS;
  });
  window.addEventListener("blur", () => {
    // Whoever comes back from another program has left the box on purpose.
    if (window.top!.document.hasFocus()) hand.restMs = REST_AFTER_BOX_MS;
  });
  window.addEventListener("keydown", (event) => offer(KEYS_FIRST, event), { capture: true });
  window.addEventListener("keydown", (event) => offer(KEYS, event));
}

function offer(rows: KeyRow[], event: KeyboardEvent): void {
  if (event.defaultPrevented || !viewIsShown() || isKept(event)) return;
  const row = rows.find(({ key, when }) => key(event) && when(event));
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

/** What is typed is for the chat. In the column it may be for a table or a page. */
function typingIsFree(): boolean {
  return noDialog() && !cursorIsTaken() && !focusIsInColumn();
}

function goesOnWriting(event: KeyboardEvent): boolean {
  return (
    (event.key === " " || event.key in CARET_MOVES) && !hasCommandKey(event) && !belongsToInputMethod(event)
  );
}

/** A letter goes to where the focus is by then. What moves the caret stays with the element that was pressed. */
function goOnWriting(event: KeyboardEvent): void {
  focusComposer();
  if (event.key === " ") return;
  event.preventDefault();
  event.stopPropagation();
  const [direction, unit] = CARET_MOVES[event.key]!;
  getSelection()!.modify(event.shiftKey ? "extend" : "move", direction, unit);
}

function hasWords(): boolean {
  return readComposer(focusedPane()).text !== "";
}

/**
 * A click elsewhere has taken the cursor from the box. Who came to a button by Tab presses it by keyboard. The browser's
 * own mark can't tell the two apart once a script has moved the focus, as after a dialog.
 */
function isLeftByClick(): boolean {
  const focused = document.activeElement;
  return focused === document.body || (!hand.isTabbing && !focused?.closest(HAS_KEYS));
}

/**
 * Many a button hands the keyboard on to a box in which Enter sends. Whoever holds the key there, or presses it
 * again and again, still means the button.
 */
function isForButton({ target, repeat, timeStamp }: KeyboardEvent): boolean {
  const { restedAt } = hand;
  if (restedAt === null || !(target as Element).matches("[enterkeyhint=send]")) return false;
  return repeat || timeStamp < restedAt;
}

function stayWithButton({ timeStamp }: KeyboardEvent): void {
  hand.restedAt = timeStamp + REST_MS;
}

/** No button of a panel has a use for letters and for what is pasted. A space is a press there, and nothing to a slider. */
function writesOn(event: KeyboardEvent): boolean {
  if (typesText(event) || command("v")(event)) return true;
  const isOnButton = document.activeElement?.matches("button, input:not([type=range])");
  return event.key === " " && !hasCommandKey(event) && (!isOnButton || (!hand.isTabbing && hasWords()));
}

/** A popover has the keyboard, and none of its text fields. */
function isOverPanel(): boolean {
  const panel = menu.element();
  const focused = document.activeElement;
  return noDialog() && panel?.role === "dialog" && panel.contains(focused) && !focused!.matches(TEXT_FIELD);
}

/**
 * Whoever types in front of a text field means that, whatever they have pressed beside it. The message box gets only what
 * nothing else on screen could take: an agent acts on it, be it a password.
 */
function writeOverPanel(): void {
  const fields = [...menu.element()!.querySelectorAll<HTMLInputElement>(TEXT_FIELD)].filter((field) =>
    field.checkVisibility(),
  );
  const field = fields.find(({ value }) => !value) ?? fields.at(-1);
  if (field) field.focus();
  else goToComposer();
}

function goToComposer(): void {
  menu.close();
  focusComposer();
}

function canSwitch(): boolean {
  return !switchingIsBlocked();
}

/** A key that is held down acts once. An open menu closes, since what it points at is about to change. */
function once(act: (event: KeyboardEvent) => unknown): KeyRow["run"] {
  return (event) => {
    menu.close();
    if (!event.repeat) void act(event);
  };
}

function forkByKey(): Promise<void> {
  const chatId = state.activeChatId;
  return typeAheadOf((isElsewhere) => forkChat(chatId, isElsewhere));
}

function hasChatToClose(): boolean {
  return isSplit() || state.activeChatId !== null;
}

function closeChat(): void {
  if (isSplit()) closePane(focusedPane());
  else void closeTab(state.activeChatId!);
}

/** GNOME keeps the arrows with Ctrl and Alt for its workspaces. */
function paneStep(event: KeyboardEvent): -1 | 1 | undefined {
  const { key, altKey, shiftKey } = event;
  if (key === "F6" && !hasCommandKey(event)) return shiftKey ? -1 : 1;
  if (!commandHeld(event) || !altKey || shiftKey) return undefined;
  return key === "ArrowLeft" ? -1 : key === "ArrowRight" ? 1 : undefined;
}
