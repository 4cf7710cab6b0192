import assert from "node:assert/strict";
import { chmodSync, statSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { type TestContext, test } from "node:test";
import { turnedClock } from "../../../../test/clock.ts";
import { scratchFolder } from "../../../../test/folders.ts";
import { createVoiceLock } from "./voice-lock.ts";
import { openVoiceprints } from "./voiceprints.ts";

/** Plays the voiceprint program. A clip's first sample names its voice. Voice 9 fails, and 8 ends it. */
const PROGRAM = `#!/usr/bin/env node
console.log(JSON.stringify({ ready: true }));
require("node:readline").createInterface({ input: process.stdin }).on("line", (line) => {
  const { id, pcm } = JSON.parse(line);
  const voice = Buffer.from(pcm, "base64")[0];
  if (voice === 8) process.exit(1);
  console.log(JSON.stringify(voice === 9 ? { id, error: "No speech." } : { id, embedding: [voice === 1 ? 1 : 0.1, voice === 1 ? 0 : 1] }));
});
`;

const clip = (voice: number, seconds = 3) => Buffer.alloc(seconds * 32_000, voice).toString("base64");

function openLock(t: TestContext, { hasProgram = true } = {}) {
  const folder = scratchFolder(t);
  const program = join(folder, "tamsel-voiceprint");
  if (hasProgram) writeFileSync(program, PROGRAM);
  if (hasProgram) chmodSync(program, 0o755);
  const clock = turnedClock();
  const voiceprints = openVoiceprints({
    program,
    modelsDir: () => folder,
    env: process.env,
    os: "linux",
    clock,
  });
  t.after(voiceprints.stop);
  const report = (_: string, error: unknown) => {
    throw error;
  };
  const lock = createVoiceLock({ userDataDir: folder, clock, report, voiceprints, log() {} });
  return { lock, print: join(folder, "wren-voiceprint.json") };
}

test("Wren learns a voice from three sentences, and then tells it from others", async (t) => {
  const { lock, print } = openLock(t);
  assert.deepEqual(await lock.check(clip(2)), { answer: true, reason: "off" });
  assert.throws(() => lock.setOn(true), /Teach Wren your voice first/);
  const short = await lock.enroll([clip(1), clip(1, 2), clip(1)]);
  assert.deepEqual(!short.ok && short.clip, 1);
  const strange = await lock.enroll([clip(1), clip(1), clip(2)]);
  assert.deepEqual(!strange.ok && strange.clip, 2);

  const learnt = await lock.enroll([clip(1), clip(1), clip(1)]);
  assert.ok(learnt.ok && learnt.on);
  assert.equal(statSync(print).mode & 0o777, 0o600);
  assert.equal((await lock.check(clip(1))).reason, "your-voice");
  assert.deepEqual(await lock.check(clip(2)), {
    answer: false,
    reason: "not-your-voice",
    score: 0.1,
    seconds: 3,
  });
  assert.equal((await lock.check(clip(1, 0.5))).reason, "too-short");

  lock.setOn(false);
  assert.equal((await lock.check(clip(2))).reason, "off");
  lock.forget();
  assert.equal(lock.status().enrolled, false);
});

test("a voice that the user calls off while it is learnt is not kept, and the next one is", async (t) => {
  const { lock } = openLock(t);
  const learning = lock.enroll([clip(1), clip(1), clip(1)]);
  lock.stopEnrolling();
  await assert.rejects(learning, /not saved/);
  assert.equal(lock.status().enrolled, false);
  assert.ok((await lock.enroll([clip(1), clip(1), clip(1)])).ok);
});

test("a voice that can't be checked is answered, and the program starts again", async (t) => {
  const { lock } = openLock(t);
  await lock.enroll([clip(1), clip(1), clip(1)]);
  assert.deepEqual(await lock.check(clip(9)), {
    answer: true,
    reason: "check-failed",
    error: "No speech.",
    seconds: 3,
  });
  assert.equal((await lock.check(clip(8))).error, "The voice check stopped.");
  assert.equal((await lock.check(clip(2))).answer, false);
});

test("without its program the voice lock is not available", async (t) => {
  const { lock } = openLock(t, { hasProgram: false });
  assert.equal(lock.status().available, false);
  await assert.rejects(lock.enroll([clip(1), clip(1), clip(1)]), /not available/);
});
