import { assertAccessible } from "../../../../test/pages/accessibility.ts";
import { assert, frame, person, picture, test, until } from "../../../../test/pages/harness.ts";
import { dialog } from "../../design/dialog.ts";
import { menu } from "../../design/menu.ts";
import { one } from "../../design/page.fixture.ts";
import { bridge, control, openDashboard, seen, texts, toast } from "../settings/settings.fixture.ts";
import { showUpdateCue } from "./cue.ts";
import { showWhatsNew } from "./whats-new.ts";

const OFFER = { version: "1.3.0", notes: [" Faster starts. ", "", "<b>Quieter</b> cards."] };

async function open() {
  const dashboard = await openDashboard({ platform: "darwin" });
  bridge.answer("canUpdate", () => true);
  showUpdateCue(dashboard);
  await until(() => !cue().hidden);
}

const cue = () => one(".update-cue");
const notes = () => texts(".update-notes")[0] ?? "";
const ring = () => one(".update-cue .t-ring").style.getPropertyValue("--p");

/** A popover closes when the window changes its size, so it is opened again. */
async function picturesOf(name: string) {
  for (const [width, theme] of [
    [720, "light"],
    [1440, "tamsel"],
  ] as const) {
    menu.close(true);
    await person.resize(width, 800);
    await until(() => innerWidth === width);
    await window.zpDash.setAgentTheme(theme);
    await frame();
    if (!dialog.isOpen()) await person.click(cue());
    await until(() => dialog.isOpen() || menu.isOpen());
    await assertAccessible(name);
    await picture(`updates-${name}-${width}`);
  }
}

test("an offer shows its notes as text, and only the user's click installs it", async () => {
  await open();
  assert.equal(cue().ariaLabel, "Check for updates");
  bridge.push("onUpdateAvailable", OFFER);
  assert.equal(cue().ariaLabel, "Tamsel 1.3.0 is available. View what's new");
  await person.click(cue());
  await until(() => document.activeElement?.textContent === "Close");
  assert.deepEqual(texts(".update-notes li"), ["Faster starts.", "<b>Quieter</b> cards."]);
  bridge.push("onUpdateAvailable", OFFER);
  assert.match(notes(), /Version 1\.3\.0/, "the same offer comes with every check");
  await picturesOf("notes");
  assert.deepEqual(bridge.calls("startUpdate"), []);

  bridge.hold("startUpdate");
  await person.click(control("Update now"));
  assert.deepEqual([notes(), cue().ariaLabel, cue().ariaDisabled], ["", "Downloading update", "true"]);
  const shown = [];
  for (const [received, total] of [
    [50, 100],
    [40, 100],
  ]) {
    bridge.push("onUpdateProgress", { received, total });
    shown.push(ring());
  }
  bridge.push("onUpdateStage", { stage: "preparing", version: "1.3.0", waitsForWork: true });
  bridge.push("onUpdateProgress", { received: 100, total: 100 });
  shown.push(cue().ariaLabel);
  bridge.push("onUpdateInstalling");
  shown.push(cue().ariaLabel);
  assert.deepEqual(shown, [
    "0.5",
    "0.5",
    "Preparing update. Waiting for running work to finish",
    "Installing update. Tamsel will restart",
  ]);
});

test("a failure says why and can be tried again, and a late answer spoils no second try", async () => {
  await open();
  bridge.push("onUpdateAvailable", OFFER);
  const answers: ((answer: { ok: false; error: string }) => void)[] = [];
  bridge.answer("startUpdate", () => new Promise((resolve) => answers.push(resolve)));
  await person.click(cue());
  await until(() => control("Update now"));
  await person.click(control("Update now"));
  bridge.push("onUpdateError", { message: "The disk is full." });
  assert.equal(cue().ariaLabel, "Update needs attention. View details and try again");
  await person.click(cue());
  await until(() => /could not be installed.*The disk is full./.test(notes()));
  await picturesOf("failure");
  await person.click(control("Try again"));
  answers[0]!({ ok: false, error: "The disk is full." });
  await until(() => answers.length === 2);
  assert.equal(cue().ariaLabel, "Downloading update");
  answers[1]!({ ok: false, error: "disk full" });
  await until(() => cue().classList.contains("is-failed"));
});

test("with nothing on offer the cue looks for a version in Settings, whose row tells the outcome", async () => {
  await open();
  for (const [found, label, told] of [
    [{ available: false, error: "HTTP 500" }, "Try again", /^Couldn't check/],
    [{ available: false }, "You're up to date", /^$/],
  ] as const) {
    one("#toast").textContent = "";
    bridge.answer("checkUpdate", () => found);
    // What a check has found stands there for a moment only.
    const isTold = () => texts("#settings-general button").includes(label);
    await Promise.all([until(isTold, label), person.click(cue())]);
    assert.match(toast() ?? "", told, label);
  }

  bridge.answer("checkUpdate", () => ({ ...OFFER, available: true, current: "1", dmg: "", sha256: "" }));
  const names = ["You're up to date", "Check for updates"];
  await person.click(seen("#settings-general button").find((one) => names.includes(one.textContent))!);
  await until(() => notes().includes("Version 1.3.0"));
  await person.press("Escape");
  bridge.push("onUpdateStage", { stage: "downloading", version: "1.3.0" });
  assert.equal(control("Downloading update...").ariaDisabled, "true");
});

test("a copy that doesn't update itself says so, and offers no check", async () => {
  const dashboard = await openDashboard();
  bridge.answer("canUpdate", () => false);
  showUpdateCue(dashboard);
  await dashboard.showView("settings", "general");
  await until(() => /This copy doesn't update itself/.test(texts("#settings-general")[0]!));
  assert.throws(() => control("Check for updates"));
});

test("What's New lists what the version brings, and a click beside it closes it", async () => {
  await open();
  showWhatsNew({ version: "6.7.0", headline: "Quicker", highlights: ["One.", "Two.", "Three."] });
  await until(() => document.activeElement?.textContent === "Got it");
  assert.deepEqual(texts(".t-dialog")[0], "What's new · v6.7.0QuickerOne.Two.Three.Got it");
  await picturesOf("whats-new");
  await person.click({ x: 5, y: 300 });
  assert.equal(dialog.isOpen(), false);
});
