/** The row of the OpenAI key. The page never gets a saved key back, only its ending. */
import { dialog } from "../../../design/dialog.ts";
import { h, setText } from "../../../design/elements.ts";
import { hud } from "../../../design/hud.ts";
import { answerOf } from "../../../shared/main-answers.ts";
import { here } from "../../../shared/platform-words.ts";
import { row, rowButton } from "../../../shared/settings-rows.ts";
import { createKeyForm } from "../key-form.ts";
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
  const form = createKeyForm({
    id: "voiceSetKey",
    label: "Save key",
    save: saveKey,
    refused: (why) => hint.flash(why, { error: true }),
  });
  const cancel = rowButton("Cancel", closeForm);
  form.element.classList.add("voice-key-form");
  form.element.append(cancel);
  const element = row({ title: "Key", words: "openai api secret" }, saved, form.element);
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
    form.element.hidden = !isFormShown;
    cancel.hidden = !isReplacing;
    setText(ending, `Ends in ${model.status?.keyEnding}`);
    hint.draw();
  }

  function open(): void {
    isReplacing = hasKey();
    draw();
    form.focus();
  }

  function closeForm(): void {
    form.clear();
    isReplacing = false;
    hint.clear();
    draw();
    replace.focus();
  }

  async function saveKey(key: string): Promise<string> {
    const answer = await answerOf(window.zpVoice.setKey(key));
    if (!answer.ok) return answer.error || "Could not save the key. Try again.";
    isReplacing = false;
    hint.clear();
    await model.refresh();
    hud("Key saved", { icon: "key" });
    return "";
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
