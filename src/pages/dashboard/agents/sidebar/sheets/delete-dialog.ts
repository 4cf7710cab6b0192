/** Deleting a project with all that is nested in it, or one row. The folder stays unless the user says so twice. */
import type { ProjectSpace, WorktreeRow } from "../../../../../common/contract/records/project.ts";
import { keyBelongsTo, rowPlaceKey } from "../../../../../common/rules/projects/agent-place.ts";
import { folderName, holdsPath } from "../../../../../common/rules/projects/folder-path.ts";
import { dialog } from "../../../../design/dialog.ts";
import { h } from "../../../../design/elements.ts";
import { type IconName, iconElement } from "../../../../design/icons.ts";
import { countLabel } from "../../../../shared/formats.ts";
import { answerOf } from "../../../../shared/main-answers.ts";
import { isDefaultSpace } from "../../model/actions/default-project.ts";
import { forgetProjects, forgetRow } from "../../model/actions/folder-changes.ts";
import { kindOfRow } from "../../model/actions/project-rows.ts";
import { chatLists } from "../../model/chats/chat-list-loading.ts";
import { focusComposer } from "../../model/chats/message-box.ts";
import { flashNote } from "../../model/notes.ts";
import { keptEdits } from "../../model/preview/unsaved-edits.ts";
import { descendantSpaces, foldersOf, worktreesOf } from "../../model/projects/project-tree.ts";
import { state } from "../../model/state.ts";
import { checkbox, errorLine, noteLine, setButtonLabel } from "./sheet-parts.ts";

const CONFIRM_WORD = "delete";

export function openProjectDelete(space: ProjectSpace, row: WorktreeRow | null): void {
  const { name, path: folder } = row ?? space;
  const removed = row ? [space] : [space, ...descendantSpaces(space.id)];
  const keptPaths = keptPathsOf(removed, row);
  // New agent starts its chats in the Default project's folder.
  const isDefault = !row && isDefaultSpace(space);
  const folderStays = isDefault || !folder || keptPaths.some((path) => holdsPath(folder, path));

  let work = { changes: [] as string[], branches: [] as string[] };
  const fate = h("div", { id: "agentDeleteFolderFate", hidden: !folder });
  const trash = checkbox("agentDeleteFolder", "Move the folder to the Trash", () => {
    field.value = "";
    paint();
    if (trash.isOn()) field.focus();
  });
  const why = folder
    ? "The folder is shared with another row, so it will stay on disk."
    : "No folder is selected.";
  const help = noteLine(folderStays && !isDefault ? why : "", { id: "agentDeleteFolderHelp" });
  const field = h("input", {
    id: "agentDeleteConfirm",
    class: "t-field",
    placeholder: CONFIRM_WORD,
    autocomplete: "off",
    autocapitalize: "off",
    spellcheck: "false",
    input: () => paint(),
  });
  const confirmation = h(
    "div",
    { id: "agentDeleteConfirmation" },
    h(
      "label",
      { class: "t-label", for: field.id },
      "Type ",
      h("kbd", { class: "t-keycap" }, CONFIRM_WORD),
      " to confirm",
    ),
    field,
  );
  const status = noteLine("", { id: "agentDeleteStatus", role: "status", tabindex: "-1" });
  const error = errorLine("agentDeleteError");
  const warning = h(
    "div",
    { id: "agentDeleteWarning" },
    fateList("Deleted for good", "x", [...whatGoes(removed, row), ...unsavedIn(removed, row)]),
    fate,
  );

  const opened = dialog.open({
    kind: "alert",
    icon: "trash",
    title: `Delete "${name}"?`,
    body: h("div", { class: "agent-sheet-form" }, warning, trash.element, help, confirmation, status, error),
    buttons: [
      { spacer: true },
      { label: "Delete", danger: true, act: remove },
      { label: "Cancel", primary: true, cancel: true },
    ],
    firstFocus: () => opened.buttons[1]!,
  });
  const [confirm, cancel] = opened.buttons as [HTMLButtonElement, HTMLButtonElement];
  opened.el.classList.add("agent-delete-dialog");
  opened.el.ariaDescribedByElements = [warning, help];
  trash.element.ariaDescribedByElements = [help];
  paint();
  if (row && kindOfRow(row) === "worktree")
    void lookInto(row).then((found) => {
      work = found;
      paintFate();
    });

  function paintFate(): void {
    const files = ["The folder and its files", ...work.changes];
    const chats = removed
      .filter(hasUnreadChats)
      .map(({ name }) => `The chats of ${name}, which can't be read now`);
    const rest = [...chats, ...work.branches];
    const [gone, kept] = trash.isOn() ? [files, rest] : [[], [...files, ...rest]];
    fate.replaceChildren(
      ...[fateList("Moved to the Trash", "trash", gone), fateList("Kept", "check", kept)].filter((list) =>
        list.querySelector("li"),
      ),
    );
  }

  function paint({ isRunning = false } = {}): void {
    const isTicked = trash.isOn();
    const isUnconfirmed = isTicked && field.value !== CONFIRM_WORD;
    paintFate();
    confirmation.hidden = !isTicked;
    field.disabled = isRunning || !isTicked;
    trash.element.disabled = isRunning || folderStays;
    cancel.disabled = isRunning;
    confirm.disabled = isRunning || isUnconfirmed;
    confirm.title = isUnconfirmed ? "Type delete to confirm" : "";
    setButtonLabel(confirm, isRunning ? "Deleting..." : "Delete");
    status.textContent = isRunning ? "Deleting this row and its chats..." : "";
  }

  async function remove(): Promise<boolean> {
    error.textContent = "";
    paint({ isRunning: true });
    status.focus();
    const request = {
      projects: removed.map(foldersOf),
      worktreeId: row?.id ?? "",
      deleteFolder: trash.isOn(),
      keptPaths,
    };
    const answer = await answerOf(window.zpAgent.deleteProject(request));
    if (!answer.ok) {
      paint();
      error.textContent = answer.error || "Could not delete this row. Try again.";
      cancel.focus();
      return false;
    }
    try {
      await (row ? forgetRow(space, row, answer.chatIds) : forgetProjects(removed, answer.chatIds));
      flashNote(`Deleted ${name}.${answer.folderTrashed ? " Folder moved to Trash." : ""}`);
    } catch (fault) {
      reportError(fault);
      flashNote("Deletion finished, but the remaining chat could not be opened. Select it again.", "error");
    }
    opened.close();
    // The line that the dialog was opened from has gone, and would leave the keyboard nowhere.
    focusComposer();
    return true;
  }
}

