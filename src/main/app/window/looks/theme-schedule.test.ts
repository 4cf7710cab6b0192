import assert from "node:assert/strict";
import test, { type TestContext } from "node:test";
import { turnedClock } from "../../../../../test/clock.ts";
import { freshStores } from "../../../base/settings.fixture.ts";
import { createThemeSchedule } from "./theme-schedule.ts";
import { createThemeStore } from "./theme-store.ts";

function scheduleAt(t: TestContext, localTime: string) {
  const { settings } = freshStores(t);
  const clock = turnedClock(new Date(`2026-01-05T${localTime}`).getTime());
  const theme = createThemeStore(settings);
  const changes: string[] = [];
  theme.onChange((id) => changes.push(`${new Date(clock.now()).toTimeString().slice(0, 8)} ${id}`));
  const schedule = createThemeSchedule({ clock, settings, theme, publish() {} });
  schedule.start();
  return { clock, settings, changes, schedule };
}

test("the theme changes at sunrise and sunset to the second, and at no other time", async (t) => {
  const { clock, changes, schedule } = scheduleAt(t, "23:58:07");
  schedule.set({ enabled: true, sunrise: "00:00", sunset: "00:05", darkTheme: "ubuntu" });
  await clock.turn(600_000);
  assert.deepEqual(changes, ["23:58:07 ubuntu", "00:00:00 light", "00:05:00 ubuntu"]);
  schedule.stop();
  assert.equal(clock.waiting(), 0);
});

test("a theme that a page merely applies yields to the schedule; one that the user picks ends it", (t) => {
  const { settings, schedule } = scheduleAt(t, "12:00:00");
  schedule.set({ enabled: true });
  assert.equal(schedule.report("green", { manual: false }), "light");
  assert.equal(schedule.report("green", { manual: true }), "green");
  assert.deepEqual([schedule.get().enabled, createThemeStore(settings).get()], [false, "green"]);
  assert.equal(schedule.report("retired", { manual: false }), "tamsel");
});

test("a schedule that makes no sense is refused with a sentence, and nothing is stored", (t) => {
  const { settings, schedule } = scheduleAt(t, "12:00:00");
  const cases = [
    [{ enabled: 1 }, /on or off/],
    [{ sunrise: "6:30" }, /Enter both/],
    [{ sunset: "24:00" }, /Enter both/],
    [{ sunrise: "18:30" }, /later than sunrise/],
    [{ darkTheme: "light" }, /as the dark theme/],
  ] as const;
  for (const [changes, sentence] of cases) assert.throws(() => schedule.set(changes), sentence);
  assert.deepEqual(settings.readSettings(), {});
});
