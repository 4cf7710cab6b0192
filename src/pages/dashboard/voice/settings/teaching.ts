/** Three sentences, read one after another, from which Wren learns a voice. No sound stays when it is over. */
import type { VoiceLockStatus } from "../../../../common/contract/records/voice.ts";
import { busy } from "../../../design/busy.ts";
import { h, setText } from "../../../design/elements.ts";
import { inlineResult } from "../../../design/hud.ts";
import { answerOf } from "../../../shared/main-answers.ts";
import { rowButton } from "../../../shared/settings-rows.ts";
import { openMicrophone } from "../talk/browser-devices.ts";
import type { Microphone, MicTap } from "../talk/devices.ts";
import { tamselVoiceTap } from "../talk/mic-tap.ts";
import { noMicrophone } from "../talk/microphone-words.ts";

/** A recording that isn't ended by the user ends after this time. */
const LOCK_MAX_MS = 15_000;
const METER_MS = 60;
const BARS = 10;
const LOCK_SENTENCES = [
  "Open my latest chat and tell me what changed since this morning.",
  "Remind me at four o'clock to check the build and send the notes.",
  "Read the last answer out loud, then pause the music for a while.",
];

export interface TeachingParts {
  sentenceCount(): number;
  minSeconds(): number;
  taught(state: VoiceLockStatus): void;
  /** Called when the user has cancelled. `state` holds what had been saved just before that. */
  cancelled(state: VoiceLockStatus): void;
  closed(): void;
}

interface Teaching {
  microphone: Microphone;
  tap: MicTap;
  /** The recording of each sentence, or "" until it has been read. */
  clips: string[];
  /** Where the recording began, on the tap's clock. -1 while nothing is recorded. */
  recordingFrom: number;
  stopAlone?: number | undefined;
  meter: number;
}

export function createTeaching({ sentenceCount, minSeconds, taught, cancelled, closed }: TeachingParts) {
  const step = h("p", { id: "voiceLockStep" });
  const line = h("p", { id: "voiceLockLine" });
  const meter = h(
    "div",
    { id: "voiceLockMeter", "aria-hidden": "true" },
    ...Array.from({ length: BARS }, () => h("i")),
  );
  const result = h("div", { id: "voiceLockResult", class: "voice-result", role: "status" });
  const record = Object.assign(rowButton("Record", onRecord, "t-btn--primary"), { id: "voiceLockRecord" });
  const cancel = Object.assign(rowButton("Cancel", onCancel), { id: "voiceLockCancel" });
  const element = h(
    "div",
    { id: "voiceLockTeachPanel", class: "voice-teach", hidden: true },
    step,
    line,
    meter,
    result,
    h("div", { class: "settings-controls" }, cancel, record),
  );
  let teaching: Teaching | null = null;
  let isOpening = false;

  /** Resolves to the reason why the teaching can't begin, or to "". */
  async function open(): Promise<string> {
    if (teaching || isOpening) return "";
    isOpening = true;
    try {
      // Opened in the same way as for a talk, so that the samples sound like the user does there.
      const microphone = await openMicrophone().catch(() => null);
      if (!microphone) return noMicrophone();
      const tap = await tamselVoiceTap.createMicTap(microphone).catch((error: Error) => error);
      if (tap instanceof Error) {
        microphone.close();
        return `Could not listen to the microphone: ${tap.message}`;
      }
      if (!isOpening) {
        tap.close();
        microphone.close();
        return "";
      }
      begin(microphone, tap);
      return "";
    } finally {
      isOpening = false;
    }
  }

  function begin(microphone: Microphone, tap: MicTap): void {
    // The models that tell voices apart are loaded, or first downloaded, while the user reads.
    window.zpVoice.lock.prepare().catch(() => {});
    const clips = Array.from({ length: sentenceCount() }, () => "");
    const drawing = window.setInterval(() => drawMeter(tap.level()), METER_MS);
    teaching = { microphone, tap, clips, recordingFrom: -1, meter: drawing };
    element.hidden = false;
    result.replaceChildren();
    draw();
    record.focus();
  }

  function drawMeter(level: number): void {
    const lit = Math.min(Math.round(BARS * 2.2 * Math.sqrt(level)), BARS);
    for (const [at, bar] of [...meter.children].entries()) bar.classList.toggle("is-lit", at < lit);
  }

  function draw(): void {
    if (!teaching) return;
    const { clips, recordingFrom } = teaching;
    const empty = clips.indexOf("");
    const at = empty < 0 ? clips.length - 1 : empty;
    const isRecording = recordingFrom >= 0;
    const what = isRecording
      ? "Reading... press Done at the end."
      : "Press Record, read it at your normal pace, then press Done.";
    setText(step, `Sentence ${at + 1} of ${clips.length}. ${what}`);
    setText(line, LOCK_SENTENCES[at] ?? "");
    const hasSome = clips.some(Boolean);
    setText(record, isRecording ? "Done" : empty < 0 ? "Try again" : hasSome ? "Record next" : "Record");
  }

  function onRecord(): void {
    if (!teaching) return;
    if (!teaching.clips.includes("")) void save();
    else if (teaching.recordingFrom >= 0) finishSentence();
    else {
      teaching.recordingFrom = teaching.tap.nowMs();
      teaching.stopAlone = window.setTimeout(finishSentence, LOCK_MAX_MS);
      result.replaceChildren();
      draw();
    }
  }

  function finishSentence(): void {
    if (!teaching) return;
    const { tap, clips, recordingFrom, stopAlone } = teaching;
    clearTimeout(stopAlone);
    teaching.recordingFrom = -1;
    const { pcm, seconds } = tap.clip(recordingFrom, tap.nowMs());
    if (seconds < minSeconds())
      inlineResult(result, "That was too short. Press Record and read the whole sentence.", { error: true });
    else {
      clips[clips.indexOf("")] = pcm;
      inlineResult(result, "Got it.");
    }
    draw();
    if (!clips.includes("")) void save();
  }

  async function save(): Promise<void> {
    const own = teaching;
    if (!own) return;
    setText(result, "Saving your voiceprint...");
    const answer = await busy(record, () => answerOf(window.zpVoice.lock.enroll(own.clips)));
    if (!answer || teaching !== own) return;
    if (answer.ok) {
      close();
      return taught(answer);
    }
    if ("clip" in answer && answer.clip !== undefined) own.clips[answer.clip] = "";
    inlineResult(result, answer.error || "Could not save your voice. Try again.", { error: true });
    draw();
  }

  async function onCancel(): Promise<void> {
    close();
    const answer = await answerOf(window.zpVoice.lock.stopEnrolling());
    if (answer.ok) cancelled(answer);
  }

  function close(): void {
    isOpening = false;
    if (!teaching) return;
    clearTimeout(teaching.stopAlone);
    clearInterval(teaching.meter);
    teaching.tap.close();
    teaching.microphone.close();
    teaching = null;
    element.hidden = true;
    drawMeter(0);
    result.replaceChildren();
    closed();
  }

  return { element, open, close, isOpen: () => teaching !== null };
}
