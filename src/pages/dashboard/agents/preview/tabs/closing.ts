import { rememberClosedTabs } from "../../../../../common/rules/preview/closed-tabs.ts";
import { dialog } from "../../../../design/dialog.ts";
import { flashNote } from "../../model/notes.ts";
import type { PreviewTab } from "../../model/preview/tabs.ts";
import { openPath } from "./file-tabs.ts";
import { placeKey, places, release, selectTab, stateOf, tabInStrip, takeOut } from "./places.ts";
import { openUrl } from "./web-tabs.ts";

export type Sweep = "left" | "right" | "all";

export function closeTab(id: string): void {
  const tab = tabInStrip(id);
  if (tab) void close([tab]);
}

/**
 * The tabs to the left or the right of this one, or all. A pinned page may be playing something, so it is
 * closed only if it is the one on which this was asked for.
 */
export function tabsToClose(id: string, sweep: Sweep): PreviewTab[] {
  const { tabs } = places.strip;
  const at = tabs.findIndex((tab) => tab.id === id);
  if (at < 0) return [];
  const swept = { left: tabs.slice(0, at), right: tabs.slice(at + 1), all: tabs }[sweep];
  return swept.filter((tab) => !tab.pinned || tab.id === id);
}

export function closeTabs(id: string, sweep: Sweep): void {
  void close(tabsToClose(id, sweep), () => selectTab(id));
}

export function reopenClosedTab(): void {
  const record = places.strip.closedTabs.pop();
  if (!record) flashNote("No closed preview tabs.");
  else if (record.type === "browser") openUrl(record.url);
  else void openPath(record.path, record);
}

async function close(asked: PreviewTab[], then?: () => void): Promise<void> {
  const key = placeKey();
  const tabs = asked.filter((tab) => !tab.saving);
  const pages = tabs.filter(({ type, hasPage }) => type === "browser" && hasPage).map(({ id }) => id);
  const filledIn = pages.length > 0 ? await window.zpAgent.previewFilledIn(pages).catch(() => []) : [];
  const changed = tabs.filter((tab) => tab.hasChanges || filledIn.includes(tab.id)).map(({ label }) => label);

  function discard(): void {
    const state = stateOf(key);
    const closing = tabs.filter((tab) => state.tabs.includes(tab));
    state.closedTabs = rememberClosedTabs(state.closedTabs, closing);
    takeOut(closing, key);
    closing.forEach(release);
    then?.();
  }

  if (changed.length > 0) askToDiscard(changed, discard);
  else if (tabs.length > 0) discard();
}

function askToDiscard(labels: string[], discard: () => void): void {
  dialog.open({
    kind: "alert",
    title: `Discard your changes to ${new Intl.ListFormat("en-GB").format(labels)}?`,
    buttons: [
      { label: "Discard", danger: true, act: discard },
      { label: "Cancel", cancel: true, default: true },
    ],
  });
}
