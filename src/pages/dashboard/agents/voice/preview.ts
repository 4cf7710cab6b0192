/** The preview column: its tabs by name and address, never what they show. */
import type { Answer } from "../../../../common/contract/answers.ts";
import { normalizeBrowserAddress } from "../../../../common/rules/preview/address.ts";
import { answerOf } from "../../../shared/main-answers.ts";
import { addressOf, findChat } from "../model/chats/listed-chats.ts";
import { showScreen } from "../model/other-screens.ts";
import { previewColumn } from "../model/preview/column.ts";
import type { PreviewTab } from "../model/preview/tabs.ts";
import { announce } from "../model/view-events.ts";
import { column, isCoveringChat, setOpen, showColumn, toggleExpanded } from "../preview/column-state.ts";
import { places } from "../preview/tabs/places.ts";
import { openChat } from "./chats.ts";
import { chatName, NO_PROJECT_FOLDER } from "./reading-chats.ts";

const ERROR_CHARS = 160;

export interface HostPreview {
  open: boolean;
  expanded: boolean;
  tabs: ReturnType<typeof describeTab>[];
}

export function preview(): HostPreview {
  const { open } = column;
  const isExpanded = open.preview && isCoveringChat();
  return { open: open.preview, expanded: isExpanded, tabs: places.strip.tabs.map(describeTab) };
}

function describeTab(tab: PreviewTab) {
  return {
    id: tab.id,
    name: tab.label,
    kind: tab.type,
    address: withoutQuery(tab.url),
    active: tab.id === places.strip.activeId,
    loading: tab.loading === true,
    error: (tab.error ?? "").slice(0, ERROR_CHARS),
    openedBy: tab.agent ? chatName(tab.agent.chat) || tab.agent.name : "",
  };
}

/** A query may hold a session or a search, and an address a password. */
function withoutQuery(address = ""): string {
  const url = URL.parse(address);
  return url ? `${url.protocol}//${url.host}${url.pathname}` : "";
}

export async function previewDo(action: string, address = ""): Promise<Answer<HostPreview>> {
  const acts = {
    open: async () => (await previewColumn()).openUrl(address),
    close: () => setOpen("preview", false),
    expand: () => isCoveringChat() || toggleExpanded(),
    shrink: () => isCoveringChat() && toggleExpanded(),
    show: showPreview,
  };
  if (!Object.hasOwn(acts, action)) return { ok: false, error: `Unknown preview action ${action}.` };
  if (action === "open") {
    if (!address.trim()) return { ok: false, error: "No address given." };
    const checked = normalizeBrowserAddress(address);
    if (!checked.ok) return checked;
  }
  void showScreen("agents");
  await acts[action as keyof typeof acts]();
  return { ok: true, ...preview() };
}

async function showPreview(): Promise<void> {
  const panel = await previewColumn();
  if (places.strip.tabs.length === 0) panel.newBrowser();
  setOpen("preview", true);
  showColumn();
}

export async function browserDo(action: string, id = ""): Promise<Answer<HostPreview>> {
  void showScreen("agents");
  const panel = await previewColumn();
  if (action === "new") panel.newBrowser();
  else if (action === "select") panel.selectTab(id);
  else if (action === "close") panel.closeTab(id);
  else return { ok: false, error: `Unknown tab action ${action}.` };
  return { ok: true, ...preview() };
}

export async function openFile(path: string): Promise<{ ok: boolean }> {
  void showScreen("agents");
  return { ok: (await (await previewColumn()).openPath(path)) !== null };
}

/** What the chat made, by name and kind. */
export async function artifacts(chatId: string) {
  const address = findChat(chatId) && addressOf(chatId);
  if (!address?.repoPath) return NO_PROJECT_FOLDER;
  const answer = await answerOf(window.zpAgent.chatArtifacts(address));
  if (!answer.ok) return { ok: false, error: answer.error || "Could not list what it made." } as const;
  const items = answer.items.map((item) => ({
    name: item.name,
    kind: item.kind,
    group: item.group,
    type: item.type,
    where: "where" in item ? item.where : "",
    path: "path" in item ? item.path : "",
  }));
  return { ok: true, items } as const;
}

export async function showArtifacts(chatId: string): Promise<Answer> {
  const opened = await openChat(chatId);
  if (opened.ok) announce({ kind: "artifacts-asked", chatId, highlightId: "" });
  return opened;
}
