/**
 * The row for the dictation key. A new key is read by the backend program's own listener, so every keyboard
 * gives the same code.
 */
import type { DictationKey, DictationKeyChoice } from "../../../common/contract/records/app.ts";
import { answerOf } from "../../shared/main-answers.ts";
import { row, rowButton, setDescription } from "../../shared/settings-rows.ts";
import { showToast } from "../../shared/toast.ts";

const FN: DictationKey = { keycode: 63, code: "Fn", label: "Fn" };
const CAPTURE_MS = 15_000;
export const HOLD = "Hold this key to dictate, then release it to insert your text. Click it to change.";

const STATES = {
  idle: { label: "", hint: HOLD },
  preparing: { label: "Getting ready...", hint: "Preparing the keyboard listener..." },
  listening: {
    label: "Press one key...",
    hint: "Press and release one key on either keyboard. No key combination is needed.",
  },
  saving: { label: "Saving...", hint: HOLD },
};

export function dictationKeyRow(): { element: HTMLElement; read(): Promise<void>; cancel(): void } {
  const { zpDash } = window;
  const cancelButton = rowButton("Cancel", cancel, "t-btn--plain");
  const useFn = rowButton("Use Fn", () => save({ useFn: true }), "t-btn--plain");
  const button = rowButton(FN.label, capture);
  const element = row({ title: "Dictation key" }, cancelButton, useFn, button);
  let key = FN;
  let state: keyof typeof STATES = "idle";
  /** The capture that runs, if any. Answers that belong to an earlier one have another id. */
  let running: { id: string; listeners: AbortController; timer: number } | null = null;

  function draw(next = state): void {
    state = next;
    button.textContent = STATES[state].label || key.label;
    button.ariaLabel = `Change dictation key: ${button.textContent}`;
    button.ariaDisabled = state === "preparing" || state === "saving" ? "true" : null;
    cancelButton.hidden = !running;
    useFn.hidden = key.keycode === FN.keycode;
    setDescription(element, STATES[state].hint);
  }

  async function capture(): Promise<void> {
    if (state !== "idle") return;
    const id = `key-${crypto.randomUUID()}`;
    const timer = window.setTimeout(
      () => fail("No key received. Click the key button to try again."),
      CAPTURE_MS,
    );
    running = { id, timer, listeners: new AbortController() };
    const { signal } = running.listeners;
    for (const type of ["blur", "pagehide"]) window.addEventListener(type, cancel, { signal });
    window.addEventListener(
      "pointerdown",
      ({ target }) => button.parentElement!.contains(target as Node) || cancel(),
      { signal },
    );
    draw("preparing");
    const answer = await answerOf(zpDash.captureDictationKey(id));
    if (running?.id !== id) return;
    if (answer.ok) draw("listening");
    else fail(answer.error || "The keyboard listener is not ready.");
  }

  function fail(why: string): void {
    cancel();
    showToast(why, "error");
  }

  function cancel(): void {
    if (!running) return;
    clearTimeout(running.timer);
    running.listeners.abort();
    running = null;
    zpDash.captureDictationKey("").catch(() => {});
    draw("idle");
  }

  async function save(choice: DictationKeyChoice): Promise<void> {
    if (state === "saving") return;
    cancel();
    draw("saving");
    const answer = await answerOf(zpDash.setDictationHotkey(choice));
    if (answer.ok) {
      key = answer.hotkey;
      showToast(`Dictation key changed to ${key.label}`);
    } else showToast(answer.error || "Could not change the dictation key.", "error");
    draw("idle");
  }

  zpDash.onDictationKeyCaptured(({ id, keycode, error }) => {
    if (id !== running?.id) return;
    if (error || keycode === undefined) fail(error || "Could not change the dictation key.");
    else void save({ keycode });
  });
  draw();

  return {
    element,
    cancel,
    async read() {
      const answer = await answerOf(zpDash.getDictationHotkey());
      if (answer.ok) key = answer.hotkey;
      draw();
    },
  };
}
