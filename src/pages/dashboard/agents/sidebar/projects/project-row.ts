/** A project, and a folder or worktree under it, as lines of the sidebar. */
import type { ProjectSpace, WorktreeRow } from "../../../../../common/contract/records/project.ts";
import { isSecondClick } from "../../../../design/double-click.ts";
import { describe, h } from "../../../../design/elements.ts";
import { inlineIconElement } from "../../../../design/icons.ts";
import { menu } from "../../../../design/menu.ts";
import { countLabel } from "../../../../shared/formats.ts";
import { type MenuSpot, menuListeners } from "../../dialogs/line-menu.ts";
import { chatsForSpace, chatWorktreeId } from "../../model/chats/listed-chats.ts";
import { focusComposer } from "../../model/chats/message-box.ts";
import { openPlace, setActiveSpace } from "../../model/chats/open-chat.ts";
import { activeChat, activeWorktree } from "../../model/chats/selection.ts";
import { icons, spaceIcon } from "../../model/projects/project-icons.ts";
import { findSpace, findWorktree } from "../../model/projects/project-tree.ts";
import { state } from "../../model/state.ts";
import { placeKey } from "../chats/agents-grouping.ts";
import { changeNumbers, type LineChanges, paintChangeNumbers } from "../list/change-numbers.ts";
import { setName } from "../list/fit-names.ts";
import { startFold } from "../list/folds.ts";
import { type Line, part } from "../list/lines.ts";
import { rowButton } from "../list/row-button.ts";
import { clickRow } from "../list/row-clicks.ts";
import { startAgentIn } from "../new-agent.ts";
import { folderDiffOf } from "./folder-diffs.ts";
import { foldProject, moving } from "./project-state.ts";
import { chatsStatus, type PlaceStatus } from "./project-status.ts";
import { drawSpaceTile, spaceTile } from "./project-tile.ts";
import { beginSpaceRename, beginWorktreeRename } from "./renaming.ts";
import { setPlaceFolded, tree, treeMode } from "./tree-layout.ts";

interface PlaceLook extends PlaceStatus {
  name: string;
  path: string;
  depth: number;
  isSelected: boolean;
  /** Null when there is nothing under it to fold. */
  isOpen: boolean | null;
  /** The number at its end; none for 0. */
  count: number;
}

interface ProjectLook extends PlaceLook {
  isMoving: boolean;
  iconRevision: number;
}

interface RowLook extends PlaceLook {
  changes: LineChanges | null;
}

const menus = () => import("../sheets/project-menus.ts");

export function projectLine(
  { id, name, path }: ProjectSpace,
  place: Pick<PlaceLook, "depth" | "count" | "isOpen">,
): Line<ProjectLook> {
  const isSelected = id === state.activeSpaceId && !activeWorktree() && !chatHasPill();
  return {
    key: placeKey(id, ""),
    isSelected,
    look: () => ({
      ...chatsStatus(chatsForSpace(id)),
      name,
      path,
      isSelected,
      ...place,
      isMoving: moving.spaceId === id,
      iconRevision: icons.revision,
    }),
    make: () => makeProject(id),
    paint: (element, look) => paintProject(element, id, look),
  };
}

/** `chatCount` is how many chats the tree has under it. */
export function worktreeLine(
  spaceId: string,
  row: WorktreeRow,
  { depth, chatCount }: { depth: number; chatCount: number },
): Line<RowLook> {
  const { id, name, path } = row;
  const key = placeKey(spaceId, id);
  const isSelected = spaceId === state.activeSpaceId && id === state.activeWorktreeId && !chatHasPill();
  const isOpen = chatCount > 0 ? !tree.foldedPlaces.has(key) : null;
  return {
    key,
    isSelected,
    look: () => ({
      ...chatsStatus(chatsForSpace(spaceId).filter((chat) => chatWorktreeId(chat) === id)),
      name,
      path,
      depth,
      isSelected,
      isOpen,
      count: isOpen ? 0 : chatCount,
      changes: treeMode() ? null : folderDiffOf(path),
    }),
    make: () => makeWorktree(spaceId, row),
    paint: paintWorktree,
  };
}

function chatHasPill(): boolean {
  return treeMode() && activeChat() !== null;
}

function makeProject(spaceId: string): HTMLElement {
  function rename(): void {
    const space = findSpace(spaceId);
    if (space) beginSpaceRename(button, space);
  }
  const openMenu = async (at: Partial<MenuSpot>) =>
    more.disabled || (await menus()).projectMenu(spaceId, { anchor: more, ...at }, rename);

  const button = h(
    "button",
    {
      type: "button",
      class: "agent-nav-item agent-space-item",
      draggable: "true",
      "data-row": true,
      "data-space-id": spaceId,
      click: (event: MouseEvent) => clickRow(event, () => pressProject(spaceId), rename),
    },
    spaceTile(),
    h("span", { class: "agent-nav-name agent-space-name" }),
    " ",
    h("span", { class: "agent-nav-meta agent-space-count" }),
  );
  const more: HTMLButtonElement = rowButton("agent-space-more", "more", ({ detail }) =>
    menu.toggle(more, () => openMenu({ keyboard: detail === 0 })),
  );
  more.ariaHasPopup = "menu";
  const add = rowButton(
    "agent-space-add",
    "plus",
    (event) => isSecondClick(event) || startAgentIn(spaceId, null),
  );
  return h(
    "div",
    { class: "agent-nav-line agent-space-row", ...menuListeners(button, openMenu) },
    button,
    more,
    add,
  );
}

