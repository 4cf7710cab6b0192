import { assertAccessible } from "../../../../../test/pages/accessibility.ts";
import { assert, person, picture, test, until } from "../../../../../test/pages/harness.ts";
import type {
  VoiceLockStatus,
  VoiceSettings,
  VoiceStatus,
} from "../../../../common/contract/records/voice.ts";
import { control, openSettings, seen } from "../../settings/settings.fixture.ts";
import { tamselVoiceTap } from "../talk/mic-tap.ts";
import { WREN_ENABLED, WREN_VOICE_LOCK } from "../wren-events.ts";

const SETTINGS: VoiceSettings = {
  name: "Marin",
  userName: "",
  voice: "marin",
  model: "gpt-realtime-mini",
  style: "",
  pause: "normal",
  seeScreen: false,
  enabled: true,
};

test("a change is saved at once, and one that isn't goes back and says why", async () => {
  const main = await openWrenSettings();
  control("Marin" + "Best quality").focus();
  await person.press("ArrowUp");
  await until(() => main.saved.length === 1);
  assert.deepEqual(main.saved.pop(), { voice: "verse" });
  assert.equal(document.activeElement!.textContent, "Verse");
  await until(() => resultOf("voiceSetList") === "Verse saved. Used the next time you start talking.");

  main.refuse = "The disk is full.";
  await person.click(control("Long"));
  await until(() => resultOf("voiceSetPauseList") === "The disk is full.");
  assert.equal(control("Normal" + "Default").ariaChecked, "true");
  await person.click(control("Turn on Wren"));
  await until(() => control("Turn on Wren").ariaChecked === "true");
  assert.ok(control("Let Wren see your screen").disabled, "only a Mac can");

  main.refuse = "";
  const name = control<HTMLInputElement>("Agent's name");
  name.select();
  await person.type(" ");
  await person.press("Enter");
  await until(() => name.value === "Marin");
  // The user closes the window without leaving the field.
  control("Your name").focus();
  await person.type("Ada");
  await until(() => main.saved.some((change) => "userName" in change));
  // Chromium tells of no change when a field is left as it was found.
  await person.press("Control+A");
  await person.press("Delete");
  await person.press("Enter");
  await until(() => main.saved.some((change) => "userName" in change && change.userName === ""));

  const heard: unknown[] = [];
  window.addEventListener(WREN_ENABLED, (event) => heard.push((event as CustomEvent).detail));
  await person.click(control("Turn on Wren"));
  await until(() => heard.length === 1);
  assert.deepEqual(heard, [{ enabled: false }]);
});

test("a key is asked for, checked, and never shown again", async () => {
  const main = await openWrenSettings({ hasKey: false, keyEnding: "" });
  const field = control<HTMLInputElement>("OpenAI API key");
  field.focus();
  await person.type("sk-short");
  assert.ok(control("Save key").disabled);
  await person.type("-but-then-long-enough");
  await person.click(control("Save key"));
  await until(() => seen("#voiceSetKeyEnding").length > 0);
  assert.equal(seen("#voiceSetKeyEnding")[0]!.textContent, "Ends in ough");
  assert.equal(field.value, "");

  await person.click(control("Replace"));
  main.refuse = "That does not look like an OpenAI API key.";
  await person.type("sk-another-one-that-is-refused");
  await person.click(control("Save key"));
  await until(() => field.ariaInvalid === "true");
  await person.click(control("Cancel"));
  await until(() => seen("#voiceSetKeyForm").length === 0);
});

test("without the program that tells voices apart, the voice lock says so", async () => {
  const main = await openWrenSettings();
  await until(() =>
    document.getElementById("voiceLockCard")!.textContent.includes("Not available on this computer"),
  );
  assert.ok(control("Teach Wren my voice").disabled);
  assert.ok(control("Only answer my voice").disabled);

  // Once the voice is taught, the lock can be turned off, also for the talk that is on.
  Object.assign(main.lock, { available: true, enrolled: true, on: true, enrolledAt: "2026-01-05T09:00:00Z" });
  await person.click(control("General"));
  await person.click(control("Wren"));
  await until(() => control("Only answer my voice").ariaChecked === "true");
  const heard: unknown[] = [];
  window.addEventListener(WREN_VOICE_LOCK, (event) => heard.push((event as CustomEvent).detail));
  await person.click(control("Only answer my voice"));
  await until(() => heard.length === 1);
  assert.deepEqual(heard, [{ on: false }]);
});

