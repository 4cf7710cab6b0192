/** The upper list: what is pinned, then the projects of the current workspace with their rows and nested projects. */
import type { ProjectSpace } from "../../../../contract/records/project.ts";
import { h } from "../../../../design/elements.ts";
import { openProjectModal } from "../../dialogs/new-project.ts";
import { element } from "../../model/frame.ts";
import { childSpaces, topLevelSpaces, worktreesOf } from "../../model/projects/project-tree.ts";
import { shownSpaces } from "../../model/projects/shown-projects.ts";
import { state } from "../../model/state.ts";
import { pinnedChatsShown } from "../chats/agents-grouping.ts";
import { chatLine } from "../chats/chat-row.ts";
import type { Line } from "../list/lines.ts";
import { buildNavList, drawNavList, type Notice } from "../list/nav-list.ts";
import { labelButton, rowButton } from "../list/row-button.ts";
import { projectLine, worktreeLine } from "./project-row.ts";

/** Under pinned things the projects have a heading of their own, and New project goes with it. */
const PROJECTS_HEADING: Line<null> = {
  key: "heading",
  look: () => null,
  // The text and the button are complete once made, so `look` has nothing to report and `paint`
  // nothing to do.
  make: () =>
    h(
      "div",
      { class: "agent-nav-line agent-pane-header agent-space-section" },
      h("h2", {}, "Projects"),
      newProjectButton(),
    ),
  paint() {},
};

export function buildProjectsSection(): HTMLElement {
  const button = newProjectButton();
  // Set here and not in `newProjectButton`, which also makes the button of the heading inside the
  // list; an id may occur only once in a page.
  button.id = "agentNewSpaceBtn";
  return h(
    "section",
    { class: "agent-pane-section", "aria-label": "Projects" },
    h("div", { class: "agent-pane-header" }, h("h2", { id: "agentSpacesHeading" }, "Projects"), button),
    buildNavList({ id: "agentSpacesList" }, 3),
  );
}

export function renderSpaces(): void {
  const shown = shownSpaces();
  // One set serves both groups, and the pinned group is built first. A pinned project at the top
  // level is therefore skipped when the others are gathered.
  const drawn = new Set<ProjectSpace>();
  const linesOf = (spaces: ProjectSpace[]) => spaces.flatMap((space) => projectLines(space, 0, drawn));
  const pinnedChats = pinnedChatsShown().map((chat) => chatLine(chat, { marksOpenChat: false }));
  const pinned = [...linesOf(shown.filter((space) => space.pinned)), ...pinnedChats];
  const others = linesOf(topLevelSpaces().filter((space) => shown.includes(space)));

  // One pinned chat and two projects give "Pinned", the chat, the second heading, then the
  // projects. If either group is empty, a single list stands under "Projects", even when all of it
  // is pinned.
  const isSplit = pinned.length > 0 && others.length > 0;
  const heading = element("agentSpacesHeading")!;
  const title = isSplit ? "Pinned" : "Projects";
  if (heading.textContent !== title) heading.textContent = title;
  element("agentNewSpaceBtn")!.hidden = isSplit;

  // The workspace's id is the subject, so switching workspaces takes the list back to its top. The
  // notice depends on projects alone and can stand above pinned chats.
  drawNavList(element("agentSpacesList")!, {
    subject: state.workspaces.current().id,
    lines: isSplit ? [...pinned, PROJECTS_HEADING, ...others] : [...pinned, ...others],
    notice: shown.length > 0 ? null : emptyNotice(),
  });
}

/** A pinned project is drawn at the top, never inside its parent. `drawn` keeps a loop of parents from going round. */
function projectLines(space: ProjectSpace, depth: number, drawn: Set<ProjectSpace>): Line[] {
  if (drawn.has(space)) return [];
  drawn.add(space);
  const rows = worktreesOf(space);
  // Pinned children are left out before counting: two rows and three children, one of them pinned,
  // give a count of 4.
  const children = childSpaces(space.id).filter((child) => !child.pinned);
  const own = projectLine(space, depth, rows.length + children.length);
  // A folded project still gets its line and its count, but its children are not visited.
  if (!state.expandedSpaces.has(space.id)) return [own];
  return [
    own,
    ...rows.map((row) => worktreeLine(space.id, row, depth + 1)),
    ...children.flatMap((child) => projectLines(child, depth + 1, drawn)),
  ];
}

/**
 * Tells having no projects at all from having none in the current workspace, where others may
 * still hold some.
 */
function emptyNotice(): Notice {
  if (state.spaces.length === 0) return { text: "no projects" };
  return { text: `No projects in ${state.workspaces.current().name} yet` };
}

function newProjectButton(): HTMLElement {
  return labelButton(
    rowButton("agent-new-project", "plus", () => openProjectModal()),
    "New project",
  );
}
