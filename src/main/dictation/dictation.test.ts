import assert from "node:assert/strict";
import { writeFileSync } from "node:fs";
import { join } from "node:path";
import { test } from "node:test";
import { scratchFolder } from "../../../test/folders.ts";
import { until } from "../../../test/until.ts";
import { zpBackend } from "../../common/contract/backend.ts";
import { pallmoor } from "../../common/contract/overlay.ts";
import type { BackendResult } from "../../common/contract/records/backend.ts";
import { openDictation } from "./dictation.fixture.ts";

const state = (name: "idle" | "recording" | "transcribing") => ({ type: "state", state: name }) as const;
const frame = (x: number) => ({ x, y: 100, width: 200, height: 40 });

test("the pill shows only to somebody who is signed in and has chosen dictation, with the model loaded", async (t) => {
  const { world, windows, clock, calls, hear, signIn, becomeReady } = await openDictation(t);
  const pill = windows.overlay!;
  const page = calls("overlay");
  const wish = async (isWanted: boolean) => {
    await page.notice("pallmoor.overlaySetVisible", isWanted);
    await clock.turn(0);
    return pill.isShown;
  };
  assert.deepEqual([await wish(true), pill.isOpen], [false, false]);
  await becomeReady();
  assert.deepEqual([pill.isOpen, pill.isShown], [true, true], "the page's wish still stands");

  const late = Promise.withResolvers<BackendResult>();
  world.answers["/api/model/status"] = late.promise;
  hear({ type: "model_progress", done: true });
  signIn(false);
  late.resolve({ status: 200, data: { ready: true } });
  await clock.turn(2000);
  assert.deepEqual(
    [pill.isShown, await wish(true)],
    [false, false],
    "an answer from before the sign-out is void",
  );

  delete world.answers["/api/model/status"];
  signIn(true);
  await clock.turn(0);
  assert.equal(pill.isShown, true);
  world.chosen = false;
  signIn(false);
  assert.deepEqual([pill.isOpen, windows.transcript!.isOpen], [false, false]);
});

test("a pill whose page loads in the middle of a dictation is told of it", async (t) => {
  const { windows, clock, hear } = await openDictation(t);
  hear(state("recording"));
  await clock.turn(0);
  assert.deepEqual(windows.overlay!.told[zpBackend.members.onEvent.channel], state("recording"));
});

test("both windows follow the focus from display to display while somebody speaks, and at no other time", async (t) => {
  const { world, windows, clock, calls, hear, becomeReady } = await openDictation(t);
  await becomeReady();
  const centre = async () => {
    await clock.turn(0);
    const { x = 0, width = 0 } = windows.overlay!.bounds;
    return x + width / 2;
  };
  hear(state("recording"));
  assert.equal(await centre(), 500);
  hear({ type: "focus_rect", field: frame(1200) });
  assert.equal(await centre(), 1500);
  await calls("overlay").notice("pallmoor.overlaySetSize", { width: 131, height: 60 });
  assert.deepEqual([await centre(), windows.overlay!.bounds.width], [1500, 132]);
  hear(state("idle"));
  hear({ type: "focus_rect", field: frame(100) });
  assert.equal(await centre(), 1500);

  hear({ type: "focus_rect", field: frame(1200) });
  world.displays.pop();
  hear(state("recording"));
  assert.equal(await centre(), 500, "that display was unplugged");
});

