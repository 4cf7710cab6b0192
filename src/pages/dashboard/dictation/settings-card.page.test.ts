import { assert, person, test, until } from "../../../../test/pages/harness.ts";
import { bridge, control, openSettings, texts, toast } from "../settings/settings.fixture.ts";

const SHORTCUT = { accelerator: "Control+Option+D", display: "⌃⌥D", enabled: true, registered: true };

function open(request: (method: string, path: string) => unknown = () => ({ status: 0 })) {
  const prepare = () => bridge.answer("request" as never, request as never);
  return openSettings("dictation", {
    platform: "darwin",
    features: { dictation: true, dictationOffered: true },
    prepare,
  });
}

test("where dictation can't run, one row says why", async () => {
  await openSettings("dictation", {
    platform: "darwin",
    features: { dictationUnavailableReason: "It needs another chip." },
  });
  assert.deepEqual(texts(".settings-row .t-set-row__text, .settings-value, .t-switch"), [
    "Use dictationIt needs another chip.",
    "Not available",
  ]);
});

test("the backend's switches are read and written, and the level follows its events", async () => {
  let volume = 35;
  const written: string[] = [];
  await open((method, path) =>
    method === "GET"
      ? { status: 200, data: { enabled: true, volume } }
      : { status: written.push(path) && 503 },
  );
  const level = () => texts(".t-set-row__sub").find((text) => text.startsWith("Keeps"));
  await until(() => level()?.endsWith("Now 35 of 100."));
  volume = 70;
  bridge.push("onEvent", { type: "mic_level_adjusted" });
  await until(() => level()?.endsWith("Now 70 of 100."));

  await person.click(control("Send with Return"));
  await until(toast);
  assert.deepEqual(
    [written, control("Send with Return").ariaChecked],
    [["/api/auto-enter?enabled=false"], "true"],
  );
});

test("only the key of the running capture is saved, and a click elsewhere ends a capture", async () => {
  await open();
  bridge.answer("captureDictationKey", () => ({ ok: true }));
  bridge.answer("setDictationHotkey", () => ({ ok: true, hotkey: { keycode: 0, code: "KeyA", label: "A" } }));
  const ids = () => bridge.calls("captureDictationKey").flat();
  await person.click(control("Change dictation key: Fn"));
  await person.click(document.querySelector("#view-settings h2")!);
  await person.click(control("Change dictation key: Fn"));
  assert.equal(ids()[1], "");

  bridge.push("onDictationKeyCaptured", { id: ids()[0], keycode: 1 });
  bridge.push("onDictationKeyCaptured", { id: ids()[2], keycode: 0 });
  await until(() => toast() === "Dictation key changed to A");
  assert.deepEqual(
    [bridge.calls("setDictationHotkey"), control("Use Fn").hidden],
    [[[{ keycode: 0 }]], false],
  );
});

test("a refused shortcut puts the old one back in force, and Delete turns it off", async () => {
  await open();
  bridge.answer("resumeDictionaryShortcut", () => SHORTCUT);
  bridge.answer("setDictionaryShortcut", (press) =>
    press
      ? { ...SHORTCUT, ok: false, error: "Use at least two modifier keys." }
      : { ...SHORTCUT, display: "Off", enabled: false, ok: true },
  );
  const button = [...document.querySelectorAll("button")].find((one) =>
    one.ariaLabel?.startsWith("Change Add to"),
  )!;
  button.focus();
  await person.press("Enter");
  await person.press("Shift+D");
  await until(() => bridge.calls("resumeDictionaryShortcut").length === 1);
  assert.deepEqual(
    [toast(), bridge.calls("setDictionaryShortcut").length],
    ["Use at least two modifier keys.", 1],
  );
  await person.press("Enter");
  await person.press("Delete");
  await until(() => button.textContent === "Off");
});
