/** Making web tabs, sending them somewhere, and what the main process says of their pages. */

import type { Point } from "../../../../../common/contract/records/geometry.ts";
import type {
  NativePageState,
  PageCommand,
  TabWindowChange,
} from "../../../../../common/contract/records/preview.ts";
import {
  decoded,
  movedAddress,
  normalizeBrowserAddress,
} from "../../../../../common/rules/preview/address.ts";
import { baseName } from "../../../../../common/rules/preview/file-kinds.ts";
import { LEGACY_PARTITION } from "../../../../../common/rules/projects/agent-place.ts";
import { answerOf } from "../../../../shared/main-answers.ts";
import { flashNote } from "../../model/notes.ts";
import { redrawPreview } from "../../model/preview/column.ts";
import type { PreviewTab } from "../../model/preview/tabs.ts";
import { redraw } from "../../model/redraw.ts";
import { column, writeInChat } from "../column-state.ts";
import {
  addBehind,
  addInFront,
  allTabs,
  findTab,
  isShowing,
  placeKey,
  revealTab,
  selectTab,
  tabInStrip,
} from "./places.ts";

const MOST_LABEL_CHARS = 48;

/** An id that is new, also beside those of an earlier page, whose tab may still be in a window of its own. */
export function newTabId(type: string): string {
  return `${type}:${crypto.randomUUID()}`;
}

export function browserTab(url: string): PreviewTab {
  return { id: newTabId("browser"), type: "browser", label: placeIn(url), url, loading: true };
}

export function newBrowser(): PreviewTab {
  return addInFront({ id: newTabId("browser"), type: "browser", label: "New tab", url: "" });
}

export function openUrl(address: string): PreviewTab | null {
  const checked = normalizeBrowserAddress(address);
  if (checked.ok) return addInFront(browserTab(checked.url));
  flashNote(checked.error, "error");
  return null;
}

export function navigateTab(id: string, address: string): PreviewTab | null {
  const tab = tabInStrip(id);
  const checked = normalizeBrowserAddress(address);
  if (tab?.type !== "browser" || !checked.ok) return null;
  sendTo(tab, checked.url);
  selectTab(id);
  return tab;
}

export function sendTo(tab: PreviewTab, url: string): void {
  Object.assign(tab, { url, loading: true, error: "", pendingServer: "", navigate: !tab.detached });
  if (tab.detached) commandPage(tab, { action: "navigate", url });
  redrawPreview();
}

/** The pages of files that have been moved load from their new place. */
export function followLocalPages(moved: (path: string) => string): void {
  for (const tab of allTabs()) {
    const url = movedAddress(tab.url ?? "", moved);
    if (tab.url && url !== tab.url) sendTo(tab, url);
  }
}

/** After a failure there may be no page to tell, so it is asked for anew. */
export function reloadTab(tab: PreviewTab): void {
  Object.assign(tab, { error: "", retry: true, loading: true });
  redrawPreview();
}

/** A pinned page loads anew, with the cookies of tabs in no project. False for any other tab. */
export function outliveProject(id: string): boolean {
  const tab = findTab(id)?.tab;
  if (!tab?.pinned) return false;
  Object.assign(tab, { partition: LEGACY_PARTITION, detached: false });
  reloadTab(tab);
  return true;
}

export function commandPage({ id }: PreviewTab, command: PageCommand): void {
  window.zpAgent.previewNativeCommand({ id, ...command }).catch(() => {});
}

/** At the user's wish. The page may ask what is to become of what they have filled in, and takes their keys for that. */
export function steerPage(tab: PreviewTab, command: PageCommand): void {
  commandPage(tab, command);
  tab.wantsKeys = true;
  redrawPreview();
}

export function onNativeState({ id, url, title, serverFolder, error, ...flags }: NativePageState): void {
  const tab = findTab(id)?.tab;
  if (!tab) return;
  // News of the page that is being left must not replace the address that is still to be loaded.
  if (url && tab.type === "browser" && !tab.navigate) tab.url = url;
  // Only once a page has loaded is it known to have no title.
  const isUntitled = url && flags.loading === false;
  if (tab.type === "browser") tab.label = labelFrom(title) || (isUntitled ? placeIn(url) : tab.label);
  tab.serverFolder = serverFolder ?? tab.serverFolder;
  for (const flag of ["loading", "canGoBack", "canGoForward"] as const) tab[flag] = flags[flag] ?? tab[flag];
  // A new load, whoever began it, puts an earlier failure behind.
  if (error || flags.loading) tab.error = error;
  if (flags.isOld || flags.loading) tab.isOld = flags.isOld;
  redrawPreview();
}

export function onTabWindow(change: TabWindowChange): void {
  const tab = findTab(change.id)?.tab;
  if (tab) {
    tab.detached = change.open;
    if (!change.open) revealTab(tab.id);
    // All that the column has left is a note, which must not take the chat's room.
    else if (isShowing(tab.id) && !column.open.terminal) writeInChat();
    redrawPreview();
    return;
  }
  // This page was loaded again while the tab was in a window of its own, and no longer knows the tab.
  if (change.open || !normalizeBrowserAddress(change.url).ok) return;
  const { id, url, title, partition, place } = change;
  const made = browserTab(url);
  Object.assign(made, {
    id,
    partition,
    label: labelFrom(title) || made.label,
    loading: false,
    hasPage: true,
  });
  if (place === undefined) addInFront(made);
  else addBehind(made, place || placeKey());
}

export function canPopOut(tab: PreviewTab): boolean {
  return tab.type === "browser" && Boolean(tab.url);
}

/** `at` is the pointer on the screen, for a tab that is dragged out. */
export async function popOut(tab: PreviewTab, at?: Point): Promise<void> {
  // A tab gets its page when it is first drawn.
  selectTab(tab.id);
  redraw.now();
  const answer = await answerOf(window.zpAgent.previewDetach(tab.id, at));
  if (!answer.ok) flashNote(answer.error || "The window could not open. Try again.", "error");
}

export function putBack(tab: PreviewTab): Promise<void> {
  return askWindow(tab, window.zpAgent.previewAttach(tab.id));
}

export function showWindow(tab: PreviewTab): Promise<void> {
  return askWindow(tab, window.zpAgent.previewWindowFocus(tab.id));
}

/** A refusal means that the window closed a moment ago. */
async function askWindow(tab: PreviewTab, call: Promise<{ ok: boolean }>): Promise<void> {
  if ((await answerOf(call)).ok) return;
  tab.detached = false;
  redrawPreview();
}

/** The site of an address, or the name of its file. */
function placeIn(url: string): string {
  const address = URL.parse(url);
  const name =
    address?.protocol === "file:"
      ? baseName(decoded(address.pathname) ?? address.pathname)
      : address?.hostname;
  return name || "Browser";
}

function labelFrom(title = ""): string {
  return title.trim().slice(0, MOST_LABEL_CHARS);
}
