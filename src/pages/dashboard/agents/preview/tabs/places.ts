/** Each place has its own tabs. Those of a place that is not on screen are put away, and their pages go on running. */
import { movedAddress } from "../../../../../common/rules/preview/address.ts";
import type { ClosedTabRecord } from "../../../../../common/rules/preview/closed-tabs.ts";
import { type Place, switchPlace } from "../../../../../common/rules/projects/agent-place.ts";
import { placeOnScreen } from "../../model/chats/place-on-screen.ts";
import { ownState } from "../../model/own-state.ts";
import { isSplit } from "../../model/panes.ts";
import { redrawPreview } from "../../model/preview/column.ts";
import type { PreviewTab, TabEditor } from "../../model/preview/tabs.ts";
import { forgetEdit, moveKeptEdits } from "../../model/preview/unsaved-edits.ts";
import { column, isCompact, setOpen, showChat, showColumn } from "../column-state.ts";

export interface PreviewPlaceState {
  /** In the strip's order, the pinned ones first. */
  tabs: PreviewTab[];
  activeId: string;
  closedTabs: ClosedTabRecord<TabEditor>[];
  /** Whether the panel was open on the place when it was put away. */
  open: boolean;
}

const emptyPlace = (): PreviewPlaceState => ({ tabs: [], activeId: "", closedTabs: [], open: false });

export const places = ownState(() => ({
  onScreen: null as Place | null,
  /** The state of the place on screen. The book holds those of all others. */
  strip: emptyPlace(),
  book: new Map<string, PreviewPlaceState>(),
  /** The user has just asked for the tab in front. */
  wasAskedFor: false,
}));

export function placeKey(): string {
  return places.onScreen?.key ?? "";
}

export function activeTab(): PreviewTab | undefined {
  return tabInStrip(places.strip.activeId);
}

export function tabInStrip(id: string): PreviewTab | undefined {
  return places.strip.tabs.find((tab) => tab.id === id);
}

export function isShowing(id: string): boolean {
  return column.open.preview && places.strip.activeId === id;
}

export function allTabs(): PreviewTab[] {
  return allPlaces().flatMap(([, { tabs }]) => tabs);
}

export function findTab(id: string): { tab: PreviewTab; key: string } | undefined {
  for (const [key, { tabs }] of allPlaces()) {
    const tab = tabs.find((one) => one.id === id);
    if (tab) return { tab, key };
  }
}

export function stateOf(key: string): PreviewPlaceState {
  if (key === placeKey()) return places.strip;
  const state = places.book.get(key) ?? emptyPlace();
  places.book.set(key, state);
  return state;
}

export function selectTab(id: string): void {
  if (!tabInStrip(id)) return;
  places.strip.activeId = id;
  places.wasAskedFor = true;
  setOpen("preview", true);
  showColumn();
}

/**
 * Shows a tab and gives it the focus. What the user types next is for the tab. In the message box, an agent
 * would act on it.
 */
export function revealTab(id: string): void {
  selectTab(id);
  const tab = tabInStrip(id);
  if (tab) tab.wantsKeys = true;
}

export function addInFront(tab: PreviewTab): PreviewTab {
  places.strip.tabs.push(tab);
  selectTab(tab.id);
  return tab;
}

/** The panel stays as it is, and the bar's button gets a dot until the user has looked at the tab. */
export function addBehind(tab: PreviewTab, key: string): void {
  const state = stateOf(key);
  state.tabs.push(tab);
  state.activeId ||= tab.id;
  markUnseen(tab);
}

export function markUnseen(tab: PreviewTab): void {
  tab.unseen = true;
  redrawPreview();
}

/** Removes tabs from a place. If the one in front goes, the next one takes over, or else the last. */
export function takeOut(tabs: PreviewTab[], key: string): void {
  const state = stateOf(key);
  const at = state.tabs.findIndex(({ id }) => id === state.activeId);
  const stays = (tab: PreviewTab) => !tabs.includes(tab);
  state.activeId = (state.tabs.slice(at).find(stays) ?? state.tabs.findLast(stays))?.id ?? "";
  state.tabs = state.tabs.filter(stays);
  redrawPreview();
  if (state.tabs.length > 0) return;
  if (state === places.strip) setOpen("preview", false);
  else state.open = false;
}

/**
 * Goes to the tabs of the place on screen. Global tabs come along, and one that the user sees stays in front.
 * Each place remembers whether its panel was open. But if a pinned page is in front, or several chats are on
 * screen, the panel stays open or closed as it is, even if it is then empty: going from one chat to another
 * must not move them.
 */
export function followPlace(): void {
  const from = placeKey();
  places.onScreen = placeOnScreen();
  if (placeKey() === from) return;
  const left = places.strip;
  const travelling = left.tabs.filter((tab) => tab.global);
  left.open = column.open.preview && left.tabs.length > 0;
  const staysInFront = column.open.preview && travelling.find(({ id }) => id === left.activeId);
  left.tabs = left.tabs.filter((tab) => !tab.global);

  const strip = switchPlace(places.book, from, left, placeKey(), emptyPlace);
  places.strip = strip;
  const isNew = (tab: PreviewTab) => !strip.tabs.some(({ id }) => id === tab.id);
  strip.tabs = pinnedFirst([...strip.tabs, ...travelling.filter(isNew)]);
  strip.activeId = (staysInFront || activeTab() || strip.tabs[0])?.id ?? "";
  const stays = isSplit() || (staysInFront || undefined)?.pinned;
  setOpen("preview", stays ? column.open.preview : strip.open && strip.tabs.length > 0);
  // In a narrow view, the column would cover the chats.
  if (isSplit() && isCompact()) showChat();
}

/** Nobody is asked about unsaved changes: their folder may be gone. */
export function forgetPlaces(holds: (placeKey: string) => boolean): void {
  for (const [key, state] of allPlaces()) {
    if (!holds(key)) continue;
    const own = state.tabs.filter((tab) => !tab.global);
    takeOut(own, key);
    own.forEach(release);
    state.closedTabs = [];
    places.book.delete(key);
  }
}

/** The tabs of moved files go on with them, an editor and what was typed in it too. */
export function followFolder(moved: (path: string) => string): void {
  for (const [, { tabs, closedTabs }] of allPlaces()) {
    // The links of a text still lead to the old folder.
    for (const tab of tabs)
      if (tab.type === "markdown" && tab.path && moved(tab.path) !== tab.path)
        tab.pendingOpen ??= { status: tab.status };
    for (const held of [...tabs, ...closedTabs])
      if ("path" in held && held.path) held.path = moved(held.path);
    for (const closed of closedTabs)
      if (closed.type === "browser") closed.url = movedAddress(closed.url, moved);
  }
  moveKeptEdits(moved);
  redrawPreview();
}

/** Frees what a tab held that has left its strip for good. */
export function release(tab: PreviewTab): void {
  if (tab.hasPage) window.zpAgent.previewCloseNative(tab.id).catch(() => {});
  if (tab.hasChanges) forgetEdit(tab);
  tab.onClose?.();
}

export function pinnedFirst(tabs: PreviewTab[]): PreviewTab[] {
  return [...tabs.filter((tab) => tab.pinned), ...tabs.filter((tab) => !tab.pinned)];
}

function allPlaces(): [key: string, state: PreviewPlaceState][] {
  return [[placeKey(), places.strip], ...places.book];
}
