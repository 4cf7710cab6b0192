/** Where the user pastes their OpenAI key: on the orb, and in Settings. A key that is taken leaves the page. */

import { KEY_EXAMPLE, looksLikeKey } from "../../../common/rules/voice/voice-choices.ts";
import { busy } from "../../design/busy.ts";
import { h } from "../../design/elements.ts";

export interface KeyFormParts {
  /** The beginning of the ids of the form and its button. */
  id: string;
  /** What its button says. */
  label: string;
  /** Resolves to the sentence that says why the key was refused, or to "". */
  save(key: string): Promise<string>;
  refused(why: string): void;
}

export function createKeyForm({ id, label, save, refused }: KeyFormParts) {
  const field = h("input", {
    id,
    class: "t-field",
    type: "password",
    "aria-label": "OpenAI API key",
    placeholder: KEY_EXAMPLE,
    autocomplete: "off",
    spellcheck: "false",
    input: check,
  });
  const button = h(
    "button",
    { id: `${id}Save`, type: "submit", class: "t-btn t-btn--sm t-btn--primary", disabled: true },
    label,
  );
  const element = h("form", { id: `${id}Form`, hidden: true, submit }, field, button);

  function check(): void {
    button.disabled = !looksLikeKey(field.value);
    field.removeAttribute("aria-invalid");
  }

  function clear(): void {
    field.value = "";
    check();
  }

  async function submit(event: Event): Promise<void> {
    event.preventDefault();
    const refusal = await busy(button, () => save(field.value));
    if (refusal === undefined) return;
    if (!refusal) return clear();
    refused(refusal);
    field.ariaInvalid = "true";
    field.focus();
  }

  return { element, clear, focus: () => field.focus() };
}