/** The folders of everything that stays, in every workspace. */
function keptPathsOf(removed: ProjectSpace[], row: WorktreeRow | null): string[] {
  return state.spaces
    .filter((space) => row || !removed.includes(space))
    .flatMap((space) => [space, ...worktreesOf(space).filter((other) => other !== row)])
    .map(({ path }) => path)
    .filter(Boolean);
}

/** As while a project's disk is away. Its chats are still there when the disk is back. */
const hasUnreadChats = ({ id }: ProjectSpace) => chatLists.errors.has(id);

function whatGoes(removed: ProjectSpace[], row: WorktreeRow | null): string[] {
  const chats = hasUnreadChats(removed[0]!) ? "" : " and all its chats";
  if (row) return [`The ${kindOfRow(row) === "folder" ? "folder row" : "worktree"}${chats}`];
  const holdsMore = removed.length > 1 || worktreesOf(removed[0] ?? null).length > 0;
  return [`The project${chats}`, ...(holdsMore ? ["Its nested projects and worktrees"] : [])];
}

/** What is typed into a file's editor goes with its tab, while the file stays as it was. */
function unsavedIn(removed: ProjectSpace[], row: WorktreeRow | null): string[] {
  const isGone = (place: string) =>
    row ? place === rowPlaceKey(removed[0]!.id, row.id) : removed.some(({ id }) => keyBelongsTo(place, id));
  const names = keptEdits().flatMap(({ path, place }) => (isGone(place) ? [folderName(path)] : []));
  return names.length > 0 ? [`Your unsaved changes to ${new Intl.ListFormat("en-GB").format(names)}`] : [];
}

/** What Git holds of a worktree: its branch outlives the folder, and what was never committed does not. */
async function lookInto({ path, repos }: WorktreeRow): Promise<{ changes: string[]; branches: string[] }> {
  const folders = repos.length > 0 ? repos.map((repo) => repo.path) : [path];
  const looks = folders.map((folder) =>
    Promise.all([
      answerOf(window.zpAgent.getWorktreeStatus(folder)),
      answerOf(window.zpAgent.folderBranch({ folder })),
    ]),
  );
  let changed = 0;
  const branches = new Set<string>();
  for (const [status, head] of await Promise.all(looks)) {
    if (status.ok) changed += status.status.fileCount;
    if (head.ok && head.branch) branches.add(`The branch “${head.branch}”`);
  }
  return {
    changes: changed > 0 ? [`${countLabel(changed, "file")} with changes that are not committed`] : [],
    branches: [...branches],
  };
}

function fateList(heading: string, icon: IconName, lines: string[]): HTMLElement {
  return h(
    "div",
    { class: "agent-delete-fate", "data-icon": icon },
    h("h3", {}, heading),
    h("ul", {}, ...lines.map((line) => h("li", {}, iconElement(icon, 14), line))),
  );
}
