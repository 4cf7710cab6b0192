/** A name is only a label in the project list. Nothing on disk carries it, so renaming can lose nothing. */
import type { ProjectSpace, WorktreeRow } from "../../../../../common/contract/records/project.ts";
import { beginRename } from "../../dialogs/rename-field.ts";
import { isDefaultSpace } from "../../model/actions/default-project.ts";
import { kindOfRow, nameUsedText, rowNameIsUsed } from "../../model/actions/project-rows.ts";
import { flashNote } from "../../model/notes.ts";
import { saveSpaces } from "../../model/projects/project-store.ts";
import { redraw } from "../../model/redraw.ts";

export function beginSpaceRename(button: HTMLElement, space: ProjectSpace): void {
  beginRename(button, {
    before: space.name,
    label: "Project name",
    save(name) {
      // Or the next start would give it its usual name again.
      if (isDefaultSpace(space)) space.renamed = true;
      rename(space, name);
    },
  });
}

export function beginWorktreeRename(button: HTMLElement, space: ProjectSpace, row: WorktreeRow): void {
  const isFolder = kindOfRow(row) === "folder";
  beginRename(button, {
    before: row.name,
    label: isFolder ? "Folder name" : "Worktree name",
    // Two rows of one folder have nothing but their names to tell them apart.
    save: (name) =>
      isFolder && rowNameIsUsed(space, name, row)
        ? flashNote(nameUsedText(name), "error")
        : rename(row, name),
  });
}

function rename(named: { name: string }, name: string): void {
  named.name = name;
  saveSpaces();
  redraw.all();
}
