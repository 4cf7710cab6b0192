import assert from "node:assert/strict";
import { test } from "node:test";
import { setImmediate } from "node:timers/promises";
import { turnedClock } from "../../../../test/clock.ts";
import { Signal } from "../../../platform/signal.ts";
import type { AgySpeech } from "../agy/agy-speech.ts";
import { createDictationController, type Dictated, type DictationChoice } from "./controller.ts";
import { normalizeKey } from "./powershell/dictation-key.ts";

const block = (mark: number, bytes = 4) => Buffer.alloc(bytes, mark);

/** A controller whose agy hears `words`, with everything that it does in `happened`. */
async function openController(changes: { isOn?: boolean } = {}) {
  const clock = turnedClock();
  const happened: string[] = [];
  const saved: DictationChoice[] = [];
  const dictated: Dictated[] = [];
  const pressed = { down: new Signal(), up: new Signal(), chord: new Signal(), lost: new Signal<[string]>() };
  const world = {
    words: "hello world",
    target: "42",
    capture: Promise.resolve(),
    refusal: "",
    refusedKey: "",
    handsFree: true,
    isDiskFull: false,
    pasteFailure: "",
    pasting: Promise.resolve(),
    /** What `start` and `finish` of agy wait for. */
    agy: Promise.resolve(),
    engines: [] as { partial: Signal<[string]>; failed: Signal<[Error]> }[],
  };

  function createSpeech(): AgySpeech {
    const partial = new Signal<[string]>();
    const failed = new Signal<[Error]>();
    const number = world.engines.push({ partial, failed });
    const step = async (name: string) => {
      happened.push(`agy${number} ${name}`);
      await world.agy;
    };
    return {
      open: () => step("open"),
      probe: async () => {},
      start: () => step("start"),
      append: (pcm) => void happened.push(`sound ${pcm[0]}`),
      async finish() {
        await step("finish");
        return world.words;
      },
      cancel: () => step("cancel"),
      async close() {
        happened.push(`agy${number} close`);
      },
      onPartial: partial.listen,
      onFailed: failed.listen,
    };
  }

  const controller = createDictationController({
    clock,
    log() {},
    keys: {
      async start(key) {
        const next = normalizeKey(key);
        if (next.label === world.refusedKey) throw new Error("refused");
        happened.push(`watch ${next.label}`);
        return next;
      },
      stop: () => void happened.push("unwatch"),
      onDown: pressed.down.listen,
      onUp: pressed.up.listen,
      onChord: pressed.chord.listen,
      onLost: pressed.lost.listen,
    },
    key: undefined,
    microphone: { start: () => void happened.push("mic on"), stop: () => void happened.push("mic off") },
    createSpeech,
    async captureTarget() {
      const inFront = world.target;
      await world.capture;
      return inFront;
    },
    async paste(words, { target, isWanted }) {
      await world.pasting;
      if (world.pasteFailure) throw new Error(world.pasteFailure);
      if (isWanted()) happened.push(`paste ${words} into ${target}`);
    },
    save(choice) {
      if (world.isDiskFull) throw new Error("ENOSPC");
      saved.push(choice);
    },
    refusal: () => world.refusal,
    handsFree: () => world.handsFree,
    rewrite: (heard) => heard.replace("hello", "Hello"),
    keep(words) {
      dictated.push(words);
      return !world.isDiskFull;
    },
  });

  const press = async (ms: number) => {
    pressed.down.emit();
    await clock.turn(ms);
    pressed.up.emit();
    await clock.turn(0);
  };
  const took = () => happened.splice(0);
  if (changes.isOn !== false) {
    await controller.setEnabled(true);
    await setImmediate();
    took();
  }
  const shown = () => [controller.status().state, controller.status().error];
  return { clock, world, controller, pressed, press, took, saved, dictated, shown };
}

test("while the key is held agy hears everything since the press, and its words are pasted", async () => {
  const { clock, controller, pressed, took, dictated, shown } = await openController();
  pressed.down.emit();
  controller.hear(block(1));
  await clock.turn(250);
  controller.hear(block(2));
  await clock.turn(1000);
  pressed.up.emit();
  controller.hear(block(3));
  await clock.turn(250);
  controller.hear(block(4));
  assert.deepEqual(took(), [
    "mic on",
    "agy1 start",
    "sound 1",
    "sound 2",
    "sound 3",
    "mic off",
    "agy1 finish",
    "paste Hello world into 42",
  ]);
  assert.deepEqual(dictated, [
    { rawText: "hello world", text: "Hello world", durationMs: 1250, releaseToPasteMs: 250 },
  ]);
  assert.deepEqual(shown(), ["idle", ""]);
});

