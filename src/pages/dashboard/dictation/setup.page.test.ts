import { assertAccessible } from "../../../../test/pages/accessibility.ts";
import { assert, person, picture, test, until } from "../../../../test/pages/harness.ts";
import type { AppFeatures, PermissionStatus, Platform } from "../../../common/contract/records/app.ts";
import { bridge, control, openDashboard, seen, texts } from "../settings/settings.fixture.ts";

const OFF: AppFeatures = {
  meetings: false,
  dictation: false,
  dictationOffered: true,
  dictationUnavailableReason: "",
};

async function open(view: "dictation" | "settings", platform: Platform, dictation = false) {
  const world = {
    permissions: { microphone: "denied", accessibility: "denied", screen: "unknown" } as PermissionStatus,
    model: { ready: false, progress: {} } as Record<string, unknown>,
    engine: { selected: "apple", preferred: "apple", checking: false, agyAvailable: false } as object,
    refuse: "",
  };
  const sent: string[] = [];
  const request = (method: string, path: string, body?: unknown) => {
    if (method !== "GET") sent.push([path, JSON.stringify(body)].join(" ").trim());
    if (method !== "GET" && world.refuse) return { status: 409, data: { detail: world.refuse } };
    if (path === "/api/model/status") return { status: 200, data: world.model };
    if (path.startsWith("/api/speech-engine")) return { status: 200, data: world.engine };
    if (path.startsWith("/api/history")) return { status: 200, data: [] };
    return { status: 0 };
  };
  const frame = await openDashboard({
    platform,
    features: { ...OFF, dictation },
    prepare() {
      bridge.answer("request" as never, request as never);
      bridge.answer("permStatus", () => world.permissions);
      bridge.answer("getDictationHotkey", () => ({
        ok: true,
        hotkey: { keycode: 63, code: "Fn", label: "Fn" },
      }));
      bridge.answer("enableDictation", () => {
        frame.applyAppFeatures({ ...OFF, dictation: true });
        return { ok: true, ...OFF, dictation: true };
      });
    },
  });
  await frame.showView(view, view === "settings" ? "dictation" : undefined);
  return { frame, world, sent };
}

test("on a Mac both permissions come first, then the download is followed until dictation works", async () => {
  const { world } = await open("dictation", "darwin");
  await until(() => texts(".dictation-setup h2").length === 1);
  assert.deepEqual(texts(".dictation-setup h2"), ["Set up dictation"]);
  const turnOn = control("Turn on dictation");
  assert.equal(turnOn.disabled, true);
  await picture("dictation-setup");
  await assertAccessible("the way to turn it on");

  await person.click(control("Allow microphone"));
  await until(() => texts(".t-set-row__sub")[0]?.startsWith("macOS has the microphone turned off"));
  world.permissions = { microphone: "granted", accessibility: "granted", screen: "unknown" };
  await until(() => !turnOn.disabled);
  world.model = { ready: false, progress: { active: true, pct: 37.6 }, appleSpeech: { locale: "en_US" } };
  await person.click(turnOn);
  await until(() => texts(".dictation-setup header")[0] === "Setting up dictation38%");
  assert.match(texts(".dictation-setup > p")[0]!, /^Downloading Apple's speech model for English so/);
  await picture("dictation-download");
  await assertAccessible("the download");

  world.model = { ready: false, progress: { error: "offline" } };
  await until(() => texts(".dictation-setup h2")[0] === "Dictation is not ready yet");
  world.model = { ready: true };
  await person.click(control("Try again"));
  await until(() => seen(".dictation-setup").length === 0);
});

test("elsewhere nothing has to be allowed, and Windows needs no set-up at all", async () => {
  await open("dictation", "linux");
  await until(() => texts(".dictation-setup h2").length === 1);
  assert.deepEqual(
    [seen(".dictation-setup .t-set-row").length, control("Turn on dictation").disabled],
    [0, false],
  );
  await open("dictation", "win32");
  await until(() => texts(".t-empty__title").length > 0);
  assert.deepEqual(seen(".dictation-setup"), []);
});

test("the switch in Settings opens what is missing, and folds it away again", async () => {
  const { world } = await open("settings", "darwin");
  await person.click(control("Use dictation"));
  await until(() => texts(".settings-row-title").includes("Accessibility"));
  assert.deepEqual(bridge.calls("enableDictation"), []);
  await picture("settings-dictation-permissions");
  await assertAccessible("the permissions under the switch");
  await person.click(control("Use dictation"));
  assert.ok(!texts(".settings-row-title").includes("Accessibility"));
  world.permissions = { microphone: "granted", accessibility: "granted", screen: "unknown" };
  await person.click(control("Use dictation"));
  await until(() => texts(".t-set-row__sub")[0]?.startsWith("On. The speech engine sets up"));
});

test("the speech engine can be chosen while agy is there, and a refusal stays to be read", async () => {
  const { world, sent } = await open("settings", "darwin", true);
  await until(() => !texts(".settings-row-title").includes("Speech engine"));
  world.engine = { selected: "apple", preferred: "apple", checking: false, agyAvailable: true };
  await until(() => texts(".settings-row-title").includes("Speech engine"));
  world.refuse = "agy is signed out.";
  await person.click(control("Speech engine: Apple"));
  await person.click(seen(".t-menu__item").find((item) => item.textContent === "agy (Google)")!);
  await until(() => texts(".settings-row-result").includes(world.refuse));
  assert.deepEqual(sent, ['/api/speech-engine {"engine":"agy"}']);
  control("Speech engine: Apple");
});
