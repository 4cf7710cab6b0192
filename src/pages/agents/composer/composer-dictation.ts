/** The microphone button. There is one microphone, so every pane's button shows the same state. */

import type { AppFeatures } from "../../../contract/records/app.ts";
import { h } from "../../../design/elements.ts";
import { iconElement } from "../../../design/icons.ts";
import { messageBox } from "../model/chats/message-box.ts";
import { describe } from "../model/controls.ts";
import { flashNote } from "../model/notes.ts";
import { ownState } from "../model/own-state.ts";
import type { Pane } from "../model/panes.ts";
import { redraw } from "../model/redraw.ts";
import { offers } from "../model/settings/offered-controls.ts";
import type { PanePart } from "../model/view-part.ts";

/**
 * A topic of its own: a Symbol equals nothing but itself, so no other topic can set off this
 * drawing by accident.
 */
const DICTATION = Symbol("dictation");
const RECORDING_STATES = ["recording", "locked", "transcribing"];

/**
 * Shared by all panes. pending lasts from the press until startDictation answers; recording comes
 * only from the backend's events.
 */
const dictation = ownState(() => ({ pending: false, recording: false }));

export const dictateButton: PanePart = {
  slot: "composer-end",
  build: () => [
    h("button", { id: "agentDictateBtn", type: "button", class: "t-mic", hidden: true }, iconElement("mic")),
  ],
  start: bindDictationState,
  bind: bindButton,
  follows: ["composer", DICTATION],
  draw: paintDictateButton,
};

function bindButton(pane: Pane): void {
  const button = pane.part("agentDictateBtn");
  // The box keeps the caret, which is where the words land.
  button.addEventListener("mousedown", (event) => event.preventDefault());
  button.addEventListener("click", () => startDictation(pane));
}

function bindDictationState(): void {
  // Subscribed before the first read, so a change that happens while the answer is on its way is
  // not missed.
  window.zpDash.onAppFeaturesChanged(followSupport);
  window.zpDash.getAppFeatures().then(followSupport, () => {});
  window.zpBackend.onEvent((event) => {
    if (event.type !== "state" && event.type !== "backend_offline" && event.type !== "backend_starting")
      return;
    // An offline or starting backend counts as not recording, so the button isn't left disabled
    // when the backend goes away in the middle. A "transcribing" state gives true, and a state
    // outside the list gives false.
    dictation.recording = event.type === "state" && RECORDING_STATES.includes(event.state);
    redraw.topic(DICTATION);
  });
}

/** Where dictation is only switched off, the button stays and its press says where to turn it on. */
function followSupport(features: AppFeatures | undefined): void {
  // With no features to read, the last known offer stays as it is.
  if (!features) return;
  offers.dictation = features.dictationOffered;
  redraw.topic(DICTATION);
}

function paintDictateButton(pane: Pane): void {
  const button = pane.part("agentDictateBtn");
  const { pending, recording } = dictation;
  button.hidden = !offers.dictation;
  // Disabled in every pane, also those where dictation was not started.
  button.disabled = pending || recording;
  button.ariaPressed = String(recording);
  if (pending) describe(button, "Starting dictation...");
  else
    describe(
      button,
      recording ? "Dictating. Finish or cancel with the tick or X above this box." : "Dictate",
    );
}

async function startDictation(pane: Pane): Promise<void> {
  // The button is disabled only by a drawing, so a second press that comes before it is turned
  // away here.
  if (dictation.pending || dictation.recording) return;
  messageBox(pane).focus();
  dictation.pending = true;
  redraw.topic(DICTATION);

  const { x, y, width, height } = pane.part("agentComposer").getBoundingClientRect();
  // A rejected call becomes undefined and takes the same path as a refusal: the note is shown with
  // its fallback text, and pending is still cleared below. Otherwise the button would stay
  // disabled.
  const answer = await window.zpAgent.startDictation({ x, y, width, height }).catch(() => undefined);
  if (!answer?.ok) flashNote(answer?.error || "Dictation could not start.", "error");
  // A successful start doesn't set recording here; that waits for the backend's own state event.
  dictation.pending = false;
  redraw.topic(DICTATION);
}
