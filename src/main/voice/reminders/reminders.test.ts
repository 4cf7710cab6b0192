import assert from "node:assert/strict";
import { mkdirSync, rmSync } from "node:fs";
import { join } from "node:path";
import { test } from "node:test";
import { turnedClock } from "../../../../test/clock.ts";
import { scratchFolder } from "../../../../test/folders.ts";
import { timeOf } from "./reminder-time.ts";
import { createWrenReminders } from "./wren-reminders.ts";

const MINUTE = 60_000;
/** A Monday, half past two in the afternoon. */
const NOW = new Date(2026, 0, 5, 14, 30).getTime();

test("a spoken time is the next one that it can mean", () => {
  const cases: [spoken: object, expected: string][] = [
    [{ inMinutes: 5, time: "9 am" }, "5 14:35"],
    [{ time: "6" }, "5 18:00"],
    [{ time: "2" }, "6 2:00"],
    [{ time: "6:30 pm" }, "5 18:30"],
    [{ time: "6 a.m." }, "6 6:00"],
    [{ time: "18:30", date: "today" }, "5 18:30"],
    [{ time: "09:15" }, "6 9:15"],
    [{ time: "12 am" }, "6 0:00"],
    [{ time: "3", date: "tomorrow" }, "6 15:00"],
    [{ time: "8", date: "Wednesday" }, "7 8:00"],
    [{ time: "2 pm", date: "monday" }, "12 14:00"],
    [{ time: "4 pm", date: "monday" }, "5 16:00"],
    [{ time: "12", date: "2026-01-09" }, "9 12:00"],
  ];
  for (const [spoken, expected] of cases) {
    const at = new Date(timeOf(spoken, NOW));
    const minutes = String(at.getMinutes()).padStart(2, "0");
    assert.equal(`${at.getDate()} ${at.getHours()}:${minutes}`, expected, JSON.stringify(spoken));
  }
  const refused = [
    {},
    { time: "25" },
    { time: "soon" },
    { time: "13 pm" },
    { time: "1 pm", date: "today" },
    { time: "6", date: "2026-02-31" },
    { time: "6", date: "2025-12-31" },
    { inMinutes: 1e15 },
  ];
  for (const spoken of refused) assert.throws(() => timeOf(spoken, NOW), JSON.stringify(spoken));
});

test("a reminder shows its card once, is said once, and outlives a restart", async (t) => {
  const folder = scratchFolder(t);
  const clock = turnedClock(NOW);
  const cards: string[] = [];
  const said: string[] = [];
  const world = { isOn: true, isTalking: true };
  const open = () =>
    createWrenReminders({
      userDataDir: folder,
      clock,
      report: (_, error) => {
        throw error;
      },
      isAvailable: () => world.isOn,
      showCard: ({ title, body }) => void cards.push(`${title}: ${body}`),
      sayNow: ({ text }) => world.isTalking && said.push(text) > 0,
    });
  const first = open();
  first.start();
  assert.equal(clock.waiting(), 0, "without reminders no timer runs");
  first.call({ action: "add", text: " call  Sam ", inMinutes: 1 });
  first.call({ action: "add", text: "water the plants", inMinutes: 10 });
  first.call({ action: "add", text: "water the garden", inMinutes: 10 });
  const listed = first.call({ action: "list" });
  assert.deepEqual(listed.ok && "count" in listed && [listed.count, listed.reminders[0]], [
    3,
    { text: "call Sam", when: "at 2:31 PM" },
  ]);
  await clock.turn(MINUTE);
  assert.deepEqual([cards, said], [["Reminder: call Sam"], ["call Sam"]]);

  const several = first.call({ action: "cancel", about: "the water one" });
  assert.deepEqual(!several.ok && "matches" in several && several.matches?.length, 2);
  assert.deepEqual(first.call({ action: "cancel", about: "my garden reminder" }), {
    ok: true,
    cancelled: "water the garden",
  });
  assert.throws(() => first.call({ action: "cancel", about: "taxes" }), /No reminder matches/);

  // The app is closed when the next one is due, and no talk is on at the next start.
  first.stop();
  await clock.turn(20 * MINUTE);
  world.isTalking = false;
  world.isOn = false;
  const second = open();
  second.start();
  await clock.turn(MINUTE);
  assert.equal(cards.length, 1, "nothing comes while Wren is off");
  world.isOn = true;
  await clock.turn(MINUTE);
  assert.equal(cards[1], "Reminder from 2:40 PM: water the plants");
  const missed = { ok: true, reminders: [{ text: "water the plants", dueAt: "2:40 PM" }] };
  assert.deepEqual(second.call({ action: "unheard" }), missed);
  second.call({ action: "unsaid" });
  assert.deepEqual(second.call({ action: "unheard" }), missed, "the talk ended before it was said");
  assert.deepEqual(second.call({ action: "unheard" }), { ok: true, reminders: [] });
  second.stop();
});

test("a disk that takes nothing keeps no reminder from the user, and none comes twice for it", async (t) => {
  const userDataDir = scratchFolder(t);
  const clock = turnedClock(NOW);
  const cards: string[] = [];
  let refusals = 0;
  const open = () =>
    createWrenReminders({
      userDataDir,
      clock,
      report: () => void refusals++,
      isAvailable: () => true,
      showCard: ({ body }) => void cards.push(body!),
      sayNow: () => true,
    });
  const first = open();
  first.start();
  first.call({ action: "add", text: "Call Sam", inMinutes: 1 });
  // A folder with the name of the temporary file makes each write fail.
  const inTheWay = join(userDataDir, `voice-agent-reminders.json.${process.pid}.tmp`);
  mkdirSync(inTheWay);
  await clock.turn(3 * MINUTE);
  assert.ok(refusals > 0);
  assert.deepEqual(cards, ["Call Sam"]);

  rmSync(inTheWay, { recursive: true });
  await clock.turn(MINUTE);
  first.stop();
  const second = open();
  second.start();
  await clock.turn(MINUTE);
  assert.deepEqual(cards, ["Call Sam"]);
  assert.deepEqual(second.call({ action: "unheard" }), { ok: true, reminders: [] });
  second.stop();
});
