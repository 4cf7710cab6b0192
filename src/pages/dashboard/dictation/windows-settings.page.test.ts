import { assertAccessible } from "../../../../test/pages/accessibility.ts";
import { assert, person, picture, test, until } from "../../../../test/pages/harness.ts";
import type { WindowsDictationCommand, WindowsDictationStatus } from "../../../common/contract/dictation.ts";
import { control, openSettings, seen, texts, toast } from "../settings/settings.fixture.ts";

const STATUS: WindowsDictationStatus = {
  enabled: true,
  state: "idle",
  text: "",
  error: "",
  shortcut: "Right Ctrl",
  key: { code: "ControlRight", mods: [] },
  locked: false,
  ready: true,
  busy: false,
};

async function open({ agy = { installed: true, signedIn: null as boolean | null }, dictation = true } = {}) {
  const asked: WindowsDictationCommand[] = [];
  const world = { agy, refusal: "", push: (_: Partial<WindowsDictationStatus>) => {} };
  const listeners: ((status: WindowsDictationStatus) => void)[] = [];
  world.push = (changes) => listeners.forEach((hear) => void hear({ ...STATUS, ...changes }));
  const zpWindowsDictation: typeof window.zpWindowsDictation = {
    onChange(listener) {
      listeners.push(listener);
      return () => {};
    },
    async request(command) {
      asked.push(command);
      if (command.action === "agy") return { ok: true, agy: world.agy };
      if (command.action !== "key") return { ok: true, ...STATUS };
      if (world.refusal) return { ok: false, error: world.refusal };
      const shortcut = [...command.key.mods, command.key.code].join("+");
      return { ok: true, ...STATUS, shortcut, key: command.key };
    },
  };
  const frame = await openSettings("dictation", {
    platform: "win32",
    features: { dictation, dictationOffered: true },
    prepare: () => Object.assign(window, { zpWindowsDictation }),
  });
  const actions = () =>
    asked.splice(0).map((command) => ("on" in command ? `pause ${command.on}` : command.action));
  await until(() => asked.some(({ action }) => action === "agy"));
  actions();
  return { frame, asked, actions, world };
}

test("on Windows only the rows show that do something there", async () => {
  await open();
  await until(() => texts(".settings-row-title").length > 0);
  assert.deepEqual(texts(".settings-row-title"), [
    "Use dictation",
    "Dictation key",
    "Hands-free dictation",
    "Show dictation animation",
    "Live transcription",
    "Send with Return",
  ]);
  assert.ok(
    texts(".t-set-row__sub").includes("Hold a key and speak in any app. agy sends your voice to Google."),
  );
  await assertAccessible("the rows");
});

test("a key is recorded from this page: a modifier let go alone, or a combination", async () => {
  const { actions } = await open();
  await person.click(control("Change dictation key: Right Ctrl"));
  // `person` can't press the right Shift instead of the left one.
  for (const type of ["keydown", "keyup"])
    window.dispatchEvent(new KeyboardEvent(type, { key: "Shift", code: "ShiftRight" }));
  await until(() => toast() === "Dictation key changed to ShiftRight");
  assert.deepEqual(actions(), ["pause true", "key"]);
  await person.click(control("Change dictation key: ShiftRight"));
  await person.press("Control+Alt+Space");
  await until(() => toast() === "Dictation key changed to Control+Alt+Space");
  await person.click(control("Use Right Ctrl"));
  await until(() => toast() === "Dictation key changed to ControlRight");
});

test("a refused key is explained under the row, and the old one listens again", async () => {
  const { actions, world } = await open();
  world.refusal = "Q is used for typing.";
  await person.click(control("Change dictation key: Right Ctrl"));
  await person.press("q");
  await until(() => texts("[role=alert]").includes("Q is used for typing."));
  assert.deepEqual(actions(), ["pause true", "key", "pause false"]);
  await picture("windows-dictation-refused-key");
  await assertAccessible("a refused key");

  await person.click(control("Change dictation key: Right Ctrl"));
  assert.deepEqual(texts("[role=alert] span"), []);
  await person.press("Escape");
  assert.deepEqual(actions(), ["pause true", "pause false"]);
  control("Change dictation key: Right Ctrl");
});

test("agy has a row while it is missing or signed out, also when dictation is off", async () => {
  const { frame, world } = await open({ agy: { installed: false, signedIn: false }, dictation: false });
  await until(() => texts(".settings-row-title").includes("agy"));
  assert.deepEqual(texts(".settings-row-title"), ["Use dictation", "agy"]);
  control("Install agy");
  world.agy = { installed: true, signedIn: false };
  world.push({ state: "error", error: "Install agy in Settings > Agents, then sign in." });
  await until(() => seen("button").some((button) => button.textContent === "Sign in to agy"));
  await person.click(control("Sign in to agy"));
  await until(() => !texts(".settings-row-title").includes("agy"));
  world.agy = { installed: true, signedIn: null };
  await frame.showView("settings", "dictation");
  await until(() => texts(".settings-row-title").join() === "Use dictation");
});
