import { assertAccessible } from "../../../../../test/pages/accessibility.ts";
import { assert, person, picture, test, until } from "../../../../../test/pages/harness.ts";
import type { PermissionStatus } from "../../../../common/contract/records/app.ts";
import { followSwitches } from "../../../shared/switches.ts";
import { followWindowGlass } from "../../../shared/window-glass.ts";
import { ADA, bridge, control, openSettings, SCHEDULE, seen, texts, toast } from "../settings.fixture.ts";

const root = document.documentElement;
const refuse = () => {
  throw new Error("The disk is full.");
};
followSwitches();

test("every section is accessible, and fits a narrow and a wide window", async () => {
  await openSettings("general", {
    platform: "darwin",
    features: { dictation: true, dictationOffered: true },
  });
  for (const tab of seen("[role=tab]")) {
    await person.click(tab);
    await assertAccessible(tab.textContent);
    for (const [width, theme] of [
      [720, "light"],
      [1440, "light"],
      [720, "tamsel"],
      [1440, "tamsel"],
    ] as const) {
      await person.resize(width, 800);
      await window.zpDash.setAgentTheme(theme);
      const content = seen(".settings-content")[0]!;
      assert.ok(content.scrollWidth <= content.clientWidth, `${tab.textContent} at ${width}`);
      await picture(`settings-${tab.textContent}-${width}-${theme}`);
    }
  }
});

test("what can't be saved stays as it was, and says so", async () => {
  const frame = await openSettings("agents");
  bridge.answer("setAgentApprovalPicker", refuse);
  bridge.answer("setAgentTheme", refuse);
  bridge.answer("setLoginItem", () => false);
  for (const [section, name, title] of [
    ["agents", "Approval levels", "Approval levels"],
    ["general", "Launch at login", "Launch at login"],
    ["appearance", "Ubuntu", "Theme"],
  ] as const) {
    await frame.showView("settings", section);
    control(name).focus();
    await person.press(" ");
    await until(() => toast() === `Couldn't save "${title}". Try again.`, title);
    assert.equal(control(name).ariaChecked, "false", title);
  }
});

test("the arrows choose a theme by hand, and the pictures follow a theme set elsewhere", async () => {
  await openSettings("appearance");
  control("Default").focus();
  await person.press("ArrowLeft");
  await until(() => control("Terminal").ariaChecked === "true");
  assert.deepEqual(bridge.calls("setAgentTheme").at(-1), ["green", { manual: true }]);
  const backgrounds = () => seen(".theme-picture").map((one) => getComputedStyle(one).backgroundColor);
  const before = backgrounds();
  root.dataset.agentTheme = "light";
  await until(() => control("Light").tabIndex === 0);
  assert.deepEqual([backgrounds(), new Set(before).size], [before, 4]);
});

test("automatic switching checks its times, goes back after a failed save, and hears of a theme picked by hand", async () => {
  await openSettings("appearance");
  let stored = SCHEDULE;
  const save = (changes: object) => (stored = { ...stored, ...changes });
  bridge.answer("setThemeSchedule", save);
  const toggle = control("Switch light and dark automatically");
  const sunset = control<HTMLInputElement>("Sunset");
  const setSunset = (value: string) => Object.assign(sunset, { value }).dispatchEvent(new Event("change"));
  await until(() => !toggle.disabled);
  await person.click(toggle);
  await until(() => stored.enabled);

  setSunset("06:30");
  assert.deepEqual(
    [texts(".settings-problem"), stored.sunset],
    [["Set sunset later than sunrise."], "18:30"],
  );
  bridge.answer("setThemeSchedule", refuse);
  setSunset("20:00");
  await until(() => sunset.value === "18:30");
  bridge.answer("setThemeSchedule", save);
  await person.click(control("Try again"));
  await until(() => sunset.value === "20:00" && stored.sunset === "20:00");

  bridge.push("onThemeScheduleChanged", { ...stored, enabled: false, darkTheme: "green" });
  assert.deepEqual([toggle.ariaChecked, sunset.disabled], ["false", true]);
  assert.ok(texts(".t-set-row__sub").includes("Switch to Terminal"));
});

test("a text size applies as it is typed, and a wrong one leaves the last good one", async () => {
  await openSettings("agents");
  const size = () => [
    root.style.getPropertyValue("--agent-chat-fs"),
    localStorage.getItem("tamsel_agent_chat_fs"),
  ];
  const field = control<HTMLInputElement>("Chat text size");
  const cases: [typed: string, key: string, size: (string | null)[], problem: boolean][] = [
    ["16 PX", "Enter", ["16px", "16"], false],
    ["11", "Enter", ["16px", "16"], true],
    ["1e1", "Enter", ["16px", "16"], true],
    ["abc", "ArrowDown", ["13px", "13"], false],
    ["32", "ArrowUp", ["32px", "32"], false],
    ["14", "Enter", ["", null], false],
  ];
  for (const [typed, key, wanted, problem] of cases) {
    field.focus();
    field.select();
    await person.type(typed);
    await person.press(key);
    assert.deepEqual([size(), seen(".t-inline-err").length > 0], [wanted, problem], typed);
  }
});