test("the message box is dictated into with pill and words even when Settings hide both, and no dictation joins another", async (t) => {
  const { world, windows, clock, did, calls, hear, becomeReady } = await openDictation(t);
  await becomeReady();
  const dashboard = calls("dashboard");
  await dashboard.request("zpDash.setOverlayPrefs", { showWaveform: false });
  const prefs = () => windows.overlay!.told[pallmoor.members.onOverlayPrefs.channel];
  assert.deepEqual(prefs(), { showWaveform: false });

  const start = () => dashboard.request("zpAgent.startDictation", frame(10));
  world.answers["/api/own-text-field?focused=true"] = { status: 200, data: { focused: true } };
  world.answers["/api/dictation/start"] = { status: 200, data: { started: false } };
  assert.match(JSON.stringify(await start()), /Dictation could not start/);
  assert.deepEqual(prefs(), { showWaveform: false });
  world.answers["/api/dictation/start"] = { status: 200, data: { started: true } };
  assert.deepEqual(await start(), { ok: true });
  assert.deepEqual(await start(), { ok: false, error: "Finish the current dictation first." });
  assert.deepEqual(prefs(), { showWaveform: true });

  const page = calls("overlay");
  hear(state("recording"));
  await page.notice("pallmoor.overlaySetTranscript", "word ".repeat(5000));
  await clock.turn(0);
  const { text } = Object.values(windows.transcript!.told)[0] as { text: string };
  assert.deepEqual([windows.transcript!.isShown, text.length], [true, 12_000]);
  hear(state("idle"));
  assert.deepEqual([windows.transcript!.isShown, prefs()], [false, { showWaveform: false }]);
  assert.equal(did.filter((call) => call.includes("dictation/start")).length, 2);

  assert.deepEqual(await start(), { ok: true });
  hear(state("idle"));
  assert.deepEqual(await start(), { ok: true }, "the last one has ended before it was heard of");
});

test("the battery's card comes back only when the battery has fallen further, and goes when the charger is in", async (t) => {
  const { world, windows, clock, did, calls, becomeReady } = await openDictation(t);
  const card = windows["critical-battery"]!;
  world.battery = 5;
  await becomeReady();
  const after = async (ms: number, percent: number | null | undefined) => {
    world.battery = percent;
    await clock.turn(ms);
    return card.isShown;
  };
  assert.equal(card.isShown, false);
  assert.equal(await after(30_000, 4), true);
  assert.equal(did.at(-1), "4% battery remaining. Plug in now.");
  await calls("critical-battery").request("zpCriticalBattery.dismiss");
  assert.deepEqual([card.isShown, await after(60_000, 4), await after(30_000, 3)], [false, false, true]);
  assert.equal(await after(30_000, undefined), true, "a reading that fails changes nothing");
  assert.equal(await after(3000, null), false);
  assert.equal(await after(30_000, 4), true);
});

test("words that the clipboard refuses are answered as not copied, and a card's display is the pointer's", async (t) => {
  const { world, windows, clock, calls, hear } = await openDictation(t);
  const page = calls("card");
  hear({ type: "no_target", text: "Hello.", words: 1, duration_sec: 1, reason: "failed" });
  assert.equal(windows.card!.isOpen, true);
  await page.notice("zpCard.show", { variant: "card", height: 3000 });
  await clock.turn(0);
  assert.deepEqual(windows.card!.bounds, { x: 275, y: 0, width: 450, height: 760 });
  await page.notice("zpCard.show", { variant: "notice", anchor: frame(1200) });
  await clock.turn(0);
  assert.deepEqual(windows.card!.bounds, { x: 1608, y: 20, width: 372, height: 98 });
  assert.deepEqual(await page.request("zpCard.copy", "refused"), { ok: false });
  assert.deepEqual([await page.request("zpCard.copy", "Hello."), world.clipboard], [{ ok: true }, "Hello."]);
  assert.deepEqual(await calls("overlay").request("zpCard.copy", "stolen"), { ok: false });
});

test("where no card can show, a notification offers the words until they are copied", async (t) => {
  const { world, clock, did, hear } = await openDictation(t);
  world.hasPanels = false;
  hear({ type: "no_target", text: "refused", words: 1, duration_sec: 1, reason: "failed" });
  await clock.turn(0);
  world.clickNotification();
  await clock.turn(0);
  assert.deepEqual(did, ["refused\nClick to copy.", "refused\nClick to copy."]);
});

