/** A project, and a folder or worktree under it, as lines of the sidebar. */
import type { ProjectSpace, WorktreeRow } from "../../../../contract/records/project.ts";
import { h } from "../../../../design/elements.ts";
import { inlineIconElement } from "../../../../design/icons.ts";
import { chatsForSpace, chatWorktreeId } from "../../model/chats/listed-chats.ts";
import { focusComposer } from "../../model/chats/message-box.ts";
import { openPlace, setActiveSpace } from "../../model/chats/open-chat.ts";
import { activeWorktree } from "../../model/chats/selection.ts";
import { redraw } from "../../model/redraw.ts";
import { state } from "../../model/state.ts";
import { placeKey } from "../chats/agents-grouping.ts";
import { setName } from "../list/fit-names.ts";
import { type Line, part } from "../list/lines.ts";
import { labelButton, rowButton } from "../list/row-button.ts";
import { startAgentIn } from "../new-agent.ts";
import { chatsStatus, type PlaceStatus } from "./project-status.ts";

/**
 * What the paint functions need to fill a row. `paintPlace` writes nothing that isn't in here, so
 * a new thing to show in a row has to be added here and in each `look`.
 */
interface PlaceLook extends PlaceStatus {
  name: string;
  path: string;
  depth: number;
  isSelected: boolean;
}

interface ProjectLook extends PlaceLook {
  /** How many rows and projects are under it. */
  count: number;
  /**
   * Holds the remembered state even for a project with nothing under it; `paintProject` leaves it
   * out when `count` is 0.
   */
  isOpen: boolean;
}

export function projectLine(
  { id, name, path }: ProjectSpace,
  depth: number,
  count: number,
): Line<ProjectLook> {
  // With a worktree active, its own line carries the selection, not that of the project around it.
  const isSelected = id === state.activeSpaceId && !activeWorktree();
  const isOpen = state.expandedSpaces.has(id);
  return {
    key: placeKey(id, ""),
    isSelected,
    // The status is worked out from the chats when `look` is called, while `isSelected` and
    // `isOpen` keep the values they had when the line was created.
    look: () => ({ ...chatsStatus(chatsForSpace(id)), name, path, depth, isSelected, count, isOpen }),
    // Only the id is fixed in the element. Name, path and the rest come in through `paintProject`,
    // so they can change without a new element.
    make: () => makeProject(id),
    paint: paintProject,
  };
}

export function worktreeLine(spaceId: string, row: WorktreeRow, depth: number): Line<PlaceLook> {
  const { id, name, path } = row;
  const isSelected = spaceId === state.activeSpaceId && id === state.activeWorktreeId;
  // A part of the chats that the project's own line looks at, so a chat in this row counts towards
  // the status of both lines.
  const chats = () => chatsForSpace(spaceId).filter((chat) => chatWorktreeId(chat) === id);
  return {
    key: placeKey(spaceId, id),
    isSelected,
    look: () => ({ ...chatsStatus(chats()), name, path, depth, isSelected }),
    make: () => makeWorktree(spaceId, row),
    paint: paintPlace,
  };
}

/**
 * Builds the bare row; texts, depth and selection are left to `paintProject`. The add button
 * stands beside the main button, not inside it: HTML allows no button in a button, and the list's
 * Left and Right keys step between sibling buttons.
 */
function makeProject(spaceId: string): HTMLElement {
  const button = h(
    "button",
    {
      type: "button",
      class: "agent-nav-item agent-space-item",
      "data-row": true,
      "data-space-id": spaceId,
      click: () => pressProject(spaceId),
    },
    h("span", { class: "agent-place-mark agent-space-tile", "aria-hidden": "true" }),
    h("span", { class: "agent-nav-name agent-space-name" }),
    " ",
    h("span", { class: "agent-nav-meta agent-space-count" }),
  );
  const add = rowButton("agent-space-add", "plus", () => startAgentIn(spaceId, null));
  return h("div", { class: "agent-nav-line agent-space-row" }, button, add);
}

