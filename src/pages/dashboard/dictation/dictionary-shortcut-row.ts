/** The shortcut that adds the selected text of any app to the Dictionary. */
import type { DictionaryShortcut, KeyPress } from "../../../common/contract/records/app.ts";
import { here } from "../../shared/platform-words.ts";
import { row, rowButton, setDescription } from "../../shared/settings-rows.ts";
import { showToast } from "../../shared/toast.ts";

const MODIFIERS = ["Meta", "Control", "Alt", "Shift"];

export function dictionaryShortcutRow(): { element: HTMLElement; read(): Promise<void> } {
  const { zpDash } = window;
  const button = rowButton("", record);
  const element = row({ title: "Add to Dictionary shortcut" }, button);
  let recording: AbortController | null = null;
  let known: DictionaryShortcut | null = null;

  function draw(state: DictionaryShortcut | null): void {
    known = state ?? known;
    const isRefused = known?.enabled && !known.registered;
    const atRest = isRefused
      ? "That shortcut is unavailable. Click it and choose another."
      : "Select text in any app, then use this shortcut. Click it to change; press Delete to disable.";
    button.textContent = recording ? "Press shortcut…" : here(known?.display ?? "⌃⌥D");
    button.ariaLabel = `Change Add to Dictionary shortcut: ${button.textContent}`;
    button.classList.toggle("t-btn--destructive", isRefused === true && !recording);
    setDescription(
      element,
      recording ? "Use at least two modifiers and a letter, number, or F1-F12. Escape cancels." : atRest,
    );
  }

  function record(): void {
    if (recording) return;
    recording = new AbortController();
    const { signal } = recording;
    window.addEventListener("keydown", onKey, { capture: true, signal });
    button.addEventListener("blur", cancel, { signal });
    button.focus();
    draw(null);
    // The shortcut in use is suspended. Otherwise the system would take its keys before the page sees them.
    zpDash.suspendDictionaryShortcut().catch(stop);
  }

  function stop(): void {
    recording?.abort();
    recording = null;
    draw(null);
  }

  async function cancel(): Promise<void> {
    stop();
    draw(await zpDash.resumeDictionaryShortcut().catch(() => null));
  }

  function onKey(event: KeyboardEvent): void {
    event.preventDefault();
    event.stopImmediatePropagation();
    const { key, code, metaKey, ctrlKey, altKey, shiftKey } = event;
    if (key === "Escape") void cancel();
    else if (key === "Backspace" || key === "Delete") void save(null, "Dictionary shortcut turned off");
    else if (!MODIFIERS.includes(key))
      void save({ key, code, metaKey, ctrlKey, altKey, shiftKey }, "Dictionary shortcut updated");
  }

  async function save(press: KeyPress | null, done: string): Promise<void> {
    stop();
    const answer = await zpDash.setDictionaryShortcut(press).catch(() => null);
    if (answer?.ok) {
      draw(answer);
      showToast(done);
      return;
    }
    showToast(answer?.error || "Could not change the shortcut.", "error");
    // The old shortcut was suspended for the recording, and must work again.
    await cancel();
  }

  draw(null);
  return { element, read: async () => draw(await zpDash.getDictionaryShortcut().catch(() => null)) };
}
