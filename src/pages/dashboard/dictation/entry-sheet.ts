/** The sheet in which a word or an expansion is written. What was typed stays in it until it has been saved. */
import { busy } from "../../design/busy.ts";
import { dialog } from "../../design/dialog.ts";
import { h, setText } from "../../design/elements.ts";
import { whyNot } from "./page-parts.ts";

export interface EntryField {
  label: string;
  input: HTMLInputElement | HTMLTextAreaElement;
  note?: string;
  /** The error when the field is left empty. Without it, the field may be empty. */
  missing?: string;
}

export interface EntrySheet {
  title: string;
  text: string;
  fields: EntryField[];
  submit: string;
  /** An error that is shown from the start. */
  problem?: string;
  save(values: string[]): Promise<unknown>;
  notSaved: string;
}

export function openEntrySheet({
  title,
  text,
  fields,
  submit,
  problem = "",
  save,
  notSaved,
}: EntrySheet): void {
  const error = h("p", { class: "t-field-msg is-error", role: "alert", hidden: !problem }, problem);
  const isComplete = () => fields.every(({ input, missing }) => !missing || input.value.trim() !== "");

  function say(why: string): false {
    setText(error, why);
    error.hidden = false;
    return false;
  }

  async function submitValues(button: HTMLButtonElement): Promise<boolean> {
    const values = fields.map(({ input }) => input.value.trim());
    const missing = fields.find((field, at) => field.missing && !values[at])?.missing;
    if (missing) return say(missing);
    try {
      await busy(button, () => save(values));
      return true;
    } catch (failure) {
      return say(whyNot(failure, notSaved));
    }
  }

  dialog.open({
    kind: "sheet",
    title,
    text,
    body: h(
      "div",
      { class: "dictation-sheet" },
      ...fields.map(({ label, input, note }) =>
        h(
          "label",
          {},
          h("span", { class: "t-label" }, label),
          input,
          note && h("span", { class: "t-field-msg" }, note),
        ),
      ),
      error,
    ),
    buttons: [
      { label: "Cancel", cancel: true },
      { label: submit, primary: true, default: true, disabled: !isComplete(), act: submitValues },
    ],
    onOpen({ el, buttons }) {
      const first = fields[0]!.input;
      first.focus();
      first.select();
      el.addEventListener("input", () => {
        buttons[1]!.disabled = !isComplete();
      });
    },
  });
}

export function lineField(value: string, placeholder: string): HTMLInputElement {
  return h("input", { class: "t-field", maxlength: 100, autocomplete: "off", placeholder, value });
}
