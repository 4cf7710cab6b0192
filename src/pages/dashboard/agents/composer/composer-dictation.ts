/** The microphone button. There is one microphone, so every pane's button shows the same state. */

import type { AppFeatures } from "../../../../common/contract/records/app.ts";
import { describe, h } from "../../../design/elements.ts";
import { iconElement } from "../../../design/icons.ts";
import { answerOf } from "../../../shared/main-answers.ts";
import { messageBox } from "../model/chats/message-box.ts";
import { flashNote } from "../model/notes.ts";
import { ownState } from "../model/own-state.ts";
import type { Pane } from "../model/panes.ts";
import { redraw } from "../model/redraw.ts";
import type { PanePart } from "../model/view-part.ts";

const DICTATION = Symbol("dictation");
const RECORDING_STATES = ["recording", "locked", "transcribing"];
/** States of the backend in which nobody tells that the dictation has ended. */
const OUTAGES = ["backend_offline", "backend_recovering", "backend_starting"];

const dictation = ownState(() => ({
  /** False where dictation can never work, as on a computer without the program for it. */
  isOffered: false,
  pending: false,
  recording: false,
}));
/** On Windows no pill shows, so the button also ends the dictation. */
const isWindows = () => window.zpDash.platform === "win32";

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
  window.zpDash.onAppFeaturesChanged(followSupport);
  window.zpDash.getAppFeatures().then(followSupport, () => {});
  window.zpBackend.onEvent((event) => {
    if (event.type !== "state" && !OUTAGES.includes(event.type)) return;
    dictation.recording = event.type === "state" && RECORDING_STATES.includes(event.state);
    redraw.topic(DICTATION);
  });
  window.zpWindowsDictation.onChange(({ state, busy }) => {
    Object.assign(dictation, { recording: state === "recording", pending: busy });
    redraw.topic(DICTATION);
  });
}

/** Where dictation is only switched off, the button stays and its press says where to turn it on. */
function followSupport(features: AppFeatures | undefined): void {
  if (!features) return;
  dictation.isOffered = features.dictationOffered;
  redraw.topic(DICTATION);
}

function paintDictateButton(pane: Pane): void {
  const button = pane.part("agentDictateBtn");
  const { isOffered, pending, recording } = dictation;
  button.hidden = !isOffered;
  button.disabled = pending || (recording && !isWindows());
  button.ariaPressed = String(recording);
  if (pending) describe(button, isWindows() ? "One moment..." : "Starting dictation...");
  else if (!recording) describe(button, "Dictate");
  else if (isWindows()) describe(button, "Finish dictating");
  else describe(button, "Dictating. Finish or cancel with the tick or X above this box.");
}

async function startDictation(pane: Pane): Promise<void> {
  if (dictation.pending) return;
  messageBox(pane).focus();
  if (isWindows()) {
    const problem = await toggleOnWindows();
    if (problem) flashNote(problem, "error");
    return;
  }
  if (dictation.recording) return;
  dictation.pending = true;
  redraw.topic(DICTATION);

  const { x, y, width, height } = pane.part("agentComposer").getBoundingClientRect();
  const answer = await window.zpAgent.startDictation({ x, y, width, height }).catch(() => undefined);
  if (!answer?.ok) flashNote(answer?.error || "Dictation could not start.", "error");
  dictation.pending = false;
  redraw.topic(DICTATION);
}

/** Returns what went wrong, or an empty text. */
async function toggleOnWindows(): Promise<string> {
  const answer = await answerOf(window.zpWindowsDictation.request({ action: "toggle" }));
  if (!answer.ok) return answer.error || "Dictation could not start.";
  if (!("enabled" in answer)) return "";
  return answer.enabled ? answer.error : "Turn dictation on in Settings.";
}
