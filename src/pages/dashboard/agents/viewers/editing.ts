/** The frame around an editor: its keys, Cancel and Save, and what happens when the file has changed meanwhile. */
import type { Answer } from "../../../../common/contract/answers.ts";
import type { PreviewEdit, PreviewSaveAnswer } from "../../../../common/contract/records/preview.ts";
import { dialog } from "../../../design/dialog.ts";
import { h, setText } from "../../../design/elements.ts";
import { changedLate } from "../../../design/late-change.ts";
import { command } from "../../../shared/key-presses.ts";
import { answerOf } from "../../../shared/main-answers.ts";
import { here } from "../../../shared/platform-words.ts";
import { flashNote } from "../model/notes.ts";
import { redrawPreview } from "../model/preview/column.ts";
import { textButton } from "../model/preview/controls.ts";
import { forgetEdit, keepEdit } from "../model/preview/unsaved-edits.ts";
import { redraw } from "../model/redraw.ts";
import { keepingPlace, metaLine, type OpenFile, whenShown } from "./file-tab.ts";

const CHANGED_ON_DISK =
  "This file changed on disk after you started editing. Save anyway to replace it, or Cancel to see the new version.";

export interface Editor {
  body: HTMLElement;
  hint?: string;
  /** They stand before Cancel and Save. */
  buttons?: HTMLButtonElement[];
  focus(): void;
  isDirty(): boolean;
  /** The whole file as it is to be saved. */
  text(): string;
  save(edit: PreviewEdit): Promise<PreviewSaveAnswer | Answer>;
}

/** The editor calls `changed` whenever the user has changed something. */
export function startEditing(open: OpenFile, build: (changed: () => void) => Editor): void {
  const { tab } = open;
  const { size, mtimeMs = 0 } = open.file;
  let force = false;

  const editor = build(() => {
    tab.hasChanges = isDirty();
    say(editor.hint ?? "");
    keepEdit(tab, { size, mtimeMs }, editor.text);
  });
  const isDirty = () => open.isResumed || editor.isDirty();
  const status = h("span", { class: "agent-editor-status", role: "status" }, editor.hint);
  const cancelButton = textButton("Cancel", cancel);
  const saveButton = textButton("Save", () => save(), "primary");
  cancelButton.dataset.tip = "Cancel (Esc)";
  saveButton.dataset.tip = here("Save (Cmd+S)");
  // A press on a button leaves the caret where it is.
  const keepCaret = (event: Event) => (event.target as Element).closest("button") && event.preventDefault();
  const buttons = [...(editor.buttons ?? []), cancelButton, saveButton];
  const foot = h("div", { class: "agent-editor-foot", mousedown: keepCaret }, status, ...buttons);
  const body = h("div", { class: "agent-editor", tabindex: -1, keydown: onKey }, editor.body, foot);
  open.editor = keepingPlace({ body, meta: metaLine("Editing", "nothing is written until you click Save") });
  // An edit that comes back with the page doesn't take the focus, since nobody has just asked for it.
  if (!open.isResumed) whenShown(body, editor.focus);
  redrawPreview();

  function onKey(event: KeyboardEvent): void {
    const isSave = command("s")(event);
    if (event.defaultPrevented || event.isComposing || (!isSave && event.key !== "Escape")) return;
    event.preventDefault();
    event.stopPropagation();
    void (isSave ? save({ byKey: true }) : cancel());
  }

  function cancel(): void {
    if (tab.saving) return;
    if (!isDirty()) end();
    else
      dialog.open({
        kind: "alert",
        title: "Discard your changes?",
        buttons: [
          { label: "Discard", danger: true, act: end },
          { label: "Keep editing", cancel: true, default: true },
        ],
      });
  }

  async function save({ byKey = false } = {}): Promise<void> {
    if (tab.saving) return;
    if (!isDirty() && !force) return end();
    const focused = document.activeElement as HTMLElement;
    setSaving(true);
    // The key is often pressed in the middle of a sentence. If the focus were lost, an agent would get its rest.
    if (byKey) body.focus({ preventScroll: true });
    say("Saving...");
    // The tab has the path as it is now: the file's project may have been moved. Only the button says what a save would
    // replace. Its key is pressed by habit.
    const edit = { path: tab.path!, text: editor.text(), base: { size, mtimeMs }, force: force && !byKey };
    const answer = await answerOf(editor.save(edit));
    setSaving(false);
    if (answer.ok) {
      flashNote("Saved");
      return end();
    }
    const hasChanged = "code" in answer && answer.code === "changed";
    if (hasChanged && !force) {
      force = true;
      setText(saveButton, "Save anyway");
      delete saveButton.dataset.tip;
      // The second half of a double click was meant for "Save".
      changedLate(saveButton);
    }
    say(hasChanged ? CHANGED_ON_DISK : answer.error || "This could not be saved. Try again.", "error");
    focused.focus({ preventScroll: true });
  }

  /** What was typed during a save would be lost when the editor closes after it. */
  function setSaving(isSaving: boolean): void {
    tab.saving = isSaving;
    editor.body.inert = isSaving;
    for (const button of buttons) button.disabled = isSaving;
  }

  function say(text: string, kind?: "error"): void {
    setText(status, text);
    status.classList.toggle("is-error", kind === "error");
  }

  function end(): void {
    tab.hasChanges = false;
    open.isResumed = false;
    open.editor = undefined;
    forgetEdit(tab);
    redrawPreview();
    // The page comes back where it was read, and what was saved is shown there.
    redraw.now();
    open.shown.entered?.(false);
    void open.refresh();
  }
}
