/** The dictation key on Windows. It is read from the page's own key events, so no other app's keys are ever seen. */
import type { WindowsDictationKey } from "../../../common/contract/dictation.ts";
import { inlineResult } from "../../design/hud.ts";
import { answerOf } from "../../shared/main-answers.ts";
import { resultLine, row, rowButton, setDescription } from "../../shared/settings-rows.ts";
import { showToast } from "../../shared/toast.ts";
import { HOLD } from "./dictation-key-row.ts";

const DEFAULT = { shortcut: "Right Ctrl", key: { code: "ControlRight", mods: [] } as WindowsDictationKey };
const CAPTURE_MS = 15_000;
const PRESS =
  "Press the key you want, like Right Ctrl or F9, or a combination like Ctrl+Alt+Space. Esc cancels.";

const MODIFIERS = { ctrlKey: "Control", altKey: "Alt", shiftKey: "Shift", metaKey: "Meta" } as const;
const isModifier = ({ key }: KeyboardEvent) => Object.values<string>(MODIFIERS).includes(key);

export function windowsKeyRow(): { element: HTMLElement; read(): Promise<void>; cancel(): void } {
  const { request, onChange } = window.zpWindowsDictation;
  const cancelButton = rowButton("Cancel", () => stop(), "t-btn--plain");
  const useDefault = rowButton("Use Right Ctrl", () => save(DEFAULT.key), "t-btn--plain");
  const button = rowButton("", record);
  const element = row({ title: "Dictation key" }, cancelButton, useDefault, button);
  const problem = resultLine(element, "alert");
  let current = { ...DEFAULT, enabled: false };
  let recording: AbortController | null = null;
  let isSaving = false;

  function draw(): void {
    const label = isSaving ? "Saving..." : recording ? "Press a key..." : current.shortcut;
    button.textContent = label;
    button.ariaLabel = `Change dictation key: ${label}`;
    button.disabled = isSaving;
    useDefault.disabled = isSaving;
    useDefault.hidden = recording !== null || current.shortcut === DEFAULT.shortcut;
    cancelButton.hidden = !recording;
    setDescription(element, recording ? PRESS : HOLD);
  }

  /** Shows an error, which stays until the next try. An empty text removes it. */
  const say = (why: string) =>
    why ? inlineResult(problem, why, { error: true }) : problem.replaceChildren();
  /** Makes the old key do nothing while a new one is recorded. */
  const pause = (on: boolean) => answerOf(request({ action: "capture", on }));

  function record(): void {
    if (recording || isSaving) return;
    if (current.enabled) void pause(true);
    recording = new AbortController();
    const { signal } = recording;
    const timer = setTimeout(() => stop("No key received. Click the key to try again."), CAPTURE_MS);
    signal.addEventListener("abort", () => clearTimeout(timer));
    window.addEventListener("blur", () => stop(), { signal });
    let lastModifier = "";
    const listen = (type: "keydown" | "keyup", hear: (event: KeyboardEvent) => void) =>
      window.addEventListener(
        type,
        (event) => {
          event.preventDefault();
          event.stopImmediatePropagation();
          hear(event);
        },
        { capture: true, signal },
      );
    listen("keydown", (event) => {
      if (event.repeat) return;
      if (event.code === "Escape") stop();
      else if (isModifier(event)) lastModifier = event.code;
      else void save({ code: event.code, mods: heldWith(event) });
    });
    // A modifier that is pressed and let go alone is the new key itself.
    listen("keyup", (event) => {
      if (isModifier(event) && lastModifier) void save({ code: lastModifier, mods: [] });
    });
    say("");
    draw();
  }

  function end(): void {
    recording?.abort();
    recording = null;
  }

  function stop(why = ""): void {
    if (!recording) return;
    end();
    void pause(false);
    say(why);
    draw();
  }

  async function save(key: WindowsDictationKey): Promise<void> {
    if (isSaving) return;
    end();
    isSaving = true;
    say("");
    draw();
    const answer = await answerOf(request({ action: "key", key }));
    isSaving = false;
    if (answer.ok && "shortcut" in answer) {
      current = answer;
      showToast(`Dictation key changed to ${answer.shortcut}`);
    } else {
      void pause(false);
      say((!answer.ok && answer.error) || "Could not change the dictation key.");
    }
    draw();
  }

  onChange((status) => {
    current = status;
    if (!recording && !isSaving) draw();
  });
  draw();

  return {
    element,
    cancel: () => stop(),
    async read() {
      const answer = await answerOf(request({ action: "status" }));
      if (answer.ok && "shortcut" in answer) current = answer;
      if (!recording && !isSaving) draw();
    },
  };
}

function heldWith(event: KeyboardEvent): WindowsDictationKey["mods"] {
  const flags = Object.keys(MODIFIERS) as (keyof typeof MODIFIERS)[];
  return flags.filter((flag) => event[flag]).map((flag) => MODIFIERS[flag]);
}