test("the window's material is asked for only when it must change, and each theme keeps its level", async () => {
  await openSettings("appearance", { platform: "darwin" });
  bridge.answer("setWindowVibrancy", (asked) => ({ ...asked, ok: true, vibrancy: asked.level > 0 }));
  followWindowGlass();
  const alpha = () => root.style.getPropertyValue("--frame-alpha");
  control("Window transparency").focus();
  for (const key of ["PageUp", "PageUp", "ArrowRight"]) await person.press(key);
  await until(() => alpha() === "0.79");
  await person.click(control("Light"));
  await until(() => alpha() === "1" && !root.classList.contains("frame-glass"));
  await person.click(control("Default"));
  await until(() => alpha() === "0.79");
  assert.deepEqual(
    bridge.calls("setWindowVibrancy").map(([{ mode }]) => mode),
    ["solid", "frosted", "solid", "frosted"],
  );
  await person.click(control("Light"));
});

test("Permissions lists what the features need, on a Mac only", async () => {
  const cases = [
    ["darwin", { wren: true }, ["Microphone"]],
    ["darwin", { meetings: true }, ["Microphone", "Screen Recording"]],
    ["darwin", {}, null],
    ["win32", { dictation: true }, null],
  ] as const;
  for (const [platform, features, rows] of cases) {
    await openSettings("permissions", { platform, features });
    assert.deepEqual(texts("h2")[0] === "General" ? null : texts(".settings-row-title"), rows);
  }
});

test("a permission turns to granted while Settings is open, also when only the backend sees it", async () => {
  const status: PermissionStatus = { microphone: "denied", screen: "denied", accessibility: "unknown" };
  await openSettings("permissions", {
    platform: "darwin",
    features: { dictation: true },
    prepare() {
      bridge.answer("permStatus", () => status);
      bridge.answer("request" as never, (() => ({ status: 200, data: { permission: true } })) as never);
    },
  });
  await until(() => texts(".t-badge").length === 1);
  status.microphone = "granted";
  await until(() => texts(".t-badge").length === 2);
  assert.deepEqual(texts(".settings-controls button"), ["Open settings"]);
});

test("logs and reports are offered only where somebody gets them", async () => {
  for (const cloudIsLocal of [false, true]) {
    await openSettings("general", { prepare: () => Object.assign(window.zpDash, { cloudIsLocal }) });
    const titles = ["Share crash and error reports", "Send logs to Tamsel"];
    assert.deepEqual(
      titles.map((title) => texts(".settings-row-title").includes(title)),
      [!cloudIsLocal, !cloudIsLocal],
    );
  }
});

test("an account is deleted only after the exact word, and a refusal keeps the dialog open", async () => {
  await openSettings("account");
  const why = "Stop the current recording or dictation before deleting your account.";
  bridge.answer("deleteAccount", () => ({ ok: false, error: why }));
  await until(() => !control("Delete account").disabled);
  await person.click(control("Delete account"));
  await until(() => document.activeElement?.id === "deleteAccountWord");
  const confirm = control("Delete account", ".t-dialog");
  for (const word of ["delete", "Delete ", "Delete"]) {
    await person.press("Control+A");
    await person.type(word);
    assert.equal(confirm.disabled, word !== "Delete", word);
  }
  await person.press("Enter");
  assert.deepEqual(bridge.calls("deleteAccount"), []);

  const release = bridge.hold("deleteAccount");
  await person.click(confirm);
  await person.press("Escape");
  release();
  await until(() => texts(".t-inline-err").join() === `${why},${why}`);
  assert.deepEqual(bridge.calls("deleteAccount"), [[{ confirmation: "DELETE", userId: ADA.sub }]]);
  await assertAccessible("the question");
  await picture("settings-delete");
  await person.press("Escape");
  await until(() => seen(".t-dialog").length === 0);
});

test("on Windows nobody is told that the dictation history goes with the account", async () => {
  await openSettings("account", { platform: "win32", features: { dictationOffered: true } });
  await until(() => !control("Delete account").disabled);
  await person.click(control("Delete account"));
  await until(() => seen(".deletion-lists").length === 1);
  const [lost, kept] = texts(".deletion-lists > *");
  assert.ok(!/history/.test(lost!) && /Dictation history/.test(kept!));
  await person.press("Escape");
});

test("after a session has lapsed, Sign in leads to the sign-in screen", async () => {
  const prepare = () =>
    Object.assign(window.zpDash, { authStatus: async () => ({ authenticated: false, user: null }) });
  await openSettings("account", { prepare });
  await until(() => texts(".t-set-row__sub")[0] === "Not signed in.");
  await person.click(control("Sign in"));
  assert.deepEqual([bridge.calls("signOut").length, control("Delete account").disabled], [1, true]);
});
