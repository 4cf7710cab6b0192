/** One menu at a time: actions under a button, choices over one, a context menu at the pointer, or a popover. */
import type { Point } from "../contract/records/geometry.ts";
import { h } from "./elements.ts";
import { type IconName, iconElement } from "./icons.ts";
import { type Content, classNames, contentNode } from "./markup-text.ts";
import { type MenuControls, menuKeys } from "./menu-keys.ts";
import { type MenuPlacement, placeAtAnchor, placeAtPoint } from "./menu-placement.ts";
import { after, wait } from "./motion.ts";
import { type Layer, openLayers, setOpenLayer } from "./open-layer.ts";
import { tooltips } from "./tooltips.ts";

export interface MenuAction {
  label: string;
  /** A second, quieter line. */
  sub?: string | undefined;
  icon?: IconName | undefined;
  kbd?: string | undefined;
  /** Given either way, it makes the item one of several choices, and takes the icon's place. */
  checked?: boolean | undefined;
  danger?: boolean | undefined;
  disabled?: boolean | undefined;
  /** Runs after the menu has closed. */
  act?: ((item: MenuAction) => unknown) | undefined;
  analyticsId?: string | undefined;
}

export type MenuItem = "-" | { header: true; label: string } | MenuAction;

export interface MenuOptions {
  anchor?: HTMLElement | undefined;
  /** In window coordinates. It places the menu even when there is an anchor. */
  point?: Point | undefined;
  items?: MenuItem[];
  /** In place of items, for a popover. */
  content?: Content;
  placement?: MenuPlacement;
  className?: string;
  /** Highlights an item at once: for a click that came from the keyboard (`event.detail === 0`). */
  keyboard?: boolean;
  onPick?: (item: MenuAction) => unknown;
  onClose?: () => unknown;
}

const FLASH_MS = 55;
const CLOSING_MS = 180;

export const menu = {
  open,
  close: (instant = false): void => openLayers.menu?.close(instant),
  /** For an anchor's click: the first opens, the second closes. */
  toggle<Opened>(anchor: HTMLElement, opening: () => Opened): Opened | null {
    if (openLayers.menu?.anchor !== anchor) return opening();
    menu.close();
    return null;
  },
  isOpen: (): boolean => openLayers.menu !== null,
  element: (): HTMLElement | null => openLayers.menu?.element ?? null,
};

function open(options: MenuOptions): HTMLElement {
  menu.close(true);
  tooltips.hide();
  const { anchor, point, placement = "bottom-start" } = options;
  const { element, actions } = build(options);
  document.body.append(element);
  if (point) placeAtPoint(element, point);
  else if (anchor) placeAtAnchor(element, anchor, placement);

  const listening = new AbortController();
  const layer = claimLayer(element, options, listening, (event) => onKey(event));
  const controls = createControls(layer, actions, options);
  const onKey = menuKeys(controls);
  listen(layer, controls, listening.signal);
  element.focus({ preventScroll: true });
  const checked = controls.rows.findIndex((row) => row.ariaChecked === "true");
  controls.rows[checked]?.scrollIntoView({ block: "nearest" });
  if (options.keyboard) controls.highlight(Math.max(checked, 0));
  return element;
}

function claimLayer(
  element: HTMLElement,
  { anchor, onClose }: MenuOptions,
  listening: AbortController,
  onKey: Layer["onKey"],
): Layer {
  const focusHome = anchor ?? document.activeElement;
  const layer: Layer = {
    element,
    anchor,
    onKey,
    close(instant) {
      if (openLayers.menu !== layer) return;
      openLayers.menu = null;
      listening.abort();
      anchor?.setAttribute("aria-expanded", "false");
      const hadFocus = element.contains(document.activeElement);
      if (instant) element.remove();
      else fadeOut(element);
      if (hadFocus && focusHome instanceof HTMLElement) focusHome.focus({ preventScroll: true });
      onClose?.();
    },
  };
  setOpenLayer("menu", layer);
  anchor?.setAttribute("aria-expanded", "true");
  return layer;
}

function fadeOut(element: HTMLElement): void {
  element.classList.add("is-closing");
  after(CLOSING_MS, () => element.remove());
}

function createControls(
  layer: Layer,
  actions: Map<HTMLElement, MenuAction>,
  { onPick }: MenuOptions,
): MenuControls {
  const rows = [...actions.keys()];
  let active = -1;
  let picking = false;

  function highlight(index: number): void {
    if (picking) return;
    rows[active]?.classList.remove("is-active");
    active = index;
    rows[index]?.classList.add("is-active");
    layer.element.ariaActiveDescendantElement = rows[index] ?? null;
  }

  async function pick(index: number): Promise<void> {
    const row = rows[index];
    const action = row && actions.get(row);
    if (picking || !action) return;
    highlight(index);
    picking = true;
    row.classList.add("is-blink");
    await wait(FLASH_MS);
    row.classList.remove("is-blink");
    await wait(FLASH_MS);
    layer.close();
    onPick?.(action);
    action.act?.(action);
  }

  return { rows, active: () => active, highlight, pick, close: () => layer.close() };
}

function listen({ element, anchor }: Layer, controls: MenuControls, signal: AbortSignal): void {
  const rowAt = (event: Event) => controls.rows.findIndex((row) => event.composedPath().includes(row));
  const follow = (event: Event) => {
    const index = rowAt(event);
    if (index >= 0) controls.highlight(index);
  };
  // A press on the anchor is left to the anchor's own click, which toggles.
  const closeFromOutside = (event: Event) => {
    if (!event.composedPath().some((target) => target === element || target === anchor)) controls.close();
  };
  element.addEventListener("pointermove", follow, { signal });
  element.addEventListener("pointerleave", () => controls.highlight(-1), { signal });
  element.addEventListener("click", (event) => controls.pick(rowAt(event)), { signal });
  document.addEventListener("pointerdown", closeFromOutside, { capture: true, signal });
}

/** Returns the menu, and its enabled rows with the item of each. */
function build({ items, content, className }: MenuOptions) {
  const role = items ? "menu" : "dialog";
  const element = h("div", { class: classNames("t-menu", className), role, tabindex: -1 });
  const actions = new Map<HTMLElement, MenuAction>();
  if (content) element.append(contentNode(content));
  for (const item of items ?? []) {
    if (item === "-") element.append(h("div", { class: "t-menu__sep", role: "separator" }));
    else if ("header" in item) element.append(h("div", { class: "t-menu__label" }, item.label));
    else {
      const row = element.appendChild(actionRow(item));
      if (!item.disabled) actions.set(row, item);
    }
  }
  return { element, actions };
}

function actionRow(item: MenuAction): HTMLElement {
  const isChoice = item.checked !== undefined;
  return h(
    "button",
    {
      type: "button",
      class: classNames("t-menu__item", item.danger && "is-danger"),
      role: isChoice ? "menuitemradio" : "menuitem",
      tabindex: -1,
      "aria-checked": isChoice && String(item.checked),
      "aria-disabled": item.disabled && "true",
      "data-analytics-id": item.analyticsId,
    },
    leadingSlot(item),
    h(
      "span",
      { class: "t-menu__text" },
      item.label,
      item.sub && h("span", { class: "t-menu__sub" }, item.sub),
    ),
    item.kbd && h("kbd", {}, item.kbd),
  );
}

function leadingSlot({ checked, icon }: MenuAction): HTMLElement | undefined {
  if (checked !== undefined)
    return h("span", { class: "t-menu__check" }, checked && iconElement("check", 14));
  return icon && h("span", { class: "t-menu__check t-menu__icon" }, iconElement(icon, 14));
}
