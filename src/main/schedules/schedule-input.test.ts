import assert from "node:assert/strict";
import { test } from "node:test";
import { atFrom, checkedInput, nameFrom } from "./schedule-input.ts";
import { DAILY } from "./schedules.fixture.ts";

const NOW = Date.UTC(2026, 2, 1, 12);
const MINUTE = 60_000;
const DAY = 1440 * MINUTE;

const check = (changes: object) =>
  checkedInput(
    { ...DAILY, ...changes },
    { os: "darwin", now: NOW, projectExists: (path) => path === DAILY.repoPath, chatExists: () => false },
  );
const once = (at: unknown) => ({ when: { frequency: "once", at, timezone: "UTC" } });

test("what is wrong with a schedule is said in one sentence", () => {
  for (const [changes, sentence] of [
    [{ prompt: " \n" }, "Say what the agent should do."],
    [{ repoPath: "shop" }, "Choose a project folder that is still on this Mac."],
    [{ repoPath: "/gone" }, "The project folder /gone is no longer on this Mac. Choose another project."],
    [{ when: {} }, "Choose when it runs: once, every day, weekdays or weekly."],
    [{ when: { ...DAILY.when, timezone: "Mars/Base" } }, "Choose a valid time zone, such as Asia/Kolkata."],
    [{ when: { ...DAILY.when, time: "9:00" } }, "Choose a valid time, such as 09:00."],
    [{ when: { ...DAILY.when, frequency: "weekly", weekday: -1 } }, "Choose a day of the week."],
    [once("soon"), "Choose the date and time for this run."],
    [once(NOW - 61_000), "That time has already passed. Choose a later time."],
    [once(NOW + 366 * DAY + 1), "Choose a time within the next year."],
    [{ target: "chat:gone" }, "The chat to continue is no longer in this project."],
    [{ template: {} }, "Choose which agent runs this."],
    [{ connectorConnectionIds: ["a", ""] }, "Choose the connected apps again."],
    [{ connectorConnectionIds: "a" }, "Choose the connected apps again."],
  ] as const)
    assert.throws(() => check(changes), { message: sentence });
});

test("what is nearly right is put right", () => {
  const { when, connectorConnectionIds, name, notify, template } = check({
    ...once(NOW - 30_000),
    connectorConnectionIds: ["b", "a", "b"],
    name: "  Logs\n today ",
  });
  assert.deepEqual([when, connectorConnectionIds, name], [once(NOW).when, ["b", "a"], "Logs today"]);
  assert.deepEqual([notify, template.fullPermissions, template.approvalLevel], [true, true, "full"]);
  assert.equal(nameFrom("remind me to water the plants, thanks"), "Remind me to water the plants");
  assert.equal(nameFrom("?!"), "Scheduled task");
});

test("a moment is read from words, and one that doesn't exist is no other moment", () => {
  for (const [words, zone, moment] of [
    ["in 90m", "", NOW + 90 * MINUTE],
    ["2 Days", "", NOW + 2 * DAY],
    ["2026-10-08T16:30+02:00", "Asia/Tokyo", Date.parse("2026-10-08T14:30Z")],
    ["2026-10-08 9:05", "Asia/Kolkata", Date.parse("2026-10-08T03:35Z")],
    ["2026-10-08 16:30:00", "UTC", Date.parse("2026-10-08T16:30Z")],
    ["Thu Oct  8 16:30:00 UTC 2026", "Asia/Tokyo", Date.parse("2026-10-08T16:30Z")],
    ["Thu Oct  8 16:30:00 CEST 2026", "", new Date(2026, 9, 8, 16, 30).getTime()],
    ["2026-03-08 02:30", "America/New_York", null],
    ["2026-02-30 10:00", "UTC", null],
    ["2026-02-30T10:00Z", "", null],
    ["2026-13-01 10:00", "UTC", null],
    ["2026-10-08 24:00", "UTC", null],
    ["tomorrow", "", null],
  ] as const)
    assert.equal(atFrom(words, zone, NOW), moment, words);
  assert.throws(() => atFrom("2026-10-08 10:00", "Mars/Base", NOW), /Choose a valid time zone/);
});
