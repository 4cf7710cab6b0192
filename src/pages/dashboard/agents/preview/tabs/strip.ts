/** The preview's row of tabs: their looks, their menu, and dragging one along the row or out of it. */
import type { Point } from "../../../../../common/contract/records/geometry.ts";
import { agentOwnerLine } from "../../../../../common/rules/preview/agent-strip.ts";
import { folderName } from "../../../../../common/rules/projects/folder-path.ts";
import { type MenuItem, menu } from "../../../../design/menu.ts";
import { dotOf } from "../../../../shared/agent-strip.ts";
import { here } from "../../../../shared/platform-words.ts";
import { workFolder } from "../../model/chats/place-on-screen.ts";
import { menuSpot } from "../../model/controls.ts";
import { flashNote } from "../../model/notes.ts";
import { redrawPreview } from "../../model/preview/column.ts";
import type { PreviewTab } from "../../model/preview/tabs.ts";
import { followDrag, oncePerFrame, PREVIEW_MENU } from "../column/controls.ts";
import { createTabRow, type RowTab } from "../column/tab-row.ts";
import { closeTab, closeTabs, type Sweep, tabsToClose } from "./closing.ts";
import { iconOf } from "./kinds.ts";
import { pinnedFirst, places, revealTab, selectTab, tabInStrip } from "./places.ts";
import { canPopOut, popOut, putBack } from "./web-tabs.ts";

const TAB_DRAG_START = 5;
/** How far past the row a web tab is pulled before it comes out into a window. */
const TAB_PULL_OUT = 30;

export function createStrip() {
  const row = createTabRow({
    id: "agentPreviewTabs",
    label: "Preview tabs",
    select: revealTab,
    close: closeTab,
  });
  const tabAt = ({ target }: Event) =>
    tabInStrip((target as Element).closest<HTMLElement>("[data-tab-id]")?.dataset.tabId ?? "");

  row.element.addEventListener("contextmenu", (event) => {
    const tab = tabAt(event);
    if (tab) openTabMenu(tab, event, row.wrapOf(tab.id)!);
  });
  row.element.addEventListener("pointerdown", (press) => {
    const tab = tabAt(press);
    if (tab && press.button === 0 && (press.target as Element).closest("[role=tab]")) dragTab(tab, press);
  });

  function dragTab(tab: PreviewTab, press: PointerEvent): void {
    const windowMoves = oncePerFrame((at: Point) => window.zpAgent.previewWindowDrag(tab.id, at));
    let isOut = false;
    followDrag(press, {
      threshold: TAB_DRAG_START,
      move(event) {
        const at = { x: event.screenX, y: event.screenY };
        if (isOut) return windowMoves.ask(at);
        if (!tabInStrip(tab.id)) return;
        if (places.strip.activeId !== tab.id) selectTab(tab.id);
        isOut = canPopOut(tab) && !tab.detached && isPulledOut(event, row.element.parentElement!);
        row.wrapOf(tab.id)?.classList.toggle("is-dragging", !isOut);
        if (isOut) void popOut(tab, at);
        else moveAlong(tab, event.clientX);
      },
      end() {
        row.wrapOf(tab.id)?.classList.remove("is-dragging");
        windowMoves.flush();
        if (isOut) window.zpAgent.previewWindowDrag(tab.id, null, true);
      },
    });
  }

  /**
   * The tab goes to the farthest one whose middle the pointer has passed. Pinned tabs stay among themselves.
   */
  function moveAlong(tab: PreviewTab, x: number): void {
    const { tabs } = places.strip;
    const from = tabs.indexOf(tab);
    const isPassed = (other: PreviewTab, at: number) => {
      const box = row.wrapOf(other.id)?.getBoundingClientRect();
      if (!box || !other.pinned !== !tab.pinned) return false;
      return at < from ? x < box.left + box.width / 2 : at > from && x > box.left + box.width / 2;
    };
    const first = tabs.findIndex(isPassed);
    if (first < 0) return;
    tabs.splice(first < from ? first : tabs.findLastIndex(isPassed), 0, ...tabs.splice(from, 1));
    draw();
  }

  function draw(): void {
    row.draw(places.strip.tabs.map(rowTabOf), places.strip.activeId);
  }

  return { nodes: row.nodes, draw };
}

function rowTabOf(tab: PreviewTab): RowTab {
  const { id, agent, url, serverFolder, loading, error } = tab;
  // The worktree is named, since its page looks like that of the chat's own folder.
  const isOthers = serverFolder && serverFolder !== workFolder()?.cwd;
  const label = isOthers ? `${folderName(serverFolder)}: ${tab.label}` : tab.label;
  const lines = agent
    ? [agentOwnerLine(agent), url]
    : [
        tab.detached && "In its own window",
        tab.pinned && "Pinned: shows in every project",
        tab.path || url || tab.title || tab.label,
      ];
  const icon = url && loading && !error ? "loading" : iconOf(tab);
  return { id, label, icon, tip: lines.filter(Boolean).join("\n"), dot: agent && dotOf(agent) };
}

function isPulledOut({ clientX, clientY }: PointerEvent, head: Element): boolean {
  const { left, right, top, bottom } = head.getBoundingClientRect();
  return Math.max(left - clientX, clientX - right, top - clientY, clientY - bottom) > TAB_PULL_OUT;
}

function openTabMenu(tab: PreviewTab, event: MouseEvent, anchor: Element): void {
  event.preventDefault();
  const sweep = (label: string, direction: Sweep) => ({
    label,
    disabled: tabsToClose(tab.id, direction).length === 0,
    act: () => closeTabs(tab.id, direction),
  });
  menu.open({
    className: PREVIEW_MENU,
    ...menuSpot(event, anchor),
    items: [
      ...(tab.type === "browser" ? webItems(tab) : []),
      { label: "Close tab", kbd: here("⌘W"), act: () => closeTab(tab.id) },
      sweep("Close left tabs", "left"),
      sweep("Close right tabs", "right"),
      sweep("Close all tabs", "all"),
    ],
  });
}

function webItems(tab: PreviewTab): MenuItem[] {
  const move = tab.detached
    ? { label: "Put back in panel", act: () => putBack(tab) }
    : { label: "Open in new window", act: () => popOut(tab) };
  return [
    { label: tab.pinned ? "Unpin tab" : "Pin tab", act: () => togglePin(tab) },
    ...(canPopOut(tab) ? [move] : []),
    "-",
  ];
}

function togglePin(tab: PreviewTab): void {
  tab.pinned = !tab.pinned;
  tab.global = tab.pinned;
  places.strip.tabs = pinnedFirst(places.strip.tabs);
  flashNote(tab.pinned ? `${tab.label} is pinned: it shows in every project.` : `${tab.label} is unpinned.`);
  redrawPreview();
}