test("on a Mac a press on the pill or the card gives the other app its place back, once, and opens nothing", async (t) => {
  for (const os of ["darwin", "linux"] as const) {
    const { dictation, world, clock, did, calls } = await openDictation(t, { os });
    const handBacks = () => did.filter((one) => one === "hide the app").length;
    const isMac = os === "darwin";
    assert.equal(dictation.takeActivation(), false);
    await calls("overlay").notice("pallmoor.overlayPressStamp");
    assert.deepEqual([dictation.takeActivation(), handBacks()], [isMac, +isMac]);
    await clock.turn(300);
    assert.deepEqual([dictation.takeActivation(), handBacks()], [isMac, +isMac]);

    await clock.turn(3000);
    const card = calls("card");
    await card.notice("zpCard.show", { variant: "card", height: 200 });
    await card.notice("zpCard.hide");
    assert.equal(handBacks(), 2 * +isMac);
    world.hasWindow = true;
    await clock.turn(50);
    assert.equal(world.hasWindow, !isMac, "only the card's own activation has opened it");
    await clock.turn(5000);
    assert.equal(dictation.takeActivation(), false);
  }
});

test("a sleeping computer shows nothing, and a hands-free dictation is seen again when it wakes", async (t) => {
  const { windows, clock, calls, hear, power, becomeReady } = await openDictation(t);
  await becomeReady();
  hear(state("recording"));
  await calls("overlay").notice("pallmoor.overlaySetVisible", true);
  await clock.turn(0);
  power("lock-screen");
  assert.equal(windows.overlay!.isShown, false);
  power("unlock-screen");
  await clock.turn(350);
  assert.equal(windows.overlay!.isShown, true);
});

test("the log tells where the focus was shortly before a dictation and after it, and nothing without one", async (t) => {
  const { clock, lines, calls, hear } = await openDictation(t);
  const page = calls("dashboard");
  const trace = () => lines.splice(0).flatMap((line) => /^\[focus-trace\] (\S+ \S+)/.exec(line)?.[1] ?? []);
  const focus = () => page.notice("zpAgent.setComposerFocus", true);
  await focus();
  await clock.turn(1000);
  await focus();
  await clock.turn(8000);
  assert.deepEqual(trace(), []);
  hear(state("recording"));
  assert.deepEqual(trace(), ["-8000ms chat-box-focus", "+0ms state"]);
  for (let i = 0; i < 100; i++) await focus();
  assert.equal(trace().at(-1), "budget of");
  hear(state("idle"));
  await clock.turn(6000);
  await focus();
  hear(state("recording"));
  assert.deepEqual(trace(), ["+0ms chat-box-focus", "+0ms state"]);
});

test("Windows has a switch and lists of its own, and asks no backend program", async (t) => {
  const { dictation, did, calls } = await openDictation(t, { os: "win32" });
  assert.deepEqual(await calls("dashboard").request("zpDash.enableDictation"), {
    ok: false,
    error: "Sign in to Tamsel before using dictation.",
  });
  const { answer, isChosen } = dictation.windows!;
  assert.deepEqual([isChosen(), (await answer("GET", "/api/dictionary", null))?.data], [false, []]);
  assert.deepEqual(did, []);
});

test("a speech engine that answers late still brings the Dictionary's shortcut", async (t) => {
  const helper = join(scratchFolder(t), "helper");
  const able = { type: "ready", available: true, macos_ok: true, locale_supported: true };
  writeFileSync(helper, `#!/bin/sh\necho '${JSON.stringify(able)}'\n`, { mode: 0o755 });
  const { dictation, did } = await openDictation(t, { env: { ZP_APPLE_SPEECH_HELPER: helper } });
  const { prepare, serve } = dictation.startSteps!;
  for (const step of Object.values(serve!)) await step();
  assert.equal(did.length, 0);
  await prepare!["support probe"]!();
  await until(() => did.includes("take Control+Option+D"));
});

test("the words that are corrected for everybody reach each fresh backend, and then once a day", async (t) => {
  const { world, did, clock, becomeReady } = await openDictation(t);
  const brought = () => did.splice(0).filter((one) => one.endsWith("/dictionary/global")).length;
  await becomeReady();
  assert.equal(brought(), 0, "without an answer of the cloud's, the backend keeps what it has");
  world.everybodysWords = { entries: [{ phrase: "tam cell", replacement: "Tamsel" }] };
  await becomeReady();
  assert.equal(brought(), 1);
  await clock.turn(24 * 60 * 60_000);
  assert.equal(brought(), 1);
});
