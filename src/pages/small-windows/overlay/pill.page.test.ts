import "./overlay.css";
import { assertAccessible } from "../../../../test/pages/accessibility.ts";
import { assert, person, picture, seenText, test, until } from "../../../../test/pages/harness.ts";
import type { BackendEvent } from "../../../common/contract/records/backend.ts";
import { buildPill } from "./pill.ts";

function openPill() {
  const hear: Record<string, (payload: unknown) => void> = {};
  const listen = (name: string) => (listener: () => void) => Object.assign(hear, { [name]: listener });
  const seen = { visible: false, words: "", size: { width: 0, height: 0 }, requests: [] as string[] };
  Object.assign(window, {
    pallmoor: {
      overlaySetVisible: (visible: boolean) => Object.assign(seen, { visible }),
      overlaySetSize: (size: object) => Object.assign(seen, { size }),
      overlaySetTranscript: (words: string) => Object.assign(seen, { words }),
      overlayPressStamp: () => seen.requests.push("press"),
      onBatteryWarning: listen("battery"),
      onLiveTranscript: listen("words"),
      onOverlayPrefs: listen("prefs"),
    },
    zpBackend: {
      onEvent: listen("event"),
      request: async (method: string, path: string) => seen.requests.push(`${method} ${path}`),
    },
  });
  const pill = buildPill();
  document.body.append(pill);
  function say(...events: BackendEvent[]): void {
    for (const event of events) hear.event!(event);
  }
  const state = (name: "idle" | "recording" | "locked" | "transcribing") =>
    ({ type: "state", state: name }) as const;
  return {
    pill,
    hear,
    seen,
    say,
    state,
    heard: (text: string) => ({ type: "transcript_partial", text }) as const,
  };
}

test("the words stay until they are pasted, silence ends without a word, and an error outlasts the idle state", async () => {
  const { pill, seen, say, state, heard } = openPill();
  say(state("recording"), heard("Hello"), state("transcribing"), heard("too late"));
  assert.deepEqual([seen.visible, seen.words], [true, "Hello"]);
  say({ type: "dictation" } as BackendEvent, state("idle"));
  assert.deepEqual([seen.visible, seen.words], [false, ""]);

  say(state("recording"), { type: "mic_silence", active: true });
  assert.match(seenText(pill), /Check your mic/);
  await assertAccessible("the pill with a hint");
  say({ type: "mic_silence", active: false }, state("idle"));
  assert.equal(seen.visible, false);

  say(state("recording"), { type: "error", reason: "no_speech" }, state("idle"));
  assert.deepEqual([seen.visible, seenText(pill)], [true, "Didn't catch that. Try again."]);
  await until(() => !seen.visible);
});

test("a notice of the backend waits for its end, and the two switches take effect in the middle of a dictation", async () => {
  const { pill, hear, seen, say, state, heard } = openPill();
  say({ type: "backend_recovering", message: "Applying changes..." }, state("idle"));
  assert.deepEqual([seen.visible, seenText(pill)], [true, "Applying changes…"]);
  const { width } = pill.getBoundingClientRect();
  assert.equal(seen.size.width, Math.ceil(width) + 32);
  say({ type: "backend_ready" });
  assert.equal(seen.visible, false);

  say(state("recording"), heard("Hello"));
  hear.words!(false);
  assert.equal(seen.words, "");
  hear.prefs!({ showWaveform: false });
  assert.equal(seen.visible, false);
  hear.prefs!({ showWaveform: true });
  assert.equal(seen.visible, true);
});

test("a hands-free dictation ends by the pill's buttons, and a press is told before its click", async () => {
  const { pill, seen, say, state } = openPill();
  say(state("recording"), state("locked"), { type: "level", value: 7 });
  await picture("pill-hands-free");
  await person.click(pill.querySelector("[title='Finish and paste']")!);
  await person.click(pill.querySelector("[title=Cancel]")!);
  assert.deepEqual(seen.requests, [
    "press",
    "POST /api/dictation/stop?cancel=false",
    "press",
    "POST /api/dictation/stop?cancel=true",
  ]);
  await assertAccessible("the hands-free pill");
});
