/**
 * The context menu of a text field. It is drawn in the window's own document, over all pages, and never takes the
 * focus: the field keeps its selection, and a page that saves a field when it loses the focus doesn't notice the menu.
 */

import type { EditCommand } from "../chromium/messages.ts";
import type { Point } from "../desktop.ts";
import { h } from "./elements.ts";
import { THEME } from "./theme.ts";

export interface TextMenu {
  /** Opens the menu for a `contextmenu` event on a text field, unless the page has answered the event. */
  offer(event: MouseEvent): void;
}

interface Item {
  command: EditCommand;
  label: string;
  key: string;
  enabled: boolean;
}

interface OpenMenu {
  handleKey(event: KeyboardEvent): void;
  close(): void;
}

const MARGIN = 8;

/** To be called before anything else listens to the keys of `target`: an open menu keeps them to itself. */
export function createTextMenu(target: Window, run: (command: EditCommand) => void): TextMenu {
  let open: OpenMenu | null = null;
  const close = () => {
    open?.close();
    open = null;
  };
  target.addEventListener("keydown", (event) => open?.handleKey(event), true);
  for (const type of ["blur", "resize", "pagehide"]) target.addEventListener(type, close, true);

  return {
    offer(event) {
      const field = event.composedPath()[0];
      if (event.defaultPrevented || !isTextField(field) || field.matches(":disabled")) return;
      event.preventDefault();
      close();
      open = showMenu(field, event, (command) => {
        close();
        if (command) run(command);
      });
    },
  };
}

export function isTextField(element: EventTarget | undefined): element is HTMLElement {
  if (element instanceof HTMLInputElement)
    return /^(text|search|url|tel|email|password|number)$/.test(element.type);
  return (
    element instanceof HTMLTextAreaElement || (element instanceof HTMLElement && element.isContentEditable)
  );
}

function itemGroups(field: HTMLElement): Item[][] {
  const writable = !field.matches("[readonly]");
  const copyable = String(getSelection()) !== "" && !field.matches("[type=password]");
  const hasText = ("value" in field ? field.value : field.textContent) !== "";
  const can = (command: string) => writable && document.queryCommandEnabled(command);
  return [
    [
      { command: "undo", label: "Undo", key: "Z", enabled: can("undo") },
      { command: "redo", label: "Redo", key: "Shift+Z", enabled: can("redo") },
    ],
    [
      { command: "cut", label: "Cut", key: "X", enabled: writable && copyable },
      { command: "copy", label: "Copy", key: "C", enabled: copyable },
      { command: "paste", label: "Paste", key: "V", enabled: writable },
    ],
    [{ command: "selectAll", label: "Select all", key: "A", enabled: hasText }],
  ];
}

function showMenu(field: HTMLElement, event: MouseEvent, finish: (command?: EditCommand) => void): OpenMenu {
  const groups = itemGroups(field);
  const choices = groups.flat().filter((item) => item.enabled);
  const rows = new Map(groups.flat().map((item) => [item, drawRow(item)]));
  const children = groups.flatMap((group) => [h("hr"), ...group.map((item) => rows.get(item)!)]).slice(1);
  const menu = h("div", { role: "menu", ariaLabel: "Edit" }, ...children);
  // The focus stays in the field, so a screen reader is told of the active item in words.
  const spoken = h("div", { role: "status" });
  const cover = h("div", { popover: "manual" }, menu, spoken);
  const layer = h("div", { className: "text-menu" });
  layer.attachShadow({ mode: "open" }).append(h("style", { textContent: STYLES }), cover);
  let active: Item | undefined;

  function activate(item: Item | undefined): void {
    active = item?.enabled ? item : undefined;
    for (const [other, row] of rows) row.classList.toggle("active", other === active);
    spoken.textContent = active?.label ?? "";
  }

  for (const [item, row] of rows) {
    row.onpointermove = () => activate(item);
    row.onclick = () => item.enabled && finish(item.command);
  }
  menu.onpointerleave = () => activate(undefined);
  cover.onmousedown = (press) => {
    press.preventDefault();
    if (press.target === cover) finish();
  };

  // Outside a modal dialog of the same document, the menu would take no clicks.
  const windowDocument = window.top!.document;
  (field.ownerDocument === windowDocument ? field.closest("dialog")! : windowDocument.body).append(layer);
  cover.showPopover();
  place(menu, cover, inWindow(event));
  if (event.button !== 2 && !event.ctrlKey) activate(choices[0]);

  return {
    close: () => layer.remove(),
    handleKey(press) {
      press.preventDefault();
      press.stopImmediatePropagation();
      const { key } = press;
      const at = active ? choices.indexOf(active) : -1;
      const next = { ArrowDown: at + 1, ArrowUp: Math.max(at, 0) - 1, Home: 0, End: -1 }[key];
      if (next !== undefined) activate(choices.at(next % choices.length));
      else if (key === "Escape" || key === "Tab") finish();
      else if (key === "Enter" || key === " ") finish(active?.command);
      else if (key.length === 1) {
        const fromHere = [...choices.slice(at + 1), ...choices];
        activate(fromHere.find(({ label }) => label.startsWith(key.toUpperCase())) ?? active);
      }
    },
  };
}

function drawRow({ label, key, enabled }: Item): HTMLElement {
  const keys = navigator.platform.startsWith("Mac") ? `⌘${key}`.replace("⌘Shift+", "⇧⌘") : `Ctrl+${key}`;
  return h(
    "div",
    { role: "menuitem", ariaDisabled: String(!enabled) },
    label,
    h("kbd", { textContent: keys }),
  );
}

/** A page's frame may be zoomed, and may lie anywhere in the window. */
function inWindow({ clientX, clientY }: MouseEvent): Point {
  const frame = window.frameElement?.getBoundingClientRect();
  if (!frame) return { x: clientX, y: clientY };
  const zoom = frame.width / innerWidth;
  return { x: frame.x + clientX * zoom, y: frame.y + clientY * zoom };
}

/** Below and to the right of the point, or on the other side where there is no room. */
function place(menu: HTMLElement, room: HTMLElement, { x, y }: Point): void {
  const start = (at: number, length: number, limit: number) =>
    `${Math.max(MARGIN, at + length + MARGIN <= limit ? at : at - length)}px`;
  menu.style.left = start(x, menu.offsetWidth, room.offsetWidth);
  menu.style.top = start(y, menu.offsetHeight, room.offsetHeight);
}

const STYLES = `${THEME}
[popover] { width: 100vw; height: 100vh; padding: 0; border: 0; overflow: hidden; background: none; }
[role="menu"] {
  position: absolute;
  box-sizing: border-box;
  width: max-content;
  min-width: 200px;
  padding: 4px;
  border: 1px solid var(--edge);
  border-radius: 6px;
  background: var(--face);
  box-shadow: 0 4px 12px -2px var(--shadow);
  color: var(--text);
  font: 12px / 16px var(--font);
  cursor: default;
  user-select: none;
}
[role="menuitem"] { display: flex; justify-content: space-between; gap: 24px; padding: 8px; border-radius: 4px; }
.active { background: var(--press); }
[aria-disabled="true"] { opacity: 0.5; }
kbd { color: var(--quiet); font: inherit; }
hr { margin: 4px -4px; border: 0; border-top: 1px solid var(--edge); }
[role="status"] { opacity: 0; pointer-events: none; }
`;
