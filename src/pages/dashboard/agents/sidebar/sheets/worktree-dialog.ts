/** "Create worktree". Where git can't branch the folder, it makes a named entry on the folder itself. */
import type { ProjectSpace } from "../../../../../common/contract/records/project.ts";
import { dialog } from "../../../../design/dialog.ts";
import { h } from "../../../../design/elements.ts";
import { fitMiddle } from "../../../../design/fit-middle.ts";
import { iconElement } from "../../../../design/icons.ts";
import { answerOf } from "../../../../shared/main-answers.ts";
import { addRow, nameUsedText, rowNameIsUsed } from "../../model/actions/project-rows.ts";
import { openNewRow } from "../../model/chats/open-chat.ts";
import { flashNote } from "../../model/notes.ts";
import { checkbox, closeButton, errorLine, noteLine, setButtonLabel, smallButton } from "./sheet-parts.ts";

const NEEDS_COMMIT =
  "A worktree needs a first commit. Create will add a named folder entry here without making a worktree.";

export function openWorktreeModal(space: ProjectSpace): void {
  let folder = space.path;
  let checks = 0;
  const name: HTMLInputElement = h("input", {
    id: "agentWorktreeName",
    class: "t-field",
    placeholder: "Worktree name",
    "aria-label": "Worktree name",
    autocomplete: "off",
    spellcheck: "false",
    maxlength: 80,
    // Typing removes an error about the name. With Create disabled, the error is about the folder, and stays.
    input: () => create.disabled || error.replaceChildren(),
  });
  const path = h("span", { id: "agentWorktreePath" });
  const change = smallButton("Change", chooseFolder, "agentWorktreeFolderBtn");
  const option = checkbox("agentWorktreeOption", "Create a new git work tree");
  const note = noteLine("", { id: "agentWorktreeAvailability", role: "status" });
  const error = errorLine("agentWorktreeError");

  const opened = dialog.open({
    title: "Create worktree",
    dismissible: () => name.value === "" && folder === space.path,
    body: h(
      "div",
      { class: "agent-sheet-form" },
      name,
      h(
        "div",
        {},
        h("div", { class: "t-label" }, "Folder"),
        h("div", { class: "agent-sheet-folder" }, iconElement("folder"), path, change),
      ),
      option.element,
      note,
      error,
    ),
    buttons: [
      { spacer: true },
      { label: "Cancel", cancel: true },
      { label: "Create", primary: true, default: true, act: save },
    ],
  });
  const create = opened.buttons[1]!;
  create.id = "agentWorktreeSave";
  opened.el.append(closeButton("Close", opened.close));
  void checkFolder();

  /** With a label the button waits; without one it can be pressed. */
  function setWaiting(label = ""): void {
    create.disabled = label !== "";
    setButtonLabel(create, label || "Create");
  }

  async function checkFolder(): Promise<void> {
    const number = ++checks;
    path.dataset.full = folder || "No folder chosen";
    fitMiddle(path);
    note.textContent = error.textContent = "";
    option.element.hidden = true;
    setWaiting("Checking folder...");
    const answer = await window.zpAgent
      .inspectWorktreeFolder({ repoPath: folder })
      .catch(() => ({ ok: false, error: "Could not check this folder. Choose it again." }) as const);
    if (number !== checks) return;

    setWaiting(answer.ok ? "" : "Create");
    if (!answer.ok) return void refuse(answer.error || "Could not check this folder.");
    option.element.hidden = !answer.hasRepositories;
    option.element.disabled = !answer.canCreateWorktree;
    option.set(answer.canCreateWorktree);
    if (answer.hasRepositories && !answer.canCreateWorktree) note.textContent = NEEDS_COMMIT;
  }

  async function chooseFolder(): Promise<void> {
    const picked = await answerOf(
      window.zpAgent.pickSpaceFolder({ title: "Choose a folder for this worktree", startIn: folder }),
    );
    if (!picked.ok) return void (picked.error && refuse(picked.error));
    folder = picked.path;
    await checkFolder();
  }

  async function save(): Promise<boolean> {
    const request = { repoPath: folder, name: name.value.trim(), useWorktree: option.isOn() };
    if (!request.name) return refuse("Give the worktree a name.");
    // A worktree's branch is made unique. Two rows of one folder have only their names.
    if (!request.useWorktree && rowNameIsUsed(space, request.name)) return refuse(nameUsedText(request.name));

    error.textContent = "";
    setWaiting(request.useWorktree ? "Creating worktree..." : "Creating...");
    const answer = await addRow(space, request);
    setWaiting();
    if (!answer.ok) return refuse(answer.error || "Could not create that worktree.");
    opened.close();
    openNewRow(space, answer.row);
    flashNote(answer.notes.join(" "));
    return true;
  }

  function refuse(why: string): false {
    // The user may have closed the dialog while the worktree was being made.
    if (!opened.el.isConnected) flashNote(why, "error");
    error.textContent = why;
    name.focus();
    return false;
  }
}
