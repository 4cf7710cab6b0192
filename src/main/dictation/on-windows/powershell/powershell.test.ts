import assert from "node:assert/strict";
import { test } from "node:test";
import { setImmediate } from "node:timers/promises";
import { turnedClock } from "../../../../../test/clock.ts";
import { until } from "../../../../../test/until.ts";
import type { Fields } from "../../../../common/rules/loose-json.ts";
import { normalizeKey, rejectReason } from "./dictation-key.ts";
import { createKeyWatcher, NOT_WATCHED } from "./key-watcher.ts";
import { createPaster } from "./paster.ts";
import { startScript } from "./script-run.ts";
import { playScripts } from "./scripts.fixture.ts";

test("a stored key is the one that was chosen, and anything else is Right Ctrl", () => {
  for (const [stored, label, vk, modVks, swallow] of [
    [{ code: "Space", mods: ["Alt", "Control", "Control", "Hyper"] }, "Ctrl+Alt+Space", 32, [17, 18], true],
    [{ code: "MetaLeft" }, "Windows", 91, [], false],
    [{ code: "Backquote", mods: ["Control"] }, "Ctrl+`", 192, [17], true],
    [{ code: "Numpad5", mods: ["Alt"] }, "Alt+Numpad 5", 101, [18], true],
    [{ code: "F24" }, "F24", 135, [], true],
    [{ code: "AltLeft", mods: ["Control"] }, "Right Ctrl", 163, [], false],
    [{ code: "toString" }, "Right Ctrl", 163, [], false],
    ["damaged", "Right Ctrl", 163, [], false],
  ] as const) {
    const { code: _, mods: __, ...described } = normalizeKey(stored);
    assert.deepEqual(described, { label, vk, modVks: [...modVks], swallow });
  }
});

test("a key that cancels, types or is unknown is refused in words for the user", () => {
  for (const [code, mods, why] of [
    ["Escape", ["Control"], /^Esc cancels/],
    ["NumpadAdd", [], /cannot use that key/],
    ["KeyQ", ["Shift"], /^Q is used for typing/],
    ["Numpad5", [], /^Numpad 5 is used/],
    ["KeyQ", ["Meta"], /^$/],
    ["F13", [], /^$/],
    ["CapsLock", [], /^$/],
  ] as const)
    assert.match(rejectReason({ code, mods }), why);
});

function watchKey() {
  const clock = turnedClock();
  const played = playScripts();
  const watcher = createKeyWatcher(played.start, clock);
  const heard: string[] = [];
  watcher.onDown(() => heard.push("down"));
  watcher.onUp(() => heard.push("up"));
  watcher.onChord(() => heard.push("chord"));
  watcher.onLost((why) => heard.push(why));
  return { clock, watcher, heard, ...played };
}

test("a key counts once Windows watches it, and an earlier key no more", async () => {
  const { clock, watcher, heard, runs, last } = watchKey();
  const first = watcher.start({ code: "F9" });
  last().say({ type: "ready" });
  assert.equal((await first).label, "F9");
  last().say({ type: "down" });
  last().say({ type: "chord" });
  last().say({ type: "up" });
  assert.deepEqual(heard, ["down", "chord", "up"]);

  for (const fail of [
    () => clock.turn(15_000),
    async () => last().say({ type: "error", code: 5 }),
    async () => last().end(),
    async () => watcher.stop(),
  ]) {
    const refused = assert.rejects(watcher.start({ code: "F8" }), { message: NOT_WATCHED });
    await fail();
    await refused;
  }
  assert.ok(runs.every(({ isStopped }) => isStopped));
  assert.equal(clock.waiting(), 0);
});

