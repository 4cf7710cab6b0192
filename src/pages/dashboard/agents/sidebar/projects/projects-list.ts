/** The upper list: what is pinned, then the projects of the current workspace with their rows and nested projects. */

import type { ProjectSpace, WorktreeRow } from "../../../../../common/contract/records/project.ts";
import { describe, h } from "../../../../design/elements.ts";
import { switches } from "../../../../shared/switches.ts";
import { keepingKeys } from "../../../../shared/typed-meanwhile.ts";
import { openProjectModal } from "../../dialogs/new-project.ts";
import { element } from "../../model/frame.ts";
import { childSpaces, topLevelSpaces, worktreesOf } from "../../model/projects/project-tree.ts";
import { shownSpaces } from "../../model/projects/shown-projects.ts";
import { type ChatRow, state } from "../../model/state.ts";
import { pinnedChatsShown, placeKey } from "../chats/agents-grouping.ts";
import { chatLine } from "../chats/chat-row.ts";
import { troubleNotice } from "../chats/chat-trouble.ts";
import { unreadNotice } from "../chats/unread-lists.ts";
import { foldedLines } from "../list/folds.ts";
import { type Line, part } from "../list/lines.ts";
import { buildNavList, drawNavList, type Notice } from "../list/nav-list.ts";
import { rowButton } from "../list/row-button.ts";
import { projectLine, worktreeLine } from "./project-row.ts";
import { treeChatLines, treeChatsByPlace } from "./tree-chats.ts";
import { preferLists, tree, treeMode } from "./tree-layout.ts";

/** Under pinned things the projects have a heading of their own, and the buttons go with it. */
const PROJECTS_HEADING: Line = {
  key: "heading",
  look: () => [switches.agentChatsInProjects, treeMode()],
  make: () =>
    h(
      "div",
      { class: "agent-nav-line agent-pane-header agent-space-section" },
      h("h2", {}, "Projects"),
      headingButtons(),
    ),
  paint: (heading) => paintLayoutButton(part(heading, ".agent-layout-btn")),
};

interface Drawing {
  /** Keeps a loop of parents from going round. */
  drawn: Set<ProjectSpace>;
  /** The chats of each place. Empty unless they stand inside their projects. */
  chats: Map<string, ChatRow[]>;
}

export function buildProjectsSection(): HTMLElement {
  const buttons = headingButtons();
  buttons.id = "agentSpacesActions";
  buttons.firstElementChild!.id = "agentLayoutBtn";
  part(buttons, ".agent-memory-btn").id = "agentMemoryBtn";
  buttons.lastElementChild!.id = "agentNewSpaceBtn";
  return h(
    "section",
    { class: "agent-pane-section", "aria-label": "Projects" },
    h("div", { class: "agent-pane-header" }, h("h2", { id: "agentSpacesHeading" }, "Projects"), buttons),
    buildNavList({ id: "agentSpacesList" }, 3),
  );
}

export function renderSpaces(): void {
  const shown = shownSpaces();
  const drawing: Drawing = { drawn: new Set(), chats: treeMode() ? treeChatsByPlace() : new Map() };
  const linesOf = (spaces: ProjectSpace[]) => spaces.flatMap((space) => projectLines(space, 0, drawing));
  const pinnedChats = pinnedChatsShown().map((chat) => chatLine(chat, { marksOpenChat: treeMode() }));
  const pinned = [...linesOf(shown.filter((space) => space.pinned)), ...pinnedChats];
  const others = linesOf(topLevelSpaces().filter((space) => shown.includes(space)));

  const isSplit = pinned.length > 0 && others.length > 0;
  const heading = element("agentSpacesHeading")!;
  const title = isSplit ? "Pinned" : "Projects";
  if (heading.textContent !== title) heading.textContent = title;
  element("agentSpacesActions")!.hidden = isSplit;
  paintLayoutButton(element("agentLayoutBtn")!);

  // In the other layout, the list of chats has this notice.
  const unread = treeMode() ? unreadNotice((space) => shown.includes(space)) : null;
  drawNavList(element("agentSpacesList")!, {
    subject: state.workspaces.current().id,
    lines: isSplit ? [...pinned, PROJECTS_HEADING, ...others] : [...pinned, ...others],
    notice: troubleNotice() ?? unread ?? (shown.length > 0 ? null : emptyNotice()),
  });
}

/** A pinned project is drawn at the top, never inside its parent. */
function projectLines(space: ProjectSpace, depth: number, drawing: Drawing): Line[] {
  if (drawing.drawn.has(space)) return [];
  drawing.drawn.add(space);
  const keyOf = (rowId: string) => placeKey(space.id, rowId);
  const chatsOf = (rowId: string) => drawing.chats.get(keyOf(rowId)) ?? [];
  const rows = worktreesOf(space);
  const children = childSpaces(space.id).filter((child) => !child.pinned);
  const nested = rows.length + children.length;
  const chatTotal = rows.reduce((sum, { id }) => sum + chatsOf(id).length, chatsOf("").length);
  const isOpen = state.expandedSpaces.has(space.id);

  function rowLines(row: WorktreeRow): Line[] {
    const [key, chats] = [keyOf(row.id), chatsOf(row.id)];
    return [
      worktreeLine(space.id, row, { depth: depth + 1, chatCount: chats.length }),
      ...foldedLines(key, !tree.foldedPlaces.has(key), () => treeChatLines(space, key, chats, depth + 2)),
    ];
  }

  return [
    projectLine(space, {
      depth,
      count: treeMode() ? chatTotal : nested,
      isOpen: nested + chatTotal > 0 ? isOpen : null,
    }),
    ...foldedLines(keyOf(""), isOpen, () => [
      ...treeChatLines(space, keyOf(""), chatsOf(""), depth + 1),
      ...rows.flatMap(rowLines),
      ...children.flatMap((child) => projectLines(child, depth + 1, drawing)),
    ]),
  ];
}

function emptyNotice(): Notice {
  if (state.spaces.length === 0) return { text: "no projects" };
  return { text: `No projects in ${state.workspaces.current().name} yet` };
}

function headingButtons(): HTMLElement {
  return h(
    "div",
    { class: "agent-pane-actions" },
    rowButton("agent-layout-btn", "sidebar", () => preferLists(!tree.prefersLists)),
    describe(
      rowButton("agent-memory-btn", "memory", () =>
        keepingKeys(async () => (await import("../../dialogs/shared-memory.ts")).openMemoryModal()),
      ),
      "Shared memory",
    ),
    describe(
      rowButton("agent-new-project", "plus", () => openProjectModal()),
      "New project",
    ),
  );
}

function paintLayoutButton(button: HTMLElement): void {
  button.hidden = !switches.agentChatsInProjects;
  button.ariaPressed = String(treeMode());
  describe(button, treeMode() ? "Show separate Agents list" : "Show chats inside projects");
}
