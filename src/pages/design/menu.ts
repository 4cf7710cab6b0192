/** One menu at a time: actions under a button, choices over one, a context menu at the pointer, or a popover. */
import type { Point } from "../../common/contract/records/geometry.ts";
import { h } from "./elements.ts";
import { cycleFocus } from "./focus-stops.ts";
import { type IconName, iconElement } from "./icons.ts";
import { type Content, classNames, contentNode } from "./markup-text.ts";
import { type MenuControls, menuKeys } from "./menu-keys.ts";
import { type MenuPlacement, placeAtAnchor, placeAtPoint, placeBeside } from "./menu-placement.ts";
import { after, wait } from "./motion.ts";
import { type Layer, openLayers, setOpenLayer } from "./open-layer.ts";
import { tooltips } from "./tooltips.ts";

export interface MenuAction {
  label: string;
  /** A second, quieter line. */
  sub?: string | undefined;
  icon?: IconName | undefined;
  kbd?: string | undefined;
  /**
   * Set to true or false, it makes the item one of several choices. Its check mark then takes the icon's
   * place.
   */
  checked?: boolean | undefined;
  danger?: boolean | undefined;
  disabled?: boolean | undefined;
  /** Why it is disabled. */
  tip?: string | undefined;
  /** Opens beside the item. `label` is its name for a screen reader. */
  submenu?: { label: string; items: MenuItem[] } | undefined;
  /** Replaces this item once it resolves, for what has to be looked up while the menu is open already. */
  later?: Promise<MenuAction> | undefined;
  /** Runs after the menu has closed. */
  act?: ((item: MenuAction) => unknown) | undefined;
  analyticsId?: string | undefined;
}

interface MenuHeading {
  /** A heading is shown in capitals, a "sentence" as it is written, since it may contain names. */
  header: true | "sentence";
  label: string;
}

export type MenuItem = "-" | MenuHeading | MenuAction;

export interface MenuOptions {
  anchor?: HTMLElement | undefined;
  /** In window coordinates. It places the menu even when there is an anchor. */
  point?: Point | undefined;
  items?: MenuItem[];
  /** What a popover shows in place of items. */
  content?: Content;
  placement?: MenuPlacement;
  className?: string;
  /** Highlights an item at once: for a click that came from the keyboard (`event.detail === 0`). */
  keyboard?: boolean;
  onPick?: (item: MenuAction) => unknown;
  onClose?: () => unknown;
}

/** The menu itself, or a submenu of it. */
interface Level {
  element: HTMLElement;
  controls: MenuControls;
  onKey: Layer["onKey"];
  /** Whether the target is this level's element or its submenu's. */
  holds(target: EventTarget): boolean;
  closeSubmenu(): void;
}

/** What all levels of one menu share. */
interface Whole extends Pick<MenuOptions, "onPick"> {
  signal: AbortSignal;
  close(): void;
}

const FLASH_MS = 55;
const CLOSING_MS = 180;

export const menu = {
  open,
  close: (instant = false): void => openLayers.menu?.close(instant),
  /** For a click on the anchor: opens its menu, or closes it if it is open. */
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
  const listening = new AbortController();
  const { signal } = listening;
  const top = createLevel(options, { signal, close: () => layer.close(), onPick: options.onPick });
  const { element, controls } = top;
  const place = () => {
    if (point) placeAtPoint(element, point);
    else if (anchor) placeAtAnchor(element, anchor, placement);
  };
  place();
  window.addEventListener("resize", place, { signal });

  const layer = claimLayer(top, options, listening);
  // A press on the anchor is left to the anchor's own click, which toggles.
  const closeFromOutside = (event: Event) => {
    if (!event.composedPath().some((target) => target === anchor || top.holds(target))) layer.close();
  };
  document.addEventListener("pointerdown", closeFromOutside, { capture: true, signal });
  element.focus({ preventScroll: true });
  const checked = controls.rows.findIndex((row) => row.ariaChecked === "true");
  controls.rows[checked]?.scrollIntoView({ block: "nearest" });
  if (options.keyboard) controls.highlight(Math.max(checked, 0));
  return element;
}

