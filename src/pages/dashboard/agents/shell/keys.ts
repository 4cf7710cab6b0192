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
 * An agent acts on what is typed into the message box. So a letter that is typed elsewhere goes there only if
 * no dialog, no menu and no panel with a text field is open, and if the focus is neither in a field nor in
 * the column. What can only be read in the column doesn't count.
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
import { writeInChat } from "../preview/column-state.ts";
import {
  canStepBack,
  closeColumnTab,
  columnHearsTyping,
  focusIsIn,
  focusIsInColumn,
  goToAddressField,
  hasAddressField,
  newColumnTab,
  refuseSearch,
  reloadColumnTab,
  reopenColumnTab,
  selectColumnTab,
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

/**
 * After a click elsewhere, a space or an arrow key goes on with the words in the message box. Otherwise the
 * tabs or the divider that were clicked would take it.
 */
const GO_ON_WRITING: KeyRow = {
  key: goesOnWriting,
  when: () => typingIsFree() && isLeftByClick() && hasWords(),
  run: goOnWriting,
  leavesKey: true,
};

/** These rows see a key before anything else does, an open menu or dialog included: `when` must allow for those. */
const KEYS_FIRST: KeyRow[] = [
  { key: ({ key }) => key === "Enter", when: isForButton, run: stayWithButton },
  // The model menu goes back one face. The shared menu would close it.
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
  // In a panel's text people delete a word or look for one by these. What they type next would go to an agent.
  {
    key: (event) => command("w")(event) || command("f")(event),
    when: () => menu.isOpen() && document.activeElement!.matches(TEXT_FIELD),
    run() {},
  },
  { key: command("t"), when: focusIsInColumn, run: newColumnTab },
  { key: isCloseShellKey, when: () => focusIsIn("terminal"), run: closeColumnTab },
  { key: command("w"), when: () => focusIsIn("terminal"), run() {} },
  { key: command("w"), when: focusIsInColumn, run: closeColumnTab },
  { key: isReopenTabKey, when: focusIsInColumn, run: reopenColumnTab },
  { key: command("l"), when: hasAddressField, run: goToAddressField },
  { key: command("f"), when: () => focusIsInColumn() && !columnHearsTyping(), run: refuseSearch },
  { key: isReloadKey, when: () => focusIsIn("preview"), run: reloadColumnTab },
  {
    key: command("a"),
    when: () => focusIsIn("preview") && !document.activeElement!.matches(TEXT_FIELD),
    run: selectColumnTab,
  },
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
  // Listed again for a space that has closed a menu, which was still open when `KEYS_FIRST` was asked.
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

/** For this long after Enter was pressed on a button, it still means that one, though the focus has moved. */
const REST_MS = 1500;
/** The same after a dialog of the window. Shorter, since a file that was chosen there is often sent next. */
const REST_AFTER_BOX_MS = 700;

const hand = ownState(() => ({
  /** Whether the user has come by Tab to what has the focus, and presses it by keyboard. */
  isTabbing: true,
  /**
   * How long Enter still means the last button if the focus moves now. It is 0 unless the user has just
   * pressed Enter, gone to a button by Tab, or used a dialog of the window over this page.
   */
  restMs: 0,
  /**
   * Until when Enter means that button. Set when the focus moves on, and null once anything else is pressed.
   */
  restedAt: null as number | null,
}));

export function bindKeys(): void {
  const follow = (event: Event) => {
    const { key } = event as Partial<KeyboardEvent>;
    if (key === "Tab") hand.isTabbing = true;
    // A menu of the composer gives its button the focus, but a user who has chosen there goes on writing.
    else if (!key || (key === "Enter" && openLayers.menu?.anchor?.closest(".agent-composer")))
      hand.isTabbing = false;
    hand.restMs = key === "Enter" ? REST_MS : 0;
    if (key !== "Enter") hand.restedAt = null;
  };
  for (const type of ["pointerdown", "keydown"]) window.addEventListener(type, follow, { capture: true });
  window.addEventListener("focusin", ({ target }) => {
    if (hand.restMs) hand.restedAt = performance.now() + hand.restMs;
    // The next Enter is for this button, even if it disappears first, as Stop does at the end of an answer.
    else if (hand.isTabbing && (target as Element).matches("button")) hand.restMs = REST_MS;
  });
  window.addEventListener("blur", () => {
    // Only for a dialog of this window. Back from another program, the user means what they press.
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

/** Whether what is typed can be for the chat. In the column, it may be for a table or a page. */
function typingIsFree(): boolean {
  return noDialog() && !cursorIsTaken() && !focusIsInColumn();
}

function goesOnWriting(event: KeyboardEvent): boolean {
  return (
    (event.key === " " || event.key in CARET_MOVES) && !hasCommandKey(event) && !belongsToInputMethod(event)
  );
}

/**
 * The browser types a space where the focus is now. But it gives a key that moves the caret to the element
 * that had the focus before, so the caret is moved here.
 */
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
 * Whether a click elsewhere has taken the cursor from the message box. If the user came to a button by Tab,
 * the next key is for that. `:focus-visible` can't tell the two apart once a script has moved the focus, as
 * after a dialog.
 */
function isLeftByClick(): boolean {
  const focused = document.activeElement;
  return focused === document.body || (!hand.isTabbing && !focused?.closest(HAS_KEYS));
}

/**
 * Many buttons move the focus to a box in which Enter sends. If the user holds the key, or presses it again
 * and again, it is still meant for the button.
 */
function isForButton({ target, repeat, timeStamp }: KeyboardEvent): boolean {
  const { restedAt } = hand;
  if (restedAt === null || !(target as Element).matches("[enterkeyhint=send]")) return false;
  return repeat || timeStamp < restedAt;
}

function stayWithButton({ timeStamp }: KeyboardEvent): void {
  hand.restedAt = timeStamp + REST_MS;
}

/**
 * Whether a key in a panel is meant for a text. A panel's buttons have no use for letters or a paste. A space
 * presses a button, but does nothing to a slider.
 */
function writesOn(event: KeyboardEvent): boolean {
  if (typesText(event) || command("v")(event)) return true;
  const isOnButton = document.activeElement?.matches("button, input:not([type=range])");
  return event.key === " " && !hasCommandKey(event) && (!isOnButton || (!hand.isTabbing && hasWords()));
}

/** Whether the focus is in a popover, but not in one of its text fields. */
function isOverPanel(): boolean {
  const panel = menu.element();
  const focused = document.activeElement;
  return noDialog() && panel?.role === "dialog" && panel.contains(focused) && !focused!.matches(TEXT_FIELD);
}

/**
 * A user who types in front of a text field means that field, whatever they have pressed beside it. The
 * message box gets the words only if the panel has no field: an agent acts on them, even on a password.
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
  writeInChat();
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
