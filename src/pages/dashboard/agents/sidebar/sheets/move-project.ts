/** A project moves into another, with its real folder, or to another workspace, which only labels it anew. */
import type { ProjectSpace } from "../../../../../common/contract/records/project.ts";
import { holdsPath } from "../../../../../common/rules/projects/folder-path.ts";
import { answerOf } from "../../../../shared/main-answers.ts";
import { askFirst } from "../../dialogs/ask.ts";
import { followMovedProject } from "../../model/actions/folder-changes.ts";
import { setActiveSpace } from "../../model/chats/open-chat.ts";
import { flashNote } from "../../model/notes.ts";
import { saveSpaces } from "../../model/projects/project-store.ts";
import { descendantSpaces, foldersOf } from "../../model/projects/project-tree.ts";
import { firstShownSpaceId, labelWithWorkspace, spaceIsShown } from "../../model/projects/shown-projects.ts";
import type { Workspace } from "../../model/projects/workspace-store.ts";
import { redraw } from "../../model/redraw.ts";
import { state } from "../../model/state.ts";
import { moving } from "../projects/project-state.ts";

export function moveSpaceToWorkspace(space: ProjectSpace, workspace: Workspace): void {
  labelWithWorkspace(space, workspace.id);
  if (!spaceIsShown(state.activeSpaceId)) setActiveSpace(firstShownSpaceId(), { resume: true });
  saveSpaces();
  redraw.all();
  flashNote(`${space.name} moved to ${workspace.name}.`);
}

export function moveProjectInto(space: ProjectSpace, target: ProjectSpace): void {
  askFirst(
    `Move ${space.name} into ${target.name}?`,
    "Its chats, memory, subfolders, and worktrees move with it.",
    {
      label: "Move folder",
      act: () => moveFolder(space, target),
    },
  );
}

async function moveFolder(space: ProjectSpace, target: ProjectSpace): Promise<void> {
  // A project whose folder lies inside goes along, whether or not the list has it nested.
  const nested = descendantSpaces(space.id);
  const tree = state.spaces.filter(
    (each) => each.path && (nested.includes(each) || holdsPath(space.path, each.path)),
  );
  setMoving(space.id);
  const answer = await answerOf(
    window.zpAgent.moveProject({
      sourceId: space.id,
      targetId: target.id,
      sourcePath: space.path,
      targetPath: target.path,
      projects: tree.map(foldersOf),
    }),
  );
  setMoving("");

  // Also after a failure that left the folder at its new place: under the old path no chat could be opened.
  if ("path" in answer && answer.path) await followMovedProject(space, answer.path, target);
  if (answer.ok) flashNote(`Moved ${space.name} into ${target.name}`);
  else flashNote(answer.error || "That project could not be moved.", "error");
}

function setMoving(spaceId: string): void {
  moving.spaceId = spaceId;
  redraw.lists();
}
