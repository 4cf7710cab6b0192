/** Two projects with a chat each, and what a test needs to see of the column. */
import { chatRecord, exchange, project } from "../../../../../test/pages/agents/records.ts";
import { bridge, openAgentsView, type Scene } from "../../../../../test/pages/agents/view.ts";
import { frame, person, until } from "../../../../../test/pages/harness.ts";
import { menu } from "../../../design/menu.ts";
import { openChat } from "../model/chats/open-chat.ts";
import { element } from "../model/frame.ts";
import { previewColumn } from "../model/preview/column.ts";

export const SHOP = project("shop");
export const BLOG = project("blog");

export const part = <Found extends HTMLElement>(id: string) => element<Found>(id)!;
export const isSeen = (id: string) => element(id)?.checkVisibility({ visibilityProperty: true }) === true;

/** Nothing slides, unless the test asks for it afterwards. */
export async function openShop(scene: Scene = {}, width = 1440): Promise<void> {
  menu.close(true);
  document.documentElement.dataset.motion = "reduced";
  await person.resize(width, 800);
  const messages = exchange("Build the page", "It is done.");
  const chats = [SHOP, BLOG].map(({ name, path }) => ({
    ...chatRecord({ id: name, cwd: path, messages }),
    repoPath: path,
  }));
  await openAgentsView({ projects: [SHOP, BLOG], chats, open: "shop", ...scene });
  await settled();
}

export async function goTo(chatId: "shop" | "blog"): Promise<void> {
  await openChat(chatId);
  await settled();
}

/** Opens `https://a.test/` for "a", and so on. Returns the ids of the tabs. */
export async function openPages(...names: string[]): Promise<string[]> {
  const preview = await previewColumn();
  const ids = [];
  for (const name of names) {
    const { id } = preview.openUrl(`${name}.test`)!;
    await frame();
    bridge.push("onPreviewNativeState", { id, title: name, loading: false });
    ids.push(id);
  }
  await settled();
  return ids;
}

/** Everything asked for has been drawn, and nothing in the column is on its way. */
export async function settled(): Promise<void> {
  const isMoving = () =>
    [part("agentRightCol"), ...part("agentRightCol").children].some((one) => one.getAnimations().length > 0);
  await frame();
  await frame();
  await until(() => !isMoving());
  await frame();
  await frame();
}

/** The labels of a row of tabs, the one in front in brackets. Empty while the row can't be seen. */
export function strip(row = "agentPreviewTabs"): string {
  const tabs = isSeen(row) ? [...part(row).querySelectorAll("[role=tab]")] : [];
  return tabs
    .map((tab) => (tab.ariaSelected === "true" ? `[${tab.textContent}]` : tab.textContent))
    .join(" ");
}

/** A control that can be seen, by its name or its words. */
export function control(name: string): HTMLElement {
  const controls = [...document.querySelectorAll<HTMLElement>("button, summary")];
  const found = controls.findLast(
    (one) => (one.ariaLabel ?? one.textContent) === name && one.checkVisibility(),
  );
  if (!found) throw new Error(`There is no "${name}".`);
  return found;
}

export async function click(name: string): Promise<void> {
  await person.click(control(name));
  await settled();
}

export async function press(keys: string): Promise<void> {
  await person.press(keys);
  await settled();
}

export async function pickForTab(label: string, item: string): Promise<void> {
  await person.click(control(label), { button: "right" });
  await person.click(control(item));
  await until(() => !menu.element() && !document.querySelector(".t-menu"));
  await settled();
}
