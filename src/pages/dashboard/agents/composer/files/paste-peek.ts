/** The pointer resting on a paste's token shows its text, and a double click puts the text in the token's place. */

import { pasteLineCount, tokenNumber } from "../../../../../common/rules/composer/paste-tokens.ts";
import { copyConfirm } from "../../../../design/copy-button.ts";
import { h } from "../../../../design/elements.ts";
import { menu } from "../../../../design/menu.ts";
import { placeInWindow } from "../../../../design/placement.ts";
import { copyText } from "../../../../shared/clipboard.ts";
import { messageBox, readComposer } from "../../model/chats/message-box.ts";
import { ownState } from "../../model/own-state.ts";
import type { Pane } from "../../model/panes.ts";
import type { HeldPaste } from "../../model/work/unsent.ts";
import { rowsOf } from "../editing/mirror.ts";
import { expandToken, rangeOf } from "./held-pastes.ts";

const OPEN_MS = 400;
/** Enough to cross from the token to the popover. */
const LEAVE_MS = 200;
const MAX_LINES = 400;
const MAX_CHARS = 40_000;
const GAP = 8;

interface Hit {
  held: HeldPaste;
  rows: DOMRect[];
}

const peek = ownState(() => ({
  open: null as { held: HeldPaste; popover: HTMLElement } | null,
  pending: null as HeldPaste | null,
  openTimer: 0,
  closeTimer: 0,
}));

export function bindPastePeek(pane: Pane): void {
  const box = messageBox(pane);
  // The browser tells of the pointer once a frame at most.
  box.addEventListener("pointermove", (event) => hover(pane, hitAt(pane, event)));
  box.addEventListener("pointerleave", () => hover(pane, undefined));
  for (const type of ["input", "scroll"]) box.addEventListener(type, closePeek);
  box.addEventListener("dblclick", (event) => {
    const hit = hitAt(pane, event);
    if (hit) showInField(pane, hit.held);
  });
}

function hitAt(pane: Pane, { clientX: x, clientY: y }: MouseEvent): Hit | undefined {
  const pastes = readComposer(pane).pastes.filter((held) => rangeOf(pane, held)[0] >= 0);
  if (pastes.length === 0) return undefined;
  const ranges = pastes.map((held) => rangeOf(pane, held));
  return rowsOf(messageBox(pane), ranges)
    .map((rows, at) => ({ held: pastes[at]!, rows }))
    .find(({ rows }) =>
      rows.some((row) => x >= row.left && x <= row.right && y >= row.top && y <= row.bottom),
    );
}

function hover(pane: Pane, hit: Hit | undefined): void {
  messageBox(pane).classList.toggle("is-over-token", hit !== undefined);
  if (hit && hit.held === peek.pending) return;
  clearTimeout(peek.openTimer);
  peek.pending = null;
  if (!hit) closeSoon();
  else if (hit.held === peek.open?.held) clearTimeout(peek.closeTimer);
  else {
    peek.pending = hit.held;
    peek.openTimer = window.setTimeout(() => openPeek(pane, hit), OPEN_MS);
  }
}

function closeSoon(): void {
  clearTimeout(peek.closeTimer);
  if (peek.open) peek.closeTimer = window.setTimeout(closePopover, LEAVE_MS);
}

function closePeek(): void {
  clearTimeout(peek.openTimer);
  peek.pending = null;
  closePopover();
}

function closePopover(): void {
  clearTimeout(peek.closeTimer);
  if (peek.open && menu.element() === peek.open.popover) menu.close();
}

function openPeek(pane: Pane, { held, rows }: Hit): void {
  closePeek();
  if (menu.isOpen() || !readComposer(pane).pastes.includes(held)) return;
  const box = messageBox(pane);
  const hadFocus = document.activeElement === box;
  const title = `Pasted text #${tokenNumber(held.token)}`;
  const onClose = () => {
    peek.open = null;
  };
  const popover = menu.open({
    content: peekContent(pane, held, title),
    className: "t-menu--panel agent-peek",
    onClose,
  });
  peek.open = { held, popover };
  popover.ariaLabel = title;
  placeOver(popover, rows[0]!);
  popover.addEventListener("pointerenter", () => clearTimeout(peek.closeTimer));
  popover.addEventListener("pointerleave", closeSoon);
  if (hadFocus) box.focus({ preventScroll: true });
}

function peekContent(pane: Pane, held: HeldPaste, title: string): HTMLElement {
  const { text } = held;
  const shown = text.slice(0, MAX_CHARS).split("\n").slice(0, MAX_LINES).join("\n");
  const lines = pasteLineCount(text);
  const count = (amount: number, unit: string) => `${amount.toLocaleString("en-US")} ${unit}`;
  const size = `${lines > 1 ? `${count(lines, "lines")}, ` : ""}${count(text.length, "characters")}`;
  const button = (click: () => unknown, ...content: (Node | string)[]) =>
    h("button", { type: "button", class: "t-btn t-btn--sm", click }, ...content);
  const copy: HTMLElement = button(
    async () => (await copyText(text)) && copyConfirm(copy),
    h("span", { class: "agent-peek__copy" }, "Copy"),
    h("span", { class: "agent-peek__copied" }, "Copied"),
  );
  return h(
    "div",
    { class: "agent-peek__body" },
    h("div", { class: "agent-peek__head" }, h("strong", {}, title), size),
    h("pre", { tabindex: 0 }, shown),
    shown.length < text.length && h("div", {}, "Showing the start. Show in text field to see all of it."),
    h(
      "div",
      { class: "agent-peek__buttons" },
      button(() => showInField(pane, held), "Show in text field"),
      copy,
    ),
  );
}

function placeOver(popover: HTMLElement, row: DOMRect): void {
  const above = row.top - GAP - popover.offsetHeight;
  const left = Math.max(GAP, Math.min(row.left, innerWidth - GAP - popover.offsetWidth));
  placeInWindow(popover, { left, top: above < GAP ? row.bottom + GAP : above });
  popover.style.setProperty("--origin", `${above < GAP ? "top" : "bottom"} left`);
}

function showInField(pane: Pane, held: HeldPaste): void {
  closePeek();
  messageBox(pane).focus({ preventScroll: true });
  expandToken(pane, held);
}
