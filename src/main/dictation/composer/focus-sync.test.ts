import assert from "node:assert/strict";
import { test } from "node:test";
import { turnedClock } from "../../../../test/clock.ts";
import { createFocusSync } from "./focus-sync.ts";

function openSync() {
  const clock = turnedClock();
  const sent: { value: boolean; answer(isTaken: boolean): void }[] = [];
  const send = (value: boolean) => new Promise<boolean>((answer) => sent.push({ value, answer }));
  const sync = createFocusSync(clock, send);
  const answerLast = async (isTaken: boolean) => {
    sent.at(-1)!.answer(isTaken);
    await clock.turn(0);
  };
  return { clock, sync, answerLast, values: () => sent.map(({ value }) => value) };
}

test("a change of mind during a request costs one more, and a new backend hears even a plain no", async () => {
  const { clock, sync, answerLast, values } = openSync();
  sync.update(true);
  assert.deepEqual(values(), []);
  sync.setReady(true);
  sync.update(false);
  sync.update(true);
  sync.update(false);
  await answerLast(true);
  assert.deepEqual(values(), [true, false]);

  sync.setReady(false);
  await answerLast(true);
  sync.setReady(true);
  await clock.turn(0);
  assert.deepEqual(values(), [true, false, false]);
});

test("a value that is not taken is sent again three times, and then at the next change", async () => {
  const { clock, sync, answerLast, values } = openSync();
  sync.setReady(true);
  await answerLast(true);
  sync.update(true);
  for (const delay of [250, 500, 1000]) {
    const before = values().length;
    await answerLast(false);
    await clock.turn(delay - 1);
    assert.equal(values().length, before);
    await clock.turn(1);
    assert.equal(values().length, before + 1);
  }
  await answerLast(false);
  await clock.turn(60_000);
  assert.equal(values().length, 5);
  sync.update(true);
  assert.equal(values().length, 6);
});