test("a tap does nothing, two quick ones lock the microphone open, and the next press pastes", async () => {
  const { clock, controller, pressed, press, took, world } = await openController();
  await press(100);
  assert.deepEqual(took(), ["mic on", "mic off"]);
  await clock.turn(350);
  await press(100);
  assert.deepEqual(took(), ["mic on", "mic off"]);
  await clock.turn(200);
  await press(100);
  assert.deepEqual([controller.status().state, controller.status().locked], ["recording", true]);
  pressed.chord.emit();
  await clock.turn(60_000);
  await press(100);
  await clock.turn(250);
  assert.equal(took().at(-1), "paste Hello world into 42");

  world.handsFree = false;
  await press(100);
  await clock.turn(100);
  await press(100);
  assert.equal(controller.status().state, "idle");
});

test("another key pressed with the dictation key makes it a shortcut, at any time of the press", async () => {
  const { clock, pressed, press, took, shown } = await openController();
  pressed.down.emit();
  await clock.turn(100);
  pressed.chord.emit();
  pressed.up.emit();
  // That press doesn't count as the first of two quick ones either.
  await press(100);
  assert.deepEqual(took(), ["mic on", "mic off", "mic on", "mic off"]);
  await clock.turn(1000);
  pressed.down.emit();
  await clock.turn(2000);
  pressed.chord.emit();
  pressed.up.emit();
  await clock.turn(1000);
  assert.deepEqual(took(), ["mic on", "agy1 start", "agy1 cancel", "mic off"]);
  assert.deepEqual(shown(), ["idle", ""]);
});

test("a release while agy still turns its microphone on pastes as soon as it can", async () => {
  const { clock, pressed, took, world, shown } = await openController();
  const { promise, resolve } = Promise.withResolvers<void>();
  world.agy = promise;
  pressed.down.emit();
  await clock.turn(700);
  pressed.up.emit();
  assert.equal(shown()[0], "starting");
  resolve();
  await clock.turn(250);
  assert.equal(took().at(-1), "paste Hello world into 42");
});

test("a dictation that was dropped at any step never touches the next one", async () => {
  for (const drop of ["cancel", "chord", "microphone"] as const) {
    for (const at of ["start", "finish"] as const) {
      if (at === "finish" && drop !== "cancel") continue;
      const { clock, controller, pressed, took, world, dictated } = await openController();
      const { promise, resolve } = Promise.withResolvers<void>();
      const hold = () => {
        world.agy = promise;
      };
      if (at === "start") hold();
      pressed.down.emit();
      await clock.turn(1000);
      if (at === "finish") {
        hold();
        pressed.up.emit();
        await clock.turn(300);
      }
      if (drop === "cancel") controller.cancel();
      if (drop === "chord") pressed.chord.emit();
      if (drop === "microphone") controller.microphoneFailed("");
      pressed.up.emit();
      world.words = "the next";
      resolve();
      await clock.turn(0);
      pressed.down.emit();
      await clock.turn(1000);
      pressed.up.emit();
      await clock.turn(250);
      const pastes = took().filter((line) => line.startsWith("paste"));
      assert.deepEqual([pastes, dictated.length], [["paste the next into 42"], 1], `${drop} at ${at}`);
    }
  }
});

test("the microphone never stays open for a key whose release nobody heard", async () => {
  const { clock, controller, pressed, press, took, shown } = await openController();
  const pasted = () => took().filter((line) => /^(paste|mic)/.test(line));
  // The key is no longer watched while Settings record another one, or when it was changed.
  for (const unwatch of [() => controller.suspendKeys(), () => controller.setKey({ code: "F9" })]) {
    pressed.down.emit();
    await clock.turn(1000);
    await unwatch();
    await clock.turn(250);
    assert.deepEqual(pasted(), ["mic on", "mic off", "paste Hello world into 42"]);
    pressed.down.emit();
    await clock.turn(100);
    await unwatch();
    await clock.turn(1000);
    assert.deepEqual(pasted(), ["mic on", "mic off"]);
  }
  // This dictation begins without the key, as by a click on the pill.
  await controller.toggle();
  await clock.turn(1000);
  await press(100);
  await clock.turn(250);
  assert.deepEqual([pasted().at(-1), shown()[0]], ["paste Hello world into 42", "idle"]);
});

test("an agy that ends after it has given its words doesn't stop their paste", async () => {
  const { clock, press, took, world, dictated, shown } = await openController();
  const { promise, resolve } = Promise.withResolvers<void>();
  world.pasting = promise;
  await press(1000);
  await clock.turn(250);
  world.engines[0]!.failed.emit(new Error("agy stopped."));
  resolve();
  await clock.turn(0);
  assert.equal(took().at(-1), "paste Hello world into 42");
  assert.deepEqual([dictated.length, shown()], [1, ["idle", ""]]);
});

