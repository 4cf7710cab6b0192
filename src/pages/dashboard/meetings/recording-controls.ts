/** The buttons that start and end a recording, and all that counts on while it runs. */
import { meetingDuration } from "../../../common/rules/meetings/formats.ts";
import { isSecondClick } from "../../design/double-click.ts";
import { describe, h, setText } from "../../design/elements.ts";
import { changedLate } from "../../design/late-change.ts";
import { everySecond } from "../../design/motion.ts";
import { type MeetingsModel, sayWhy } from "./model.ts";
import { createRecorderDock, type RecorderDock } from "./recorder-dock.ts";

export interface RecordingControlsParts {
  /** Called before a recording begins. */
  starting(): void;
  /** Called every second. */
  tick(elapsedMs: number): void;
}

export interface RecordingControls {
  /** Starts a recording, and stops one that runs. */
  button: HTMLButtonElement;
  /** The button on the page that is shown before the first meeting. */
  recordNow: HTMLButtonElement;
  dock: RecorderDock;
}

export function createRecordingControls(
  model: MeetingsModel,
  parts: RecordingControlsParts,
): RecordingControls {
  const { state } = model;
  const label = h("span", {}, "Record");
  const button = h(
    "button",
    { type: "button", class: "t-btn t-btn--sm meetings-record", click: recordOrStop },
    h("i", { class: "t-dot t-dot--danger" }),
    label,
  );
  const recordNow = h(
    "button",
    { type: "button", class: "t-btn t-btn--primary", click: record },
    "Record a call now",
  );
  const stopButton = h("button", { type: "button", class: "t-btn t-btn--sm", click: stop }, "Stop");
  const dock = createRecorderDock(stopButton);

  async function record(): Promise<void> {
    button.disabled = recordNow.disabled = true;
    parts.starting();
    await model.startRecording().catch(sayWhy);
    button.disabled = recordNow.disabled = false;
  }

  async function stop(): Promise<void> {
    button.disabled = stopButton.disabled = true;
    await model.stopRecording().catch(sayWhy);
    button.disabled = stopButton.disabled = false;
  }

  function recordOrStop(event: MouseEvent): void {
    if (!isSecondClick(event)) void (state.recording ? stop() : record());
  }

  function draw(): void {
    const { recording } = state;
    everySecond(tick, recording !== null && !recording.isStopping);
    // When a call ends by itself, the button that would have stopped it starts a new recording. A press that
    // comes just then is dropped.
    if (!recording && button.classList.contains("is-recording")) changedLate(button);
    button.classList.toggle("is-recording", recording !== null);
    describe(button, !recording ? "Record a call" : recording.isStopping ? "Stopping" : "Stop recording");
    if (!recording) setText(label, "Record");
    else if (recording.isStopping) dock.setTime("Stopping…");
    else tick();
  }

  function tick(): void {
    const startedAt = state.recording?.startedAt;
    const elapsed = startedAt ? Date.now() - startedAt : 0;
    dock.setTime(`Recording ${meetingDuration(elapsed)}`);
    setText(label, meetingDuration(elapsed));
    button.ariaLabel = `Stop recording, ${meetingDuration(elapsed)}`;
    parts.tick(elapsed);
  }

  model.on(["recording"], draw);
  model.onEvent((event) => event.type === "meeting_partial" && event.text && dock.heard());
  return { button, recordNow, dock };
}
