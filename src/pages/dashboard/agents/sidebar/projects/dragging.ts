/**
 * Drags over the Projects list: a project into another, a row among its project's rows, a chat onto a place. The list
 * itself listens, so a drag outlives any line.
 */
import type { ProjectSpace, WorktreeRow } from "../../../../../common/contract/records/project.ts";
import { h, setText } from "../../../../design/elements.ts";
import { menu } from "../../../../design/menu.ts";
import { isDefaultSpace } from "../../model/actions/default-project.ts";
import { draggedChat, MOVE_BUSY } from "../../model/chats/chat-drag.ts";
import { chatWorktreeId } from "../../model/chats/listed-chats.ts";
import { descendantSpaces, findSpace, findWorktree } from "../../model/projects/project-tree.ts";
import { reorderWorktree } from "../../model/projects/reorder.ts";
import type { ChatRow } from "../../model/state.ts";
import { isAnswering } from "../../model/work/send-state.ts";
import { moving } from "./project-state.ts";

const SPACE_DRAG_TYPE = "application/x-tamsel-project";
const WORKTREE_DRAG_TYPE = "application/x-tamsel-worktree";
const HINT_OFFSET = { x: 24, y: 4 };

interface PlaceLine {
  element: HTMLElement;
  space: ProjectSpace;
  row: WorktreeRow | null;
}

/** What the line under the pointer would do with the drag. Without `drop` it refuses. */
interface Offer {
  mark: "target" | "blocked" | "before" | "after";
  hint?: string;
  drop?(): unknown;
}

export function bindDragging(list: HTMLElement): void {
  const hint = h("div", { id: "agentMoveHint", role: "status" });
  let carried: PlaceLine | null = null;
  let marked: HTMLElement | undefined;

  list.addEventListener("dragstart", (event) => {
    carried = lineAt(event);
    if (!carried || !event.dataTransfer) return;
    const { element, space, row } = carried;
    event.dataTransfer.effectAllowed = "move";
    event.dataTransfer.setData(row ? WORKTREE_DRAG_TYPE : SPACE_DRAG_TYPE, row?.id ?? space.id);
    element.classList.add("is-dragging");
    menu.close();
  });
  for (const type of ["dragenter", "dragover"] as const)
    list.addEventListener(type, (event) => {
      const line = lineAt(event);
      const offer = line && offerOf(event, line);
      show(line?.element, offer);
      if (offer?.drop) event.preventDefault();
    });
  list.addEventListener("dragleave", ({ relatedTarget }) => {
    if (!(relatedTarget instanceof Node && list.contains(relatedTarget))) show();
  });
  list.addEventListener("drop", (event) => {
    const line = lineAt(event);
    const drop = line && offerOf(event, line)?.drop;
    end();
    if (!drop) return;
    event.preventDefault();
    event.stopPropagation();
    drop();
  });
  document.addEventListener("dragend", end);

  function offerOf(event: DragEvent, line: PlaceLine): Offer | null {
    const chat = draggedChat(event);
    if (chat) return offerToChat(chat, line);
    if (!carried || !event.dataTransfer?.types.includes(carried.row ? WORKTREE_DRAG_TYPE : SPACE_DRAG_TYPE))
      return null;
    return carried.row ? offerToRow(carried, line, event.clientY) : offerToProject(carried.space, line);
  }

  function show(element?: HTMLElement, offer?: Offer | null): void {
    if (marked !== element || !offer) delete marked?.dataset.drop;
    marked = element;
    if (element && offer && element.dataset.drop !== offer.mark) element.dataset.drop = offer.mark;
    if (element && offer?.hint) showHint(element, offer.hint);
    else hint.remove();
  }

  function showHint(element: HTMLElement, text: string): void {
    const { left, bottom } = element.getBoundingClientRect();
    hint.style.translate = `${Math.round(left + HINT_OFFSET.x)}px ${Math.round(bottom + HINT_OFFSET.y)}px`;
    setText(hint, text);
    if (!hint.isConnected) document.body.append(hint);
  }

  function end(): void {
    carried?.element.classList.remove("is-dragging");
    carried = null;
    show();
  }
}

function lineAt({ target }: DragEvent): PlaceLine | null {
  const element = target instanceof Element ? target.closest<HTMLElement>(".agent-nav-line") : null;
  const { spaceId, worktreeId } = element?.querySelector<HTMLElement>("[data-row]")?.dataset ?? {};
  const space = findSpace(spaceId);
  return element && space && { element, space, row: findWorktree(space, worktreeId) };
}

function offerToProject(dragged: ProjectSpace, { space, row }: PlaceLine): Offer | null {
  if (row) return null;
  if (!canMoveProjectInto(dragged, space)) return { mark: "blocked" };
  const drop = async () => (await import("../sheets/move-project.ts")).moveProjectInto(dragged, space);
  return { mark: "target", drop };
}

function canMoveProjectInto(dragged: ProjectSpace, target: ProjectSpace): boolean {
  if (moving.spaceId || [dragged, target].some((space) => !space.path || isDefaultSpace(space))) return false;
  return target.id !== dragged.parentId && ![dragged, ...descendantSpaces(dragged.id)].includes(target);
}

function offerToRow(dragged: PlaceLine, { element, space, row }: PlaceLine, pointerY: number): Offer | null {
  if (!row || !dragged.row || space !== dragged.space || row === dragged.row) return null;
  const { top, height } = element.getBoundingClientRect();
  const move = { dragId: dragged.row.id, targetId: row.id, before: pointerY < top + height / 2 };
  return { mark: move.before ? "before" : "after", drop: () => reorderWorktree(space.id, move) };
}

function offerToChat(chat: ChatRow, { space, row }: PlaceLine): Offer | null {
  if (chat.spaceId !== space.id || !space.path || chatWorktreeId(chat) === (row?.id ?? "")) return null;
  if (isAnswering(chat.id)) return { mark: "blocked", hint: MOVE_BUSY };
  const drop = async () => (await import("../../dialogs/move-chat.ts")).moveChatTo(chat, space, row);
  return { mark: "target", hint: `Move to ${(row ?? space).name}`, drop };
}
