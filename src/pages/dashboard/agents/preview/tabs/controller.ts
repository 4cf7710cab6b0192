/** The preview, put together: what other rooms, the keys and the main process may ask of it. */
import { menu } from "../../../../design/menu.ts";
import { flashNote } from "../../model/notes.ts";
import type { CustomTab } from "../../model/preview/column.ts";
import type { PreviewTab } from "../../model/preview/tabs.ts";
import { PREVIEW_MENU } from "../column/controls.ts";
import { column, isWanted, showColumn } from "../column-state.ts";
import { forgetChats, onAgentState, onAgentTab, onOpenPath, onOpenUrl } from "./agent-tabs.ts";
import { closeTab, reopenClosedTab } from "./closing.ts";
import { bringBackEdits, openPath } from "./file-tabs.ts";
import { kindOf, loadKind } from "./kinds.ts";
import { createPanel } from "./panel.ts";
import {
  activeTab,
  addInFront,
  followFolder,
  followPlace,
  forgetPlaces,
  isShowing,
  placeKey,
  places,
  revealTab,
  selectTab,
  tabInStrip,
} from "./places.ts";
import {
  followLocalPages,
  navigateTab,
  newBrowser,
  onNativeState,
  onTabWindow,
  openUrl,
  outliveProject,
  reloadTab,
  steerPage,
} from "./web-tabs.ts";

export async function startPreview() {
  // Nearly every first tab is a web tab, and the column should not slide in empty.
  await loadKind("browser");
  const { zpAgent } = window;
  const panel = createPanel();

  zpAgent.onPreviewCloseKey(({ id, isCleared }) => (isCleared && outliveProject(id)) || closeTab(id));
  zpAgent.onPreviewReopenKey(reopenClosedTab);
  zpAgent.onPreviewCopied(({ id }) => isShowing(id) && flashNote("Copied"));
  zpAgent.onPreviewNotice(({ id, text }) => isShowing(id) && flashNote(text, "error"));
  for (const type of ["blur", "resize"]) window.addEventListener(type, closeOwnMenu);

  return {
    openUrl,
    openPath,
    openCustom,
    newBrowser,
    navigateTab,
    selectTab,
    reveal(id = places.strip.activeId) {
      if (id) revealTab(id);
      else showColumn();
    },
    closeTab,
    reopenClosedTab,
    isShowing,
    onOpenUrl,
    onOpenPath,
    onAgentTab,
    onAgentState,
    onTabWindow,
    onNativeState,
    reloadActive,
    closeActive: () => closeTab(places.strip.activeId),
    forgetPlaces,
    forgetChats,
    bringBackEdits,
    followFolder(moved: (path: string) => string) {
      followFolder(moved);
      followLocalPages(moved);
    },
    onFileWritten({ path }: { path: string }) {
      const tab = activeTab();
      if (tab?.path === path) kindOf(tab)?.refresh?.(tab);
    },
    /** A project may have got its first scripts, and with them servers for an empty tab to offer. */
    onTurnEnd() {
      const tab = activeTab();
      if (tab && !tab.path) kindOf(tab)?.refresh?.(tab);
    },
    followPlace() {
      const before = placeKey();
      followPlace();
      if (placeKey() !== before || !column.open.preview) closeOwnMenu();
    },
    draw: panel.draw,
  };
}

/** A file is read again. */
function reloadActive(): void {
  const tab = activeTab();
  if (!tab?.hasPage) tab?.path && void openPath(tab.path);
  else if (tab.error && !tab.detached) reloadTab(tab);
  else steerPage(tab, { action: "reload" });
}

function openCustom({ openShare = 0, ...tab }: CustomTab): PreviewTab {
  if (openShare > 0 && !isWanted()) column.openShare = openShare;
  const open = tabInStrip(tab.id);
  selectTab(tab.id);
  return open ? Object.assign(open, tab) : addInFront({ type: "custom", ...tab });
}

function closeOwnMenu(): void {
  if (menu.element()?.classList.contains(PREVIEW_MENU)) menu.close(true);
}