function claimLayer(
  { element, onKey, closeSubmenu }: Level,
  { anchor, onClose }: MenuOptions,
  listening: AbortController,
): Layer {
  const focusHome = anchor ?? document.activeElement;
  const layer: Layer = {
    element,
    anchor,
    onKey,
    close(instant) {
      if (openLayers.menu !== layer) return;
      openLayers.menu = null;
      closeSubmenu();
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

function createLevel(options: MenuOptions, whole: Whole): Level {
  const { signal } = whole;
  const { element, actions } = build(options);
  const enabledRows = () => [...element.querySelectorAll<HTMLElement>(".t-menu__item")].filter(isEnabled);
  const isEnabled = (row: HTMLElement) => actions.has(row) && !actions.get(row)?.disabled;
  const rows = enabledRows();
  let active: HTMLElement | undefined;
  let sub: (Level & { row: HTMLElement }) | undefined;
  /** Set while a picked row still blinks. Ends the pick at once. */
  let finish: (() => void) | undefined;
  document.body.append(element);

  function highlight(index: number): void {
    if (finish) return;
    active?.classList.remove("is-active");
    active = rows[index];
    active?.classList.add("is-active");
    element.ariaActiveDescendantElement = active ?? null;
    if (active && active !== sub?.row) closeSubmenu();
  }

  async function pick(index: number): Promise<void> {
    const row = rows[index];
    const action = row && actions.get(row);
    if (finish || !action) return;
    highlight(index);
    if (action.submenu) return enterSubmenu();
    let isDone = false;
    finish = () => {
      if (isDone) return;
      isDone = true;
      whole.close();
      whole.onPick?.(action);
      action.act?.(action);
    };
    row.classList.add("is-blink");
    await wait(FLASH_MS);
    row.classList.remove("is-blink");
    await wait(FLASH_MS);
    finish();
  }

  /** Opens the submenu of the highlighted row, if it has one. */
  function openSubmenu(): void {
    const submenu = active && actions.get(active)?.submenu;
    if (sub || !active || !submenu) return;
    sub = { ...createLevel({ items: submenu.items }, whole), row: active };
    sub.element.ariaLabel = submenu.label;
    active.ariaExpanded = "true";
    placeBeside(sub.element, active);
  }

  function enterSubmenu(): void {
    openSubmenu();
    sub?.element.focus({ preventScroll: true });
    sub?.controls.highlight(0);
  }

  function closeSubmenu(): void {
    if (!sub) return;
    if (sub.element.matches(":focus-within")) element.focus({ preventScroll: true });
    sub.row.ariaExpanded = "false";
    sub.element.remove();
    sub = undefined;
  }

  function replace(row: HTMLElement, action: MenuAction): void {
    const fresh = actionRow(action);
    row.replaceWith(fresh);
    actions.set(fresh, action);
    rows.splice(0, rows.length, ...enabledRows());
    if (row === active) highlight(rows.indexOf(fresh));
  }

  const controls = { rows, active: () => rows.indexOf(active!), highlight, pick, close: whole.close };
  const ownKeys = menuKeys(controls);

  function onKey(event: KeyboardEvent): void {
    // A letter that is typed while the picked row still blinks is meant for the page behind the menu.
    if (finish && event.key.length === 1) {
      finish();
      return;
    }
    // A popover has controls in the place of rows.
    if (rows.length === 0 && event.key === "Tab") cycleFocus(event, element);
    const inside = sub?.element.matches(":focus-within") ? sub : undefined;
    const crosses = rows.length > 0 && event.key === (inside ? "ArrowLeft" : "ArrowRight");
    if (crosses) event.preventDefault();
    if (!crosses) (inside?.onKey ?? ownKeys)(event);
    else if (inside) closeSubmenu();
    else enterSubmenu();
  }

  const rowAt = (event: Event) => rows.findIndex((row) => event.composedPath().includes(row));
  function follow(event: Event): void {
    const index = rowAt(event);
    if (index < 0) return;
    highlight(index);
    openSubmenu();
  }
  element.addEventListener("pointermove", follow, { signal });
  element.addEventListener("pointerleave", () => sub || highlight(-1), { signal });
  element.addEventListener("click", (event) => pick(rowAt(event)), { signal });
  for (const [row, { later }] of actions)
    void later?.then((action) => signal.aborted || replace(row, action));

  return {
    element,
    controls,
    onKey,
    closeSubmenu,
    holds: (target) => target === element || target === sub?.element,
  };
}

/** Returns the menu, and its rows with the item of each. */
function build({ items, content, className }: MenuOptions) {
  const role = items ? "menu" : "dialog";
  const element = h("div", { class: classNames("t-menu", className), role, tabindex: -1 });
  const actions = new Map<HTMLElement, MenuAction>();
  if (content) element.append(contentNode(content));
  for (const item of items ?? []) {
    if (item === "-") element.append(h("div", { class: "t-menu__sep", role: "separator" }));
    else if ("header" in item) element.append(heading(item));
    else actions.set(element.appendChild(actionRow(item)), item);
  }
  return { element, actions };
}

function heading({ header, label }: MenuHeading): HTMLElement {
  return h("div", { class: classNames("t-menu__label", header === "sentence" && "is-sentence") }, label);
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
      "aria-haspopup": item.submenu && "menu",
      "aria-expanded": item.submenu && "false",
      title: item.tip,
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
    item.submenu && iconElement("chevron-right", 12),
  );
}

function leadingSlot({ checked, icon }: MenuAction): HTMLElement | undefined {
  if (checked !== undefined)
    return h("span", { class: "t-menu__check" }, checked && iconElement("check", 14));
  return icon && h("span", { class: "t-menu__check t-menu__icon" }, iconElement(icon, 14));
}
