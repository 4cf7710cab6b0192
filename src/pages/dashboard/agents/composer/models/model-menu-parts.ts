/** What the model menu's two lists, of models and of speeds, are made of. */

import { h } from "../../../../design/elements.ts";
import { iconElement } from "../../../../design/icons.ts";
import { openLayers } from "../../../../design/open-layer.ts";
import { openAgentSettings } from "../../model/settings/agent-settings.ts";
import type { ModelMenu } from "./model-menu-state.ts";

export interface ListRow {
  /** Stays the same across drawings, so that the focus can be restored. */
  focusKey: string;
  name: string;
  note: string;
  isNew?: boolean;
  selected: boolean;
  pick(): void;
}

export function listHead(menu: ModelMenu, title: string): HTMLElement {
  const back = h(
    "button",
    {
      type: "button",
      class: "t-icon-btn t-icon-btn--sm",
      "aria-label": "Back",
      "data-focus": "back",
      click: () => menu.show({ view: "main", query: "" }),
    },
    iconElement("chevron-left", 14),
  );
  const gear = h(
    "button",
    {
      type: "button",
      class: "t-icon-btn t-icon-btn--sm agent-model-gear",
      "aria-label": "Agent settings",
      "data-tip": "Agent settings",
      "data-focus": "settings",
      click: () => leaveFor(openAgentSettings),
    },
    iconElement("settings", 14),
  );
  return h("div", { class: "agent-model-head" }, back, h("span", {}, title), gear);
}

export function leaveFor(openSettings: () => unknown): void {
  openLayers.menu?.close(true);
  openSettings();
}

export function listBox(spoken: string, ...rows: (Node | false)[]): HTMLElement {
  return h("div", { class: "agent-model-rows", role: "listbox", "aria-label": spoken }, ...rows);
}

export function listRow(row: ListRow): HTMLElement {
  const { focusKey, name, note, isNew = false, selected, pick } = row;
  return h(
    "button",
    {
      type: "button",
      class: "agent-model-row",
      role: "option",
      "aria-selected": String(selected),
      "aria-label": [name, isNew && "new", note].filter(Boolean).join(", "),
      "data-focus": focusKey,
      click: pick,
    },
    h("span", { class: "agent-model-row__name" }, name),
    " ",
    isNew && h("span", { class: "agent-model-row__new" }, "New"),
    " ",
    h("span", { class: "agent-model-row__note" }, note),
    h("span", { class: "t-menu__check" }, selected && iconElement("check", 14)),
  );
}

export function rowsIn(holder: Element): HTMLElement[] {
  return [...holder.querySelectorAll<HTMLElement>('[role="option"]')];
}

/** For Down and Up on a row: the row the key leads to. Nothing at either end, and for other keys. */
export function neighbourRow(holder: Element, { key, target }: KeyboardEvent): HTMLElement | undefined {
  const rows = rowsIn(holder);
  const at = rows.indexOf(target as HTMLElement);
  if (at < 0) return undefined;
  if (key === "ArrowDown") return rows[at + 1];
  return key === "ArrowUp" ? rows[at - 1] : undefined;
}

/** Takes the key when it leads somewhere. */
export function moveFocus(event: KeyboardEvent, to: HTMLElement | null | undefined): void {
  if (!to) return;
  event.preventDefault();
  to.focus();
}
