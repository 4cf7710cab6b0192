/** What the sidebar's tests put in and look at. */

import { chatRecord } from "../../../../test/pages/agents/records.ts";
import { frame } from "../../../../test/pages/harness.ts";
import type { ChatRecord } from "../../../contract/records/chat.ts";
import type { WorktreeRow } from "../../../contract/records/project.ts";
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

/** With what was asked for drawn. */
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
  return [...find(`#${listId}`).querySelectorAll<HTMLElement>(".agent-nav-line")].map((line) => {
    const name = line.querySelector<HTMLElement>("[data-full]")?.dataset.full ?? line.textContent;
    return line.querySelector("[data-row]") ? name : `# ${name}`;
  });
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
