/** What is kept of a closed tab, so that it can be opened again. */

const CLOSED_TABS_LIMIT = 20;

/** As much of a tab as the rule reads. `Editor` is how the tab's opener edits its file. */
export interface ClosingTab<Editor> {
  type: string;
  path?: string;
  url?: string;
  label?: string;
  status?: string;
  view?: string;
  editor?: Editor | null;
}

export type ClosedTabRecord<Editor = unknown> =
  | {
      type: "file";
      path: string;
      label: string;
      status: string;
      preferDiff: boolean;
      view: string;
      editor: Editor | null;
    }
  | { type: "browser"; url: string };

/** Null for a tab that can't come back: an empty one, or one that shows live data. */
function closedTabRecord<Editor>(tab: ClosingTab<Editor>): ClosedTabRecord<Editor> | null {
  const { path, url, label = "", status = "", view = "", editor = null } = tab;
  if (path) return { type: "file", path, label, status, preferDiff: view === "diff", view, editor };
  return tab.type === "browser" && url ? { type: "browser", url } : null;
}

/** Returns a new list, the newest last. */
export function rememberClosedTabs<Editor>(
  closed: readonly ClosedTabRecord<Editor>[],
  tabs: readonly ClosingTab<Editor>[],
): ClosedTabRecord<Editor>[] {
  return [...closed, ...tabs.flatMap((tab) => closedTabRecord(tab) ?? [])].slice(-CLOSED_TABS_LIMIT);
}
