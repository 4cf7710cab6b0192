/** A project whose chats are named by one letter each, the oldest first. */
import { chatRecord, exchange, project } from "../../../../../test/pages/agents/records.ts";
import { bridge, openAgentsView, type Scene } from "../../../../../test/pages/agents/view.ts";
import { frame, person, until } from "../../../../../test/pages/harness.ts";
import type { ChatRecord } from "../../../../common/contract/records/chat.ts";
import { one } from "../../../design/page.fixture.ts";
import { state } from "../model/state.ts";

export const SHOP = project("shop");

export function chatNamed(id: string, more: Partial<ChatRecord> = {}): ChatRecord {
  const messages = exchange(`Question of ${id}`, `Answer of ${id}`);
  return chatRecord({
    id,
    agentName: `Chat ${id}`,
    createdAt: id.charCodeAt(0),
    cwd: SHOP.path,
    messages,
    ...more,
  });
}

export async function openTabs(letters: string, open = letters[0]!, scene: Scene = {}): Promise<void> {
  const chats = [...[...letters].map((id) => chatNamed(id)), ...(scene.chats ?? [])];
  await openAgentsView({ projects: [SHOP], open, ...scene, chats });
}

export const all = (selector: string) => [...document.querySelectorAll<HTMLElement>(selector)];
export const tab = (id: string) => one(`[data-tab-chat="${id}"] > [role=tab]`);

/** The tabs from left to right, the open one in capitals. */
export const strip = () =>
  all(".agent-tab")
    .map(({ dataset, classList }) =>
      classList.contains("active") ? dataset.tabChat!.toUpperCase() : dataset.tabChat,
    )
    .join("");

export const stripBecomes = (wanted: string) => until(() => strip() === wanted, `the tabs ${wanted}`);

export const opens = (id: string) => until(() => state.activeChatId === id, `chat ${id} to open`);

export const menuItems = () => all(".t-menu:not(.is-closing) .t-menu__item");

export async function openTabMenu(id: string): Promise<void> {
  await frame();
  await person.click(tab(id), { button: "right" });
  await until(() => menuItems().length > 0);
}

export async function pickFromMenu(id: string, label: string): Promise<void> {
  await openTabMenu(id);
  await person.click(menuItems().find((item) => item.textContent.startsWith(label))!);
  await until(() => all(".t-menu").length === 0);
}

export const deleted = () => bridge.calls("chatDelete").map(([{ chatId }]) => chatId);
