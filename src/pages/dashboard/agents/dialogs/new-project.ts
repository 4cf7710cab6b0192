/** The dialog that makes a project of a name and some folders. */

import type { ProjectSpace } from "../../../../common/contract/records/project.ts";
import { folderName } from "../../../../common/rules/projects/folder-path.ts";
import { dialog } from "../../../design/dialog.ts";
import { h } from "../../../design/elements.ts";
import { iconElement } from "../../../design/icons.ts";
import { answerOf } from "../../../shared/main-answers.ts";
import { projectMovedTo } from "../model/actions/folder-changes.ts";
import { focusComposer } from "../model/chats/message-box.ts";
import { redraw } from "../model/redraw.ts";
import { saveProject } from "./save-project.ts";

export function openProjectModal(): void {
  /** In the order chosen: the first is the project's root. */
  let folders: string[] = [];
  /** Projects of the list whose folder was moved outside the app, by its new place. */
  const returning = new Map<string, ProjectSpace>();
  const name = h("input", {
    id: "agentProjectName",
    class: "t-field",
    placeholder: "Project name",
    "aria-label": "Project name",
    autocomplete: "off",
    spellcheck: "false",
    maxlength: 80,
    input: renderProjectFolders,
  });
  const addLabel = h("span");
  const add = h(
    "button",
    { id: "agentProjectAddFolder", type: "button", click: addProjectFolders },
    iconElement("plus"),
    addLabel,
  );
  const list = h("ul", { id: "agentProjectFolderList", "aria-labelledby": "agentProjectFoldersLabel" });
  const drop = h("div", { id: "agentProjectDrop" }, add, list);
  const error = h("p", { id: "agentProjectError", role: "alert", hidden: true });

  const opened = dialog.open({
    title: "Create project",
    dismissible: () => name.value === "" && folders.length === 0,
    body: h(
      "div",
      { class: "agent-project-form" },
      name,
      h("div", { id: "agentProjectFoldersLabel", class: "t-label" }, "Source folders"),
      h("p", { class: "agent-project-help" }, "The first folder stores project chats, memory and worktrees."),
      drop,
      error,
    ),
    buttons: [
      { spacer: true },
      { label: "Cancel", cancel: true },
      { label: "Create project", primary: true, act: save },
    ],
  });
  const saveButton = opened.buttons[1]!;
  opened.scrim.id = "agentProjectModal";
  opened.el.querySelector("h2")!.id = "agentProjectTitle";
  opened.el.setAttribute("aria-labelledby", "agentProjectTitle");
  opened.el.append(closeButton(opened.close));
  opened.buttons[0]!.id = "agentProjectCancel";
  saveButton.id = "agentProjectSave";
  // Also while the button is disabled, so that the user is told what is missing.
  name.addEventListener("keydown", (event) => {
    if (event.key !== "Enter" || event.isComposing) return;
    event.preventDefault();
    save();
  });
  renderProjectFolders();

  function renderProjectFolders(): void {
    setError("");
    drop.classList.toggle("filled", folders.length > 0);
    addLabel.textContent = folders.length > 0 ? "Add folders..." : "Add folders Tamsel can read and edit";
    list.replaceChildren(...folders.map((folder) => folderRow(folder, () => removeFolder(folder))));
    saveButton.disabled = name.value.trim() === "" || folders.length === 0;
  }

  async function addProjectFolders(): Promise<void> {
    const startIn = folders.at(-1)?.replace(/[\\/]+[^\\/]*[\\/]*$/, "");
    const answer = await answerOf(
      window.zpAgent.pickSpaceFolder({ multi: true, title: "Add source folders", startIn }),
    );
    if (!answer.ok) return answer.error ? setError(answer.error) : undefined;
    for (const folder of answer.paths) {
      const moved = await projectMovedTo(folder);
      if (!moved.ok) return setError(moved.error);
      if (moved.space) returning.set(folder, moved.space);
    }
    folders = [...new Set([...folders, ...answer.paths])].filter(Boolean);
    const isNamed = name.value.trim() !== "";
    if (!isNamed && folders[0]) name.value = nameFrom(folders[0]);
    renderProjectFolders();
    name.focus();
    // The name is selected, so that a user who wants another than the folder's can type it at once.
    if (!isNamed) name.select();
  }

  function nameFrom(folder: string): string {
    return returning.get(folder)?.name ?? folderName(folder);
  }

  function removeFolder(folder: string): void {
    folders = folders.filter((other) => other !== folder);
    // The name came from it, and would stay that of a folder chosen by mistake.
    if (name.value === nameFrom(folder)) name.value = folders[0] ? nameFrom(folders[0]) : "";
    renderProjectFolders();
    add.focus();
  }

  function save(): boolean {
    const [root = ""] = folders;
    const refusal = saveProject(name.value.trim(), folders, returning.get(root));
    setError(refusal?.text ?? "");
    if (refusal?.about === "name") name.focus();
    if (refusal) return false;
    // Closing gives the focus back to the button that opened the dialog, where Space would open it again.
    opened.close();
    redraw.now();
    focusComposer();
    return true;
  }

  function setError(text: string): void {
    error.textContent = text;
    error.hidden = !text;
  }
}

function closeButton(close: () => void): HTMLElement {
  return h(
    "button",
    { id: "agentProjectClose", type: "button", class: "t-icon-btn", "aria-label": "Close", click: close },
    iconElement("x"),
  );
}

function folderRow(folder: string, remove: () => void): HTMLElement {
  return h(
    "li",
    { class: "agent-folder-row" },
    iconElement("folder"),
    h("div", { "data-tip": folder }, h("b", {}, folderName(folder)), h("span", {}, folder)),
    h(
      "button",
      {
        type: "button",
        class: "t-icon-btn t-icon-btn--sm",
        "data-tip": "Remove this folder",
        "aria-label": `Remove ${folder}`,
        click: remove,
      },
      iconElement("x"),
    ),
  );
}
