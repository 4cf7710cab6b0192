import assert from "node:assert/strict";
import { mkdirSync, readdirSync, readFileSync, renameSync, symlinkSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import test from "node:test";
import { freshStores } from "./settings.fixture.ts";

test("a change keeps the other keys, and only true or false overrules a switch's default", (t) => {
  const { settings } = freshStores(t);
  settings.writeSettingsOrThrow({
    agentCaffeinate: "no",
    agentSendNow: 1,
    agentModePicker: false,
    ofALaterVersion: [1],
    gone: 1,
  });
  settings.writeSettingsOrThrow({
    agentNewWorktree: true,
    gone: undefined,
    dictationHotkey: { keycode: "61" },
  });
  const switches = ["agentCaffeinate", "agentSendNow", "agentModePicker", "agentNewWorktree"] as const;
  assert.deepEqual(switches.map(settings.isOn), [true, false, false, true]);
  assert.deepEqual(
    [settings.readSettings().ofALaterVersion, "gone" in settings.readSettings()],
    [[1], false],
  );
  assert.equal(settings.currentDictationHotkey().code, "Fn");
});

test("a damaged file changes no setting of the running app, and is kept beside the new one", (t) => {
  for (const damaged of ['{"agentTheme":"light","agentSe', "[1]"]) {
    const { dataDir, settings, reported } = freshStores(t);
    const file = join(dataDir, "settings.json");
    writeFileSync(file, damaged);
    assert.deepEqual(settings.readSettings(), {}, "at the start");
    writeFileSync(file, '{"autoUpdateAgents":false}');
    assert.equal(settings.isOn("autoUpdateAgents"), false);
    writeFileSync(file, damaged);
    assert.equal(settings.isOn("autoUpdateAgents"), false);
    settings.writeSettings({ agentSendNow: true });
    const texts = readdirSync(dataDir).map((name) => readFileSync(join(dataDir, name), "utf8"));
    const kept = '{"autoUpdateAgents":false,"agentSendNow":true}';
    assert.deepEqual([texts, reported], [[kept, damaged], ["settings"]]);
  }
});

// A link to itself is refused like any file while no descriptor is free.
test("a file that the system refuses for a moment keeps its name, and its settings stay in force", (t) => {
  const { dataDir, settings } = freshStores(t);
  const file = join(dataDir, "settings.json");
  settings.writeSettingsOrThrow({ agentTheme: "light" });
  assert.deepEqual(settings.readSettings(), { agentTheme: "light" });
  const aside = join(dataDir, "aside");
  renameSync(file, aside);
  symlinkSync(file, file);

  assert.deepEqual(settings.readSettings(), { agentTheme: "light" });
  assert.throws(() => settings.writeSettingsOrThrow({ agentSendNow: true }));
  assert.deepEqual(readdirSync(dataDir).sort(), ["aside", "settings.json"]);
  renameSync(aside, file);
  settings.writeSettingsOrThrow({ agentSendNow: true });
  assert.deepEqual(settings.readSettings(), { agentTheme: "light", agentSendNow: true });
});

test("a write that the disk refuses leaves the file as it was, and is never taken for done", (t) => {
  const { dataDir, settings, flags, reported } = freshStores(t);
  settings.writeSettingsOrThrow({ agentTheme: "light" });
  for (const name of ["settings", "first-run"]) mkdirSync(join(dataDir, `${name}.json.${process.pid}.tmp`));

  assert.throws(() => settings.writeSettingsOrThrow({ agentTheme: "green" }));
  settings.writeSettings({ agentTheme: "green" });
  assert.equal(flags.markFirstLaunch(), false);
  assert.deepEqual([settings.readSettings(), reported], [{ agentTheme: "light" }, ["settings", "flag-file"]]);
});

test("an onboarding record that is older or damaged takes no feature away", (t) => {
  const { dataDir, flags } = freshStores(t);
  const read = () => [flags.onboardedFlow(), flags.onboardedWithDictation()];
  assert.deepEqual(read(), [0, false]);
  for (const text of ['{"at":1}', '{"at":1,"fl', '{"flow":1,"dictation":false}']) {
    writeFileSync(join(dataDir, "onboarded.json"), text);
    assert.deepEqual(read(), [1, true], text);
  }
  flags.markOnboarded({ dictation: false });
  assert.deepEqual(read(), [2, false]);
});
