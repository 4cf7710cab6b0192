/**
 * Tabs that agents and pages open. They come in front only if the user is watching the opener. Otherwise they
 * join the opener's place, behind the tab that is shown. So does what an agent opens while the user writes in
 * the preview.
 */
import type { AgentTab, AgentTabState, Opener } from "../../../../../common/contract/records/preview.ts";
import { normalizeBrowserAddress } from "../../../../../common/rules/preview/address.ts";
import { answerOf } from "../../../../shared/main-answers.ts";
import { placeOfChat } from "../../model/chats/place-on-screen.ts";
import { flashNote } from "../../model/notes.ts";
import { paneForChat } from "../../model/panes.ts";
import { redrawPreview } from "../../model/preview/column.ts";
import { openBehind, openPath } from "./file-tabs.ts";
import { activeTab, addBehind, allTabs, findTab, isShowing, placeKey, selectTab, takeOut } from "./places.ts";
import { browserTab, openUrl } from "./web-tabs.ts";

export async function onOpenUrl({ url, opener, ...from }: { url: string; opener?: string } & Opener) {
  if (!opener && !isOffScreen(from) && !(await isDisturbing(from))) return void openUrl(url);
  const checked = normalizeBrowserAddress(url);
  if (!checked.ok) return;
  const tab = browserTab(checked.url);
  if (!opener) {
    addBehind(tab, placeKeyFor(from));
    return;
  }

  // A page's new tab has the page's cookies, whichever project is on screen.
  const page = findTab(opener);
  if (!page) return;
  tab.partition = page.tab.partition;
  const isWatched = isShowing(opener) || (page.tab.detached && page.key === placeKey());
  addBehind(tab, page.key);
  if (isWatched) selectTab(tab.id);
}

export async function onOpenPath({ path, ...from }: { path: string } & Opener) {
  const isInFront = activeTab()?.path === path;
  if (isOffScreen(from) || (!isInFront && (await isDisturbing(from)))) openBehind(path, placeKeyFor(from));
  else void openPath(path);
}

export function onAgentTab({ id, url, agent: name, chatTitle, chat, place, partition }: AgentTab): void {
  if (findTab(id)) return;
  const agent = { name, chatTitle, chat, busy: true, takenOver: false };
  addBehind({ ...browserTab(url), id, partition, agent, hasPage: true }, placeKeyFor({ chat, place }));
}

export function onAgentState({ id, agent: name, chatTitle, chat, busy, takenOver }: AgentTabState): void {
  const found = findTab(id);
  if (!found) return;
  const { tab, key } = found;
  tab.agent = {
    name: name || tab.agent?.name || "",
    chatTitle: chatTitle || tab.agent?.chatTitle || "",
    chat: chat || tab.agent?.chat || "",
    busy,
    takenOver,
  };
  redrawPreview();
  // A chat that was moved to another worktree takes its agent's tab along.
  const home = placeOfChat(tab.agent.chat)?.key ?? key;
  if (tab.global || home === key) return;
  takeOut([tab], key);
  addBehind(tab, home);
}

/** The tabs that their agents opened are the user's own now. */
export function forgetChats(chatIds: readonly string[]): void {
  for (const tab of allTabs()) if (tab.agent && chatIds.includes(tab.agent.chat)) tab.agent = undefined;
  redrawPreview();
}

export async function changeHands(action: "take-over" | "hand-back"): Promise<void> {
  const tab = activeTab();
  if (!tab) return;
  const answer = await answerOf(window.zpAgent.previewAgentControl({ id: tab.id, action }));
  if (!answer.ok) flashNote(answer.error || "That did not work. Try again.", "error");
}

/** With several chats on screen, the strip is that of the focused one's place. */
function isOffScreen({ chat, place }: Opener): boolean {
  return Boolean(chat && (!paneForChat(chat) || placeKeyFor({ chat, place }) !== placeKey()));
}

/** The user writes in the preview, and what came in front would take the rest of their words. */
async function isDisturbing({ chat }: Opener): Promise<boolean> {
  const field = document.activeElement;
  const tab = activeTab();
  if (!chat || !tab || !field?.closest("#agentPreviewPane") || !field.matches(":read-write")) return false;
  // A page has the keyboard as soon as it is clicked.
  if (!field.closest("#agentPreviewNative") || tab.agent?.takenOver) return true;
  return (await window.zpAgent.previewFilledIn([tab.id]).catch(() => [])).length > 0;
}

function placeKeyFor({ chat, place }: Opener): string {
  return placeOfChat(chat)?.key || place || placeKey();
}