function makeWorktree(spaceId: string, { id, isWorktree }: WorktreeRow): HTMLElement {
  function rename(): void {
    const space = findSpace(spaceId);
    const row = findWorktree(space, id);
    if (space && row) beginWorktreeRename(button, space, row);
  }
  const openMenu = async (at: MenuSpot) => (await menus()).worktreeMenu(spaceId, id, at, rename);

  const kind = isWorktree === false ? "folder" : "branch";
  const button: HTMLElement = h(
    "button",
    {
      type: "button",
      class: "agent-nav-item agent-worktree-item",
      draggable: "true",
      "data-row": true,
      "data-space-id": spaceId,
      "data-worktree-id": id,
      click: (event: MouseEvent) => clickRow(event, () => pressRow(spaceId, id, button.ariaExpanded), rename),
    },
    h(
      "span",
      { class: "agent-place-mark agent-worktree-icon", "data-kind": kind, "aria-hidden": "true" },
      inlineIconElement(kind, 14),
    ),
    h("span", { class: "agent-nav-name agent-worktree-name" }),
    " ",
    changeNumbers(),
    h("span", { class: "agent-nav-meta agent-space-count" }),
  );
  const add = rowButton(
    "agent-worktree-add",
    "plus",
    (event) => isSecondClick(event) || startAgentIn(spaceId, id),
  );
  return h(
    "div",
    { class: "agent-nav-line agent-worktree-row", ...menuListeners(button, openMenu) },
    button,
    add,
  );
}

/** Another project opens where it was left, and unfolds. The open one folds or unfolds, and goes to its top level. */
function pressProject(spaceId: string): void {
  const isActive = spaceId === state.activeSpaceId;
  foldProject(spaceId, !isActive || !state.expandedSpaces.has(spaceId));
  if (!isActive) setActiveSpace(spaceId, { resume: true });
  else if (state.activeWorktreeId || state.agentListView !== "current") openPlace(spaceId, null);
  focusComposer();
}

/** The row that is open already folds or unfolds its chats, when it has any under it. */
function pressRow(spaceId: string, rowId: string, expanded: string | null): void {
  if (expanded && spaceId === state.activeSpaceId && rowId === state.activeWorktreeId) {
    const key = placeKey(spaceId, rowId);
    const wasFolded = tree.foldedPlaces.has(key);
    setPlaceFolded(key, !wasFolded);
    startFold(key, wasFolded);
  }
  openPlace(spaceId, rowId);
  focusComposer();
}

function paintProject(element: HTMLElement, spaceId: string, look: ProjectLook): void {
  const { name, count, isMoving } = look;
  paintPlace(element, look, isMoving ? "Moving..." : count > 0 && `${count} inside`);
  if (isMoving) part(element, ".agent-space-count").textContent = "Moving...";
  for (const button of element.querySelectorAll("button")) button.disabled = isMoving;
  drawSpaceTile(part(element, ".agent-space-tile"), name, spaceIcon(spaceId));
  describe(part(element, ".agent-space-more"), `More for ${name}`);
}

function paintWorktree(element: HTMLElement, look: RowLook): void {
  const chats = look.count > 0 ? countLabel(look.count, "chat") : "";
  paintPlace(element, look, paintChangeNumbers(part(element, ".agent-tree-diff"), look.changes) || chats);
  part(element, ".agent-space-count").title = chats;
}

/** `ending` is what a screen reader says for the end of the line. */
function paintPlace(element: HTMLElement, look: PlaceLook, ending: string | false): void {
  const { name, isSelected, isOpen, count, label } = look;
  element.style.setProperty("--space-depth", String(look.depth));
  const button = part(element, ".agent-nav-item");
  button.classList.toggle("active", isSelected);
  button.ariaCurrent = isSelected ? "true" : null;
  button.ariaExpanded = isOpen === null ? null : String(isOpen);
  button.ariaLabel = [ending ? `${name}, ${ending}` : name, label].filter(Boolean).join(": ");
  button.title = look.path;
  part(element, ".agent-place-mark").dataset.status = look.status;
  setName(part(element, ".agent-nav-name"), name);
  part(element, ".agent-space-count").textContent = count > 0 ? String(count) : "";
  describe(part(element, ".agent-space-add, .agent-worktree-add"), `New agent in ${name}`);
}
