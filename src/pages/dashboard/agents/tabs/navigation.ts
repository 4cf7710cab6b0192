/** Reaching a tab without pointing at it: by its number, or as the neighbour of the open one. */

import {
  actionFor,
  fromKey,
  fromMouse,
  type Recorded,
} from "../../../../common/rules/chats/chat-navigation.ts";
import { menu } from "../../../design/menu.ts";
import { readNavigation } from "../../../shared/chat-navigation.ts";
import { strokeHere } from "../../../shared/key-presses.ts";
import { here, onMac } from "../../../shared/platform-words.ts";
import { stripChatIds } from "../model/chats/close-tabs.ts";
import { setActiveChat } from "../model/chats/open-chat.ts";
import { viewIsShown } from "../model/frame.ts";
import { switchingIsBlocked } from "../model/popups.ts";
import { state } from "../model/state.ts";
import type { ViewPart } from "../model/view-part.ts";
import { followArrowKeys } from "./arrow-keys.ts";

/** This digit is the last tab, however many there are. */
const LAST = 9;

export const mouseNavigation: ViewPart = {
  start() {
    for (const type of ["mousedown", "mouseup", "auxclick"] as const)
      window.addEventListener(type, onButton, { capture: true });
    if (onMac()) followArrowKeys();
  },
};

export function tabForKey(event: KeyboardEvent): string | undefined {
  const { key, control, meta, alt } = strokeHere(event);
  // With Shift, a Mac takes a picture of the screen.
  if (!(meta || control) || event.shiftKey || alt) return undefined;
  // Without Num Lock, the number pad writes no digits.
  const digit = Number(/^Numpad([1-9])$/.exec(event.code)?.[1] ?? /^[1-9]$/.exec(key)?.[0]);
  return digit ? stripChatIds().at(digit === LAST ? -1 : digit - 1) : undefined;
}

export function openTabForKey(event: KeyboardEvent): Promise<void> {
  return setActiveChat(tabForKey(event)!);
}

/** Empty for a tab that no digit reaches. */
export function tabShortcut(at: number, count: number): string {
  if (at < LAST - 1) return here(`⌘${at + 1}`);
  return at === count - 1 ? here(`⌘${LAST}`) : "";
}

export function isNavigationKey(event: KeyboardEvent): boolean {
  return stepFor(fromKey(event)) !== 0;
}

export function navigateByKey(event: KeyboardEvent): void {
  openNeighbour(stepFor(fromKey(event)));
}

/**
 * A bound button does nothing else, such as going back in the page's history. It acts when it is let go. Over a web page
 * it belongs to that page.
 */
function onButton(event: MouseEvent): void {
  if ((event.target as Element).closest(".web-view")) return;
  const step = stepFor(fromMouse(event));
  if (!step || event.defaultPrevented || !viewIsShown() || switchingIsBlocked()) return;
  event.preventDefault();
  event.stopImmediatePropagation();
  if (event.type === "mouseup") openNeighbour(step);
}

function stepFor(input: Recorded): number {
  const action = "binding" in input && actionFor(readNavigation(), input);
  return action ? { previous: -1, next: 1 }[action] : 0;
}

function openNeighbour(step: number): void {
  const strip = stripChatIds();
  const at = strip.indexOf(state.activeChatId ?? "");
  if (at < 0 || strip.length < 2) return;
  menu.close();
  void setActiveChat(strip.at((at + step) % strip.length)!);
}