test("a window that is named too late is not the next dictation's", async () => {
  const { clock, controller, pressed, took, world } = await openController();
  const late = Promise.withResolvers<void>();
  Object.assign(world, { target: "13", capture: late.promise });
  pressed.down.emit();
  await clock.turn(300);
  controller.cancel();
  Object.assign(world, { target: "42", capture: Promise.resolve() });
  pressed.up.emit();
  pressed.down.emit();
  await clock.turn(1000);
  late.resolve();
  await clock.turn(0);
  pressed.up.emit();
  await clock.turn(250);
  assert.equal(took().at(-1), "paste Hello world into 42");
});

test("whatever fails is said, and the words are kept", async () => {
  const { clock, controller, pressed, press, world, dictated, shown, took } = await openController();
  const dictate = async (ms = 1000) => {
    await press(ms);
    await clock.turn(250);
    await clock.turn(500);
    return shown()[1];
  };
  world.refusal = "Sign in first.";
  took();
  assert.equal(await dictate(), "Sign in first.");
  assert.deepEqual(took(), []);
  world.refusal = "";

  world.target = "";
  assert.equal(await dictate(), "Click a text field before starting dictation.");
  world.target = "42";
  assert.equal(await dictate(400), "That was too short. Hold Right Ctrl while you speak.");
  world.pasteFailure = "The focused window changed.";
  assert.equal(await dictate(), "The focused window changed. Your text is saved in Dictation > History.");
  assert.deepEqual(
    [dictated.length, dictated[0]!.releaseToPasteMs, controller.status().text],
    [1, null, "Hello world"],
  );
  assert.equal(took().filter((line) => / (open|close)$/.test(line)).length, 0);
  world.isDiskFull = true;
  assert.equal(await dictate(), "The focused window changed.");
  dictated.pop();

  world.pasteFailure = "";
  pressed.down.emit();
  await clock.turn(1000);
  world.engines[0]!.partial.emit("hello half");
  world.engines[0]!.failed.emit(new Error("agy stopped."));
  assert.deepEqual(shown(), ["error", "agy stopped."]);
  assert.deepEqual([dictated[1]!.text, dictated[1]!.releaseToPasteMs], ["Hello half", null]);
  pressed.up.emit();
  assert.equal(await dictate(), "");
  assert.equal(world.engines.length, 2);

  // A failure between dictations isn't shown.
  world.engines[1]!.failed.emit(new Error("agy stopped."));
  assert.deepEqual(shown(), ["idle", ""]);
});

test("when agy takes long to start, the last 20 seconds are kept for it", async () => {
  const { clock, controller, pressed, took, world } = await openController();
  controller.releaseEngine();
  const { promise, resolve } = Promise.withResolvers<void>();
  world.agy = promise;
  pressed.down.emit();
  await clock.turn(300);
  assert.deepEqual([controller.status().state, controller.status().ready], ["starting", false]);
  for (let second = 1; second <= 22; second++) controller.hear(block(second, 32_000));
  resolve();
  await clock.turn(0);
  const sounds = took().filter((line) => line.startsWith("sound"));
  assert.deepEqual([sounds.length, sounds[0]], [20, "sound 3"]);
});

test("the switch and the key are stored only when Windows takes them, and off is always stored", async () => {
  const { controller, world, saved, took, shown, pressed } = await openController({ isOn: false });
  world.refusedKey = "Right Ctrl";
  await assert.rejects(controller.setEnabled(true), /refused/);
  assert.deepEqual([saved, controller.status().enabled], [[], false]);
  controller.fail("refused");
  await controller.setEnabled(false);
  assert.deepEqual([saved.pop()?.enabled, shown()], [false, ["off", ""]]);

  world.refusedKey = "";
  world.isDiskFull = true;
  await assert.rejects(controller.setEnabled(true), /ENOSPC/);
  assert.equal(controller.status().enabled, false);
  world.isDiskFull = false;
  await controller.setEnabled(true);

  took();
  world.refusedKey = "F9";
  await assert.rejects(controller.setKey({ code: "F9" }), /refused/);
  assert.deepEqual([took(), controller.status().shortcut], [["watch Right Ctrl"], "Right Ctrl"]);
  await controller.setKey({ code: "Space", mods: ["Alt"] });
  assert.deepEqual(saved.pop(), { enabled: true, key: { code: "Space", mods: ["Alt"] } });

  pressed.lost.emit("No key.");
  assert.deepEqual(shown(), ["error", "No key."]);
  await controller.resumeKeys();
  assert.deepEqual(shown(), ["idle", ""]);
  await controller.close();
  assert.deepEqual(shown(), ["off", ""]);
});
