import assert from "node:assert/strict";
import { join } from "node:path";
import { type TestContext, test } from "node:test";
import { turnedClock } from "../../../test/clock.ts";
import { scratchFolder } from "../../../test/folders.ts";
import { writeWhole } from "../base/files/whole-file.ts";
import { HOUR_MS } from "./cloud.fixture.ts";
import { HourlyUsage } from "./hourly-usage.ts";

const hour = "2026-01-05T09:00:00Z";

function open(t: TestContext) {
  const clock = turnedClock();
  const file = join(scratchFolder(t), "hourly-usage.json");
  return { clock, file, usage: new HourlyUsage(file, clock) };
}

test("events become whole counts of their account's hour, and nothing else of them is kept", async (t) => {
  const { usage, file, clock } = open(t);
  usage.record("ada", "agent_turn_completed", {
    duration_ms: 1500,
    input_tokens: -4,
    cli: "Claude",
    prompt: "secret",
  });
  usage.record("ada", "app_session_summary", { active_ms: 90_000 });
  for (const screen of ["Home", "my project", "constructor"])
    usage.record("ada", "screen_viewed", { screen });
  usage.record("", "chat_created", {});
  usage.record("grace", "chat_created", {});
  await clock.turn(1000);
  assert.deepEqual(new HourlyUsage(file, clock).pending("ada")[0]?.record, {
    hour,
    agents: { turns: 1, turnSec: 2, turnsByCli: { claude: 1 } },
    app: { activeMinutes: 2, screensViewed: { home: 1, constructor: 1 } },
  });
});

test("an hour goes again when it changed during the send, and not for a snapshot that stayed the same", (t) => {
  const { usage } = open(t);
  usage.setSnapshot("ada", "repeats", { activeRepeats: 2.9 });
  const sent = usage.pending("ada");
  usage.add("ada", "repeats", "runs");
  usage.accepted("ada", sent, [hour]);
  assert.deepEqual(usage.pending("ada")[0]?.record, { hour, repeats: { activeRepeats: 2, runs: 1 } });
  usage.accepted("ada", usage.pending("ada"), undefined);
  assert.equal(usage.pending("ada").length, 1);
  usage.accepted("ada", usage.pending("ada"), [hour]);
  usage.setSnapshot("ada", "repeats", { activeRepeats: 2 });
  assert.deepEqual(usage.pending("ada"), []);
});

test("an hour is kept for 48 more, and a damaged file costs only its counts", async (t) => {
  const { usage, file, clock } = open(t);
  writeWhole(
    file,
    JSON.stringify({ version: 1, owners: { ada: { hours: { [hour]: { data: { app: 7 } } } }, grace: null } }),
  );
  usage.add("ada", "app", "errors");
  await clock.turn(48 * HOUR_MS);
  assert.deepEqual(usage.pending("ada")[0]?.record, { hour, app: { errors: 1 } });
  await clock.turn(HOUR_MS);
  assert.deepEqual(usage.pending("ada"), []);
});