function makeWorktree(spaceId: string, { id, isWorktree }: WorktreeRow): HTMLElement {
  // Only an explicit `false` makes it a folder. A row where `isWorktree` is missing is shown as a
  // branch.
  const kind = isWorktree === false ? "folder" : "branch";
  const click = () => {
    openPlace(spaceId, id);
    focusComposer();
  };
  const button = h(
    "button",
    {
      type: "button",
      class: "agent-nav-item agent-worktree-item",
      "data-row": true,
      "data-space-id": spaceId,
      "data-worktree-id": id,
      click,
    },
    h(
      "span",
      { class: "agent-place-mark agent-worktree-icon", "data-kind": kind, "aria-hidden": "true" },
      inlineIconElement(kind, 14),
    ),
    h("span", { class: "agent-nav-name agent-worktree-name" }),
  );
  const add = rowButton("agent-worktree-add", "plus", () => startAgentIn(spaceId, id));
  return h("div", { class: "agent-nav-line agent-worktree-row" }, button, add);
}

/** Another project opens where it was left, and unfolds. The open one folds or unfolds, and goes to its top level. */
function pressProject(spaceId: string): void {
  // Read before anything is opened, because `setActiveSpace` below changes which project is
  // active.
  const isActive = spaceId === state.activeSpaceId;
  // Folding is only for the active project. Another one that is already unfolded stays so, since
  // adding it to the set again changes nothing.
  if (isActive && state.expandedSpaces.has(spaceId)) state.expandedSpaces.delete(spaceId);
  else state.expandedSpaces.add(spaceId);

  // For the open project, `openPlace` is needed only when a worktree is active or the chat list
  // shows another view. Otherwise just the folding changed, and a redraw is enough.
  if (!isActive) setActiveSpace(spaceId, { resume: true });
  else if (state.activeWorktreeId || state.agentListView !== "current") openPlace(spaceId, null);
  else redraw.lists();
  focusComposer();
}

/**
 * `paintPlace` has to go first: it sets the label without the count, which is then replaced. A
 * project "Shop" with 3 things under it and no status text is first "Shop", then "Shop, 3 inside".
 */
function paintProject(element: HTMLElement, look: ProjectLook): void {
  paintPlace(element, look);
  if (look.count > 0) nameButton(element, `${look.name}, ${look.count} inside`, look.label);
  // Null removes the attribute, so a project with nothing under it isn't announced as something
  // that can be unfolded.
  part(element, ".agent-space-item").ariaExpanded = look.count > 0 ? String(look.isOpen) : null;
  part(element, ".agent-space-tile").dataset.initial = spaceInitial(look.name);
  part(element, ".agent-space-count").textContent = look.count > 0 ? String(look.count) : "";
}

/**
 * Paints what projects and worktrees have in common. It may run on an element that was painted
 * before, so each value is set both ways: the class is toggled by `isSelected`, and `ariaCurrent`
 * is cleared with null.
 */
function paintPlace(element: HTMLElement, { name, path, depth, isSelected, status, label }: PlaceLook): void {
  element.style.setProperty("--space-depth", String(depth));
  const button = part(element, ".agent-nav-item");
  button.classList.toggle("active", isSelected);
  button.ariaCurrent = isSelected ? "true" : null;
  nameButton(element, name, label);
  button.title = path;
  part(element, ".agent-place-mark").dataset.status = status;
  setName(part(element, ".agent-nav-name"), name);
  labelButton(part(element, ".agent-row-action"), `New agent in ${name}`);
}

/**
 * An aria-label replaces the button's contents for screen readers, and the mark that carries the
 * status is hidden from them, so the status has to be put into words here.
 */
function nameButton(element: HTMLElement, shown: string, status: string): void {
  part(element, ".agent-nav-item").ariaLabel = status ? `${shown}: ${status}` : shown;
}

/** The first letter or digit, in any script. Emoji and signs before it are passed over. */
function spaceInitial(name: string): string {
  // "(beta) shop" gives "B", "42 things" gives "4", and a name with no letter or digit gives an
  // empty text. Upper case can be longer than one character: "ß" becomes "SS".
  return /[\p{L}\p{N}]/u.exec(name)?.[0].toLocaleUpperCase() ?? "";
}
