/** The button at the foot of the rail, and its menu: who is signed in, Settings, Help, and the way out. */
import type { AccountUser, AuthStatus, DashboardView } from "../../common/contract/records/app.ts";
import { h } from "../design/elements.ts";
import { type IconName, iconElement } from "../design/icons.ts";
import { leave, stay } from "../design/leave.ts";
import { type Layer, openLayers, setOpenLayer } from "../design/open-layer.ts";
import { readStored, writeStored } from "../shared/page-store.ts";
import { here, onMac } from "../shared/platform-words.ts";
import { showToast } from "../shared/toast.ts";

type User = Partial<Pick<AccountUser, "name" | "email">>;

interface SignOutItem {
  icon: IconName;
  label: string;
  waiting: string;
  failure: string;
}

const LOG_OUT: SignOutItem = {
  icon: "log-out",
  label: "Log out",
  waiting: "Signing out...",
  failure: "Could not sign out. Try again.",
};
/**
 * Shown when the session has lapsed. Signing out then clears what is left of it, and shows the sign-in
 * screen.
 */
const SIGN_IN: SignOutItem = {
  icon: "key",
  label: "Sign in",
  waiting: "Opening...",
  failure: "Could not open sign-in. Try again.",
};

/** The key for the account that the user was last told about. */
const TOLD_KEY = "tamsel_account_told";

export interface AccountMenuParts {
  place: HTMLElement;
  showView(name: DashboardView): void;
  /** The user's first workspace is called after them. */
  setOwnerName(name: string): void;
}

/** The sign-in status is read only once, since every sign-in opens a new dashboard page. */
export async function initProfile({ place, showView, setOwnerName }: AccountMenuParts): Promise<void> {
  const status = await window.zpDash.authStatus().catch(() => null);
  const user: User = (status?.authenticated && status.user) || {};
  if (user.name || user.email) setOwnerName(displayNameFrom(user));
  if (user.email) tellAccount(user.email);

  const go = (view: DashboardView) => () => {
    popup.close();
    showView(view);
  };
  const keys = h("kbd", { "aria-label": onMac() ? "Command comma" : "Control comma" }, here("⌘,"));
  const menu = h(
    "div",
    { class: "t-menu account-menu", role: "dialog", "aria-label": "Account", hidden: true },
    identity(user, status),
    divider(),
    item("settings", go("settings"), itemText("Settings"), keys),
    item("help", go("help"), itemText("Help")),
    ...(status ? [divider(), signOutItem(status.authenticated ? LOG_OUT : SIGN_IN)] : []),
  );
  const tip = { "data-tip": "Account", "data-tip-side": "right" };
  const button = h(
    "button",
    { type: "button", class: "rail-button", "aria-label": "Account", "aria-haspopup": "dialog", ...tip },
    avatar(user),
  );
  const popup = bindPopup(button, menu);
  place.append(h("div", { class: "account" }, button, menu));
}

/**
 * Names the account, once for each. A sign-in in the browser may lead to the account of another person who is
 * signed in there.
 */
function tellAccount(email: string): void {
  if (readStored(TOLD_KEY) === email) return;
  writeStored(TOLD_KEY, email);
  showToast(`Signed in as ${email}. To use another account, log out at the lower left.`);
}

export function initialsFrom({ name = "", email = "" }: User): string {
  const [first = ""] = name.trim() || localPart(email);
  return first.toUpperCase();
}

export function displayNameFrom({ name = "", email = "" }: User): string {
  const [first = "", ...rest] = localPart(email).split(/[._+]/)[0]!;
  return name.trim() || first.toUpperCase() + rest.join("") || "Your account";
}

const localPart = (email: string) => email.split("@")[0]!;

function bindPopup(button: HTMLElement, menu: HTMLElement): { close(): void } {
  const layer: Layer = { element: menu, anchor: button, onKey, close };
  const isOpen = () => openLayers.menu === layer;
  const items = () => [...menu.querySelectorAll<HTMLElement>("button:not([aria-disabled=true])")];
  button.ariaExpanded = "false";

  function open(): void {
    openLayers.menu?.close(true);
    setOpenLayer("menu", layer);
    stay(menu);
    menu.hidden = false;
    button.ariaExpanded = "true";
    items()[0]?.focus();
  }

  function close(): void {
    if (!isOpen()) return;
    openLayers.menu = null;
    button.ariaExpanded = "false";
    if (menu.contains(document.activeElement)) button.focus();
    void leave(menu, { hide: true });
  }

  function onKey(event: KeyboardEvent): void {
    const step = { Tab: event.shiftKey ? -1 : 1, ArrowDown: 1, ArrowUp: -1 }[event.key];
    if (!step && event.key !== "Escape") return;
    event.preventDefault();
    if (!step) {
      close();
      button.focus();
      return;
    }
    const all = items();
    const at = all.findIndex((one) => one.matches(":focus"));
    all.at(at < 0 ? Math.min(step, 0) : (at + step) % all.length)?.focus();
  }

  button.addEventListener("click", () => (isOpen() ? close() : open()));
  window.addEventListener(
    "click",
    (event) => {
      const path = event.composedPath();
      if (!path.includes(button) && !path.includes(menu)) close();
    },
    true,
  );
  return { close };
}

function identity(user: User, status: AuthStatus | null): HTMLElement {
  const withoutSession = status ? "Signed out" : "Account unavailable";
  const line = status?.authenticated ? user.email || "Signed in" : withoutSession;
  return h(
    "div",
    { class: "account-identity" },
    avatar(user),
    h("div", {}, h("strong", {}, displayNameFrom(user)), h("span", { title: line }, line)),
  );
}

function avatar(user: User): HTMLElement {
  return h(
    "span",
    { class: "account-avatar", "aria-hidden": "true" },
    initialsFrom(user) || iconElement("person"),
  );
}

/** After a successful sign-out this page ends, so the item only has to work again after a failure. */
function signOutItem({ icon, label, waiting, failure }: SignOutItem): HTMLElement {
  const text = itemText(label);
  const button = item(icon, signOut, text);

  async function signOut(): Promise<void> {
    if (button.ariaDisabled) return;
    button.ariaDisabled = "true";
    text.textContent = waiting;
    const answer = await window.zpDash.signOut().catch(() => null);
    if (answer?.ok) return;
    button.ariaDisabled = null;
    text.textContent = label;
    showToast(answer?.error || failure, "error");
  }

  return button;
}

function item(icon: IconName, click: () => void, ...content: Node[]): HTMLElement {
  return h(
    "button",
    { type: "button", class: "t-menu__item", click },
    iconElement(icon, 16, "t-menu__icon"),
    ...content,
  );
}

const itemText = (text: string) => h("span", { class: "t-menu__text" }, text);
const divider = () => h("div", { class: "t-menu__sep", role: "separator" });
