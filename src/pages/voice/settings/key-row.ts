/** The row of the OpenAI key. The page never gets a saved key back, only its ending. */
import { busy } from "../../../design/busy.ts";
import { dialog } from "../../../design/dialog.ts";
import { h, setText } from "../../../design/elements.ts";
import { hud } from "../../../design/hud.ts";
import { KEY_EXAMPLE, looksLikeKey } from "../../../rules/voice/voice-choices.ts";
import { answerOf } from "../../shared/main-answers.ts";
import { here } from "../../shared/platform-words.ts";
import { row, rowButton } from "../../shared/settings-rows.ts";
import { hintOf, type SettingsModel } from "./settings-model.ts";

export function createKeyRow(model: SettingsModel) {
  const ending = h("span", { id: "voiceSetKeyEnding", class: "settings-value" });
  const replace = rowButton("Replace", open);
  const saved = h(
    "div",
    { id: "voiceSetKeySaved", class: "settings-controls", hidden: true },
    ending,
    replace,
    rowButton("Remove", askRemove),
  );
  const field = h("input", {
    id: "voiceSetKey",
    class: "t-field",
    type: "password",
    "aria-label": "OpenAI API key",
    placeholder: KEY_EXAMPLE,
    autocomplete: "off",
    spellcheck: "false",
    input: checkKey,
  });
  const save = h(
    "button",
    { id: "voiceSetKeySave", type: "submit", class: "t-btn t-btn--sm t-btn--primary", disabled: true },
    "Save key",
  );
  const cancel = rowButton("Cancel", closeForm);
  const form = h(
    "form",
    { id: "voiceSetKeyForm", class: "voice-key-form", hidden: true, submit: saveKey },
    field,
    save,
    cancel,
  );
  const element = row({ title: "Key", words: "openai api secret" }, saved, form);
  const hint = hintOf(element, () =>
    here(
      hasKey()
        ? "Kept on this Mac. What you say goes to OpenAI while you talk."
        : "Needed to talk and to play samples. Kept on this Mac.",
    ),
  );
  let isReplacing = false;

  const hasKey = () => model.status?.hasKey === true;

  function draw(): void {
    if (!hasKey()) isReplacing = false;
    const isFormShown = !hasKey() || isReplacing;
    saved.hidden = isFormShown;
    form.hidden = !isFormShown;
    cancel.hidden = !isReplacing;
    setText(ending, `Ends in ${model.status?.keyEnding}`);
    hint.draw();
  }

  function open(): void {
    isReplacing = hasKey();
    draw();
    field.focus();
  }

  function checkKey(): void {
    save.disabled = !looksLikeKey(field.value);
    field.removeAttribute("aria-invalid");
  }

  function emptyForm(): void {
    field.value = "";
    checkKey();
    isReplacing = false;
    hint.clear();
  }

  function closeForm(): void {
    emptyForm();
    draw();
    replace.focus();
  }

  async function saveKey(event: Event): Promise<void> {
    event.preventDefault();
    const answer = await busy(save, () => answerOf(window.zpVoice.setKey(field.value)));
    if (!answer) return;
    if (!answer.ok) {
      field.ariaInvalid = "true";
      hint.flash(answer.error || "Could not save the key. Try again.", { error: true });
      return field.focus();
    }
    emptyForm();
    await model.refresh();
    hud("Key saved", { icon: "key" });
  }

  function askRemove(): void {
    dialog.open({
      kind: "alert",
      icon: "key",
      title: "Remove your OpenAI key?",
      text: "Wren and its voice samples stop working until you paste a key again.",
      buttons: [
        {
          label: "Remove",
          danger: true,
          act: async () => {
            await window.zpVoice.clearKey().catch(() => {});
            await model.refresh();
          },
        },
        { label: "Cancel", primary: true, default: true, cancel: true },
      ],
    });
  }

  return { element, draw, open };
}
