/** The card on which Wren learns the user's voice, and is told to answer no other. */
import type { VoiceLockStatus } from "../../../../common/contract/records/voice.ts";
import { dialog } from "../../../design/dialog.ts";
import { setText } from "../../../design/elements.ts";
import { fullDate } from "../../../shared/formats.ts";
import { answerOf } from "../../../shared/main-answers.ts";
import { here, onMac } from "../../../shared/platform-words.ts";
import { group, row, rowButton, switchButton } from "../../../shared/settings-rows.ts";
import { WREN_VOICE_LOCK } from "../wren-events.ts";
import { hintOf, NOT_SAVED } from "./settings-model.ts";
import { createTeaching } from "./teaching.ts";

const NOT_TAUGHT = "Not taught yet. You read three short sentences. It stays on this Mac.";

export function createVoiceLockCard() {
  let state: VoiceLockStatus | null = null;

  const toggle = Object.assign(switchButton("Only answer my voice", false, flip), {
    id: "swWrenVoiceLock",
    disabled: true,
  });
  const lockRow = row({ title: "Only answer my voice", words: "voice lock", description: " " }, toggle);
  const lockHint = hintOf(lockRow, () => {
    if (!state?.enrolled)
      return "Teach Wren your voice first. Then other people, the TV and Wren's own echo are ignored.";
    return state.on
      ? 'On. Very short words, like a lone "yes", are ignored too: say a few words.'
      : "Off. Wren answers anyone it hears.";
  });

  const forget = Object.assign(rowButton("Forget", askForget), { id: "voiceLockForget", hidden: true });
  // Disabled until it is known whether this computer can tell voices apart.
  const teach = Object.assign(rowButton("Teach Wren my voice", openTeaching), {
    id: "voiceLockTeach",
    disabled: true,
  });
  const printRow = row({ title: "Voiceprint", description: NOT_TAUGHT }, forget, teach);
  const printHint = hintOf(printRow, () => here(printWords()));
  const teaching = createTeaching({
    sentenceCount: () => state?.sentences ?? 3,
    minSeconds: () => state?.minSeconds ?? 2.5,
    taught(learnt) {
      take(learnt);
      lockHint.flash("Saved. Wren answers only your voice from your next talk.");
    },
    cancelled: take,
    closed: draw,
  });

  function printWords(): string {
    if (state && !state.available)
      return onMac()
        ? "Not available on this Mac. It needs Apple silicon."
        : "Not available on this Mac: the program that tells voices apart is missing.";
    if (!state?.enrolled) return NOT_TAUGHT;
    const taught = new Date(state.enrolledAt ?? "").getTime();
    return `Taught${taught ? ` on ${fullDate(taught)}` : ""}. Kept on this Mac only.`;
  }

  function draw(): void {
    if (!state) return;
    const { available, enrolled, on } = state;
    toggle.ariaChecked = String(on);
    toggle.disabled = !enrolled || !available;
    setText(teach, enrolled ? "Teach again" : "Teach Wren my voice");
    teach.disabled = !available || teaching.isOpen();
    forget.hidden = !enrolled;
    lockHint.draw();
    printHint.draw();
  }

  /** Keeps the new state, and tells a talk that is on. */
  function take(next: VoiceLockStatus): void {
    state = next;
    window.dispatchEvent(new CustomEvent(WREN_VOICE_LOCK, { detail: { on: next.on } }));
    draw();
  }

  async function refresh(): Promise<void> {
    const read = await window.zpVoice.lock.status().catch(() => null);
    if (typeof (read as VoiceLockStatus | null)?.enrolled !== "boolean") return;
    state = read as VoiceLockStatus;
    draw();
  }

  async function flip(wanted: boolean): Promise<void> {
    toggle.ariaChecked = String(wanted);
    const answer = await answerOf(window.zpVoice.lock.setOn(wanted));
    if (!answer.ok) {
      toggle.ariaChecked = String(!wanted);
      return lockHint.flash(answer.error || NOT_SAVED, { error: true });
    }
    take(answer);
    lockHint.flash(
      answer.on
        ? "On from your next talk. Wren answers only your voice."
        : "Off. Wren answers anyone it hears.",
    );
  }

  async function openTeaching(): Promise<void> {
    printHint.clear();
    const refusal = await teaching.open();
    if (refusal) printHint.flash(refusal, { error: true });
    draw();
  }

  function askForget(): void {
    dialog.open({
      kind: "alert",
      icon: "trash",
      title: "Forget your voiceprint?",
      text: "Wren goes back to answering anyone it hears. You can teach it your voice again at any time.",
      buttons: [
        { label: "Forget", danger: true, act: forgetVoice },
        { label: "Cancel", primary: true, default: true, cancel: true },
      ],
    });
  }

  async function forgetVoice(): Promise<void> {
    const answer = await answerOf(window.zpVoice.lock.forget());
    if (answer.ok) take(answer);
    else printHint.flash(answer.error || "Could not forget it. Try again.", { error: true });
  }

  return {
    element: group(
      { title: "Your voice", words: "voice lock voiceprint" },
      lockRow,
      printRow,
      teaching.element,
    ),
    refresh,
    closeTeaching: teaching.close,
  };
}