test("a watcher that ends by itself is started again, and the key that was held is let go", async () => {
  const { clock, watcher, heard, runs, last } = watchKey();
  const started = watcher.start(null);
  last().say({ type: "ready" });
  await started;
  last().say({ type: "down" });
  last().end();
  assert.deepEqual(heard, ["down", "up"]);
  await clock.turn(1000);
  last().say({ type: "ready" });
  last().say({ type: "down" });
  last().say({ type: "up" });
  assert.deepEqual([heard.length, runs.length], [4, 2]);

  last().end();
  await clock.turn(5000);
  last().end("no such program");
  await clock.turn(30_000);
  last().end();
  await setImmediate();
  assert.deepEqual([heard.at(-1), runs.length, clock.waiting()], [NOT_WATCHED, 4, 0]);

  const again = watcher.start(null);
  last().say({ type: "ready" });
  await again;
  last().end();
  watcher.stop();
  await clock.turn(60_000);
  assert.equal(runs.length, 5);
});

function pasting({ isDiskFull = false } = {}) {
  const clock = turnedClock();
  const played = playScripts();
  const copied: string[] = [];
  const run = createPaster(played.start, clock, {
    async writeText(text) {
      if (isDiskFull) throw new Error("no clipboard");
      copied.push(text);
    },
  });
  const controller = new AbortController();
  const paste = (isWanted = () => true) =>
    run.paste("words", { target: "42", isWanted, signal: controller.signal, enter: true });
  /** Answers the last request, once it is there. */
  const answer = async (reply: Fields) => {
    const { id } = await until(() => played.last().sent.at(-1));
    played.last().say({ id, ...reply });
  };
  return { clock, run, copied, controller, paste, answer, ...played };
}

test("words go over the clipboard into the window that was in front", async () => {
  const { run, copied, controller, paste, answer, last } = pasting();
  const target = run.captureTarget(controller.signal);
  last().say({ ready: true });
  await answer({ ok: true, target: "42" });
  assert.equal(await target, "42");
  const pasted = paste();
  await until(() => last().sent.length === 2);
  last().say({ id: 99, ok: false });
  await answer({ ok: true });
  await pasted;
  assert.deepEqual(
    [copied, last().sent[1]],
    [["words"], { id: 2, action: "paste", target: "42", enter: true }],
  );
  assert.ok(!JSON.stringify(last().sent).includes("words"));
});

test("a dictation that was cancelled presses no key, and one cancelled before the paste leaves the clipboard", async () => {
  const { copied, paste, runs } = pasting();
  await paste(() => false);
  assert.deepEqual([copied, runs], [[], []]);
  await paste(() => copied.length === 0);
  assert.deepEqual([copied, runs], [["words"], []]);
});

test("a paste that fails says what the user can do, and the next one has a new script", async () => {
  const general = "Windows could not paste.";
  const moved = "The focused window changed.";
  const { clock, controller, paste, answer, runs, last } = pasting();
  const failing = async (how: () => unknown, message: string) => {
    const failed = assert.rejects(paste(), { message });
    await until(() => !last()?.isStopped);
    last().say({ ready: true });
    await until(() => last().sent.length > 0);
    await how();
    await failed;
  };
  await failing(() => answer({ ok: false, error: moved }), moved);
  // The script still works after a refusal, and no more after a late answer.
  await failing(() => clock.turn(7000), general);
  await failing(() => last().end(), general);
  await failing(() => controller.abort(), general);
  assert.deepEqual(
    runs.map(({ isStopped }) => isStopped),
    [true, true, true],
  );

  await assert.rejects(pasting({ isDiskFull: true }).paste(), { message: general });
});

test("a script talks in lines, ends with its input, and says why it could not start", async () => {
  const heard: Fields[] = [];
  const ends: string[] = [];
  const events = {
    heard: (record: Fields) => void heard.push(record),
    ended: (why: string) => void ends.push(why),
  };
  const echo = `console.log("no json"); process.stdin.on("data", (d) => process.stdout.write(d)).on("end", () => console.log("{}"))`;
  const run = startScript({ command: process.execPath, args: ["-e", echo], env: process.env }, events);
  run.send({ id: 1 });
  run.send({ id: 2 });
  await until(() => heard.length === 2);
  run.stop();
  startScript({ command: "/nowhere/powershell.exe", args: [] }, events);
  await until(() => ends.length === 1);
  assert.match(ends[0]!, /ENOENT/);
  assert.deepEqual(heard, [{ id: 1 }, { id: 2 }]);
});
