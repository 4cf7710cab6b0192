/** The sheet that names a workspace, for a new one and for renaming. */
import type { Answer } from "../../../../common/contract/answers.ts";
import { dialog } from "../../../design/dialog.ts";
import { h } from "../../../design/elements.ts";
import { here } from "../../../shared/platform-words.ts";
import { NAME_MAX, type Workspace } from "../model/projects/workspace-store.ts";
import { state } from "../model/state.ts";

interface NameSheet {
  title: string;
  text?: string;
  action: string;
  value?: string;
  save(typed: string): Answer<{ workspace: Workspace }>;
  onSaved(workspace: Workspace): void;
}

export function askNewWorkspace(onSaved: NameSheet["onSaved"]): void {
  openNameSheet({
    title: "New workspace",
    text: here(
      "A group of projects on this Mac, like a client or a side project. You switch to it once it is made.",
    ),
    action: "Create workspace",
    save: (typed) => state.workspaces.create(typed),
    onSaved,
  });
}

export function askWorkspaceName({ id, name }: Workspace, onSaved: NameSheet["onSaved"]): void {
  const save = (typed: string) => state.workspaces.rename(id, typed);
  openNameSheet({ title: "Rename workspace", action: "Rename", value: name, save, onSaved });
}

function openNameSheet({ title, text, action, value = "", save, onSaved }: NameSheet): void {
  const error = h("p", { class: "t-field-msg is-error", "aria-live": "polite" });
  const field = h("input", {
    id: "workspaceNameField",
    class: "t-field",
    value,
    maxlength: NAME_MAX,
    required: true,
    autocomplete: "off",
    input() {
      error.textContent = "";
      buttons[1]!.disabled = field.value.trim() === "";
    },
  });

  function act(): boolean {
    const answer = save(field.value);
    if (answer.ok) onSaved(answer.workspace);
    else error.textContent = answer.error;
    return answer.ok;
  }

  const { buttons } = dialog.open({
    title,
    text,
    body: h("div", {}, h("label", { class: "t-label", for: field.id }, "Name"), field, error),
    buttons: [
      { spacer: true },
      { label: "Cancel", cancel: true },
      { label: action, primary: true, default: true, disabled: !value, act },
    ],
  });
  field.select();
}