test("Cancel also stops a voiceprint that is being saved", async () => {
  const main = await openWrenSettings();
  Object.assign(main.lock, { available: true });
  await person.click(control("General"));
  await person.click(control("Wren"));
  await until(() => !control<HTMLButtonElement>("Teach Wren my voice").disabled);

  navigator.mediaDevices.getUserMedia = async () => new MediaStream();
  tamselVoiceTap.createMicTap = async () => ({
    nowMs: () => 0,
    level: () => 0,
    clip: () => ({ pcm: "AAAA", seconds: 3 }),
    close() {},
  });
  const asked: string[] = [];
  const { promise: saving, resolve: endSaving } = Promise.withResolvers<object>();
  Object.assign(window.zpVoice.lock, {
    prepare: async () => ({ ok: true }),
    enroll(clips: string[]) {
      asked.push(`save ${clips.length}`);
      return saving;
    },
    async stopEnrolling() {
      asked.push("stop");
      endSaving({ ok: false, error: "Stopped." });
      return { ok: true, ...main.lock };
    },
  });
  await person.click(control("Teach Wren my voice"));
  for (const label of ["Record", "Done", "Record next", "Done", "Record next", "Done"]) {
    await until(() => seen("#voiceLockRecord")[0]?.textContent === label);
    await person.click(seen("#voiceLockRecord")[0]!);
  }
  await until(() => asked.length === 1);
  await person.click(seen("#voiceLockCancel")[0]!);
  await until(() => asked.length === 2);
  assert.deepEqual(asked, ["save 3", "stop"]);
  assert.equal(seen("#voiceLockTeachPanel").length, 0);
});

test("the page is accessible and fits a narrow and a wide window", async () => {
  await openWrenSettings();
  await assertAccessible("Settings > Wren");
  for (const width of [720, 1440]) {
    await person.resize(width, 900);
    const content = seen(".settings-content")[0]!;
    assert.ok(content.scrollWidth <= content.clientWidth, `at ${width}`);
    await picture(`settings-wren-${width}`);
    document.getElementById("voiceKeyCard")!.scrollIntoView({ block: "end" });
    await picture(`settings-wren-end-${width}`);
  }
});

const resultOf = (list: string) => document.getElementById(`${list}Result`)!.textContent;

async function openWrenSettings(status: Partial<VoiceStatus> = {}) {
  const lock: VoiceLockStatus = {
    available: false,
    enrolled: false,
    on: false,
    enrolledAt: null,
    sentences: 3,
    minSeconds: 2.5,
  };
  const main = { refuse: "", saved: [] as object[], lock };
  const stored = { ok: true, available: true, hasKey: true, keyEnding: "abcd", ...SETTINGS, ...status };
  const answer = (facts: object) =>
    main.refuse ? { ok: false, error: main.refuse } : { ok: true, ...facts };
  Object.assign(window, {
    zpVoice: {
      status: async () => ({ ...stored }),
      async setSettings(change: object) {
        main.saved.push(change);
        if (main.refuse) return answer({});
        Object.assign(stored, change);
        stored.name = stored.name.trim() || "Marin";
        return answer(stored);
      },
      async setKey(key: string) {
        if (!main.refuse) Object.assign(stored, { hasKey: true, keyEnding: key.slice(-4) });
        return answer({});
      },
      lock: {
        status: async () => ({ ...lock }),
        async setOn(on: boolean) {
          lock.on = on;
          return answer(lock);
        },
      },
    },
  });
  await openSettings("voice", { features: { wren: true } });
  await until(() => seen("[role=radio][aria-checked=true]").length === 3);
  return main;
}
