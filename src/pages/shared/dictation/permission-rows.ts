/**
 * A row for each permission of dictation. Once the system has decided, its switch gives way to a mark, or to
 * a button that opens the system's settings.
 */
import { h, setText } from "../../design/elements.ts";
import { iconElement } from "../../design/icons.ts";
import { spinnerElement } from "../../design/markup.ts";
import type { DictationPermission, DictationPermissions, PermissionState } from "./permissions.ts";

interface RowTexts extends Partial<Record<PermissionState, string>> {
  title: string;
  allow: string;
  open: string;
}

const TEXTS: Record<DictationPermission, RowTexts> = {
  microphone: {
    title: "Microphone",
    allow: "Allow microphone",
    open: "So Tamsel can hear you while you hold the key.",
    refused: "macOS has the microphone turned off for Tamsel. Turn it on in System Settings.",
  },
  accessibility: {
    title: "Accessibility",
    allow: "Allow Accessibility",
    open: "So Tamsel can type your words where your cursor is.",
    waiting: "Turn on Tamsel in System Settings, then come back.",
  },
};

export const permissionRows = (permissions: DictationPermissions): HTMLElement[] =>
  permissions.needed.map((permission) => permissionRow(permissions, permission));

function permissionRow(permissions: DictationPermissions, permission: DictationPermission): HTMLElement {
  const texts = TEXTS[permission];
  const request = () => permissions.request(permission);
  const line = h("div", { class: "t-set-row__sub" });
  const granted = h("span", { class: "t-badge t-badge--accent" }, iconElement("check", 12), "Allowed");
  const waits = h("span", {}, spinnerElement("sm"));
  const openSettings = h(
    "button",
    { type: "button", class: "t-btn t-btn--sm", click: request },
    "Open settings",
  );
  const allow = h("button", {
    type: "button",
    class: "t-switch",
    role: "switch",
    "aria-label": texts.allow,
    click: request,
  });

  function draw(): void {
    const state = permissions.state(permission);
    const hadFocus = document.activeElement === allow;
    setText(line, texts[state] ?? texts.open);
    granted.hidden = state !== "granted";
    waits.hidden = state !== "waiting" || !texts.waiting;
    openSettings.hidden = state !== "refused";
    allow.hidden = state === "granted" || state === "refused";
    allow.ariaChecked = String(state === "waiting");
    if (hadFocus && state === "refused") openSettings.focus();
  }

  permissions.onChange(draw);
  draw();
  return h(
    "div",
    // A search in Settings that finds the switch "Use dictation" finds these rows too, since the switch asks
    // for them.
    { class: "t-set-row settings-row", "data-search": "use dictation" },
    h("div", { class: "t-set-row__text" }, h("div", { class: "settings-row-title" }, texts.title), line),
    granted,
    waits,
    openSettings,
    allow,
  );
}
