/** The microphone button. There is one microphone, so every pane's button shows the same state. */

import { flashNote } from "../model/notes.ts";
import { ownState } from "../model/own-state.ts";
import { redraw } from "../model/redraw.ts";
import { offers } from "../model/settings/offered-controls.ts";
import { state } from "../model/state.ts";
import { describe, part } from "./composer-elements.ts";
import { composerBox } from "./take-composer.ts";

const RECORDING_STATES = ["recording", "locked", "transcribing"];

const dictation = ownState(() => ({ pending: false, recording: false }));

export function bindComposerDictation(button: HTMLElement): void {
  // The box keeps the caret, which is where the words land.
  button.addEventListener("mousedown", (event) => event.preventDefault());
  button.addEventListener("click", startDictation);
}

export function bindDictationState(): void {
  window.zpBackend.onEvent((event) => {
    if (event.type !== "state" && event.type !== "backend_offline" && event.type !== "backend_starting")
      return;
    dictation.recording = event.type === "state" && RECORDING_STATES.includes(event.state);
    redraw.composer();
  });
}

export function paintDictateButton(): void {
  const button = part("agentDictateBtn");
  const { pending, recording } = dictation;
  button.hidden = !offers.dictation;
  button.disabled = pending || recording;
  button.ariaPressed = String(recording);
  if (pending) describe(button, "Starting dictation...");
  else
    describe(
      button,
      recording ? "Dictating. Finish or cancel with the tick or X above this box." : "Dictate",
    );
}

async function startDictation(): Promise<void> {
  if (dictation.pending || dictation.recording || !state.activeChatId) return;
  composerBox().focus();
  dictation.pending = true;
  redraw.composer();

  const { x, y, width, height } = part("agentComposer").getBoundingClientRect();
  const answer = await window.zpAgent.startDictation({ x, y, width, height }).catch(() => undefined);
  if (!answer?.ok) flashNote(answer?.error || "Dictation could not start.", "error");
  dictation.pending = false;
  redraw.composer();
}
