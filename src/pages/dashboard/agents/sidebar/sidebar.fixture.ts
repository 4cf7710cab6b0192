/** What the sidebar's tests put in and look at. */

import { chatRecord } from "../../../../../test/pages/agents/records.ts";
import { frame, person, until } from "../../../../../test/pages/harness.ts";
import type { ChatRecord } from "../../../../common/contract/records/chat.ts";
import type { WorktreeRow } from "../../../../common/contract/records/project.ts";
import { dialog } from "../../../design/dialog.ts";
import { menu } from "../../../design/menu.ts";
import { redraw } from "../model/redraw.ts";

export const MINUTE = 60_000;

/** Its id is its name. */
export function chat(
  name: string,
  minutesAgo: number,
  more: Partial<ChatRecord> & { repoPath?: string } = {},
) {
  const at = Date.now() - minutesAgo * MINUTE;
  return { ...chatRecord({ id: name, agentName: name, createdAt: at, updatedAt: at }), ...more };
}

export function row(name: string, more: Partial<WorktreeRow> = {}): WorktreeRow {
  return {
    id: name,
    name,
    path: `/work/rows/${name}`,
    branchSlug: name,
    repos: [],
    isWorktree: true,
    ...more,
  };
}

/** Finds an element after everything asked for has been drawn. */
export function find<Found extends HTMLElement = HTMLElement>(selector: string): Found {
  redraw.now();
  return document.querySelector<Found>(selector)!;
}

export const chatButton = (chatId: string) => find(`#agentNavList [data-chat-id="${chatId}"]`);
export const projectButton = (spaceId: string) => find(`.agent-space-item[data-space-id="${spaceId}"]`);
export const rowButton = (rowId: string) => find(`[data-worktree-id="${rowId}"]`);
export const messageBox = () => find<HTMLTextAreaElement>("#agentComposerInput");

/** The lines of a list from top to bottom, a heading as "# Heading". */
export function linesOf(listId: "agentSpacesList" | "agentNavList"): string[] {
  return [...find(`#${listId}`).querySelectorAll<HTMLElement>(".agent-nav-line:not([inert])")].map((line) => {
    const name = line.querySelector<HTMLElement>("[data-full]")?.dataset.full ?? line.textContent;
    return line.querySelector("[data-row]") ? name : `# ${name}`;
  });
}

/** The lines of the Projects list, once no fold moves any more. */
export async function restingLines(): Promise<string[]> {
  // A fold shows none of its lines before the clock has moved, which can be after the first frame.
  await frame();
  await frame();
  await until(() => !find('#agentSpacesList .agent-nav-line[style*="opacity"]'));
  return linesOf("agentSpacesList");
}

/** The items of the open menu and its submenu. */
export const menuItems = () => [
  ...document.querySelectorAll<HTMLElement>(".t-menu:not(.is-closing) .t-menu__item"),
];

export async function openMenuOf(line: HTMLElement): Promise<void> {
  await person.click(line, { button: "right" });
  await until(menu.isOpen);
}

/** Waits for an item that begins so and can be picked, and then until the menu has gone. */
export async function pick(label: string): Promise<void> {
  const item = () => menuItems().find((one) => one.textContent.startsWith(label) && !one.ariaDisabled);
  await until(item, `the item ${label}`);
  const open = menu.element();
  await person.click(item()!);
  await until(() => menu.element() !== open);
}

export async function pickFrom(line: HTMLElement, label: string): Promise<void> {
  await openMenuOf(line);
  await pick(label);
}

export const inDialog = (selector = "") => find(`.t-dialog:not(.is-closing) ${selector}`);

export function dialogButton(label: string): HTMLButtonElement {
  return [...inDialog().querySelectorAll("button")].find(({ textContent }) => textContent === label)!;
}

/** Waits for a dialog with that button, and presses it once it can be pressed. */
export async function press(label: string): Promise<void> {
  await until(() => dialog.isOpen() && dialogButton(label)?.disabled === false, `the button ${label}`);
  await person.click(dialogButton(label));
}

/** While `run` lasts, the page's store refuses to write the keys that begin so. */
export async function withStoreRefusing(prefix: string, run: () => unknown): Promise<void> {
  const { setItem } = Storage.prototype;
  Storage.prototype.setItem = function (key, text) {
    if (key.startsWith(prefix)) throw new DOMException("The store is full.", "QuotaExceededError");
    setItem.call(this, key, text);
  };
  try {
    await run();
    await frame();
  } finally {
    Storage.prototype.setItem = setItem;
  }
}
