import assert from "node:assert/strict";
import test from "node:test";
import { until } from "../../../test/until.ts";
import { hostedBackend } from "./backend.fixture.ts";
import { createRespawnLadders } from "./backend-respawn.ts";

test("a fresh backend is told what it needs, and makes no key listener for someone who doesn't dictate", async (t) => {
  const { backend, standIn, world, start, roundTrip, log } = hostedBackend(t);
  const posts = () => standIn.requests().filter((request) => request.startsWith("POST"));
  assert.deepEqual(await roundTrip(), { status: 0, error: "no backend" });
  await start();
  await backend.reapplyBackendGates();
  assert.deepEqual(new Set(posts()), new Set(["POST /api/hotkey/trigger", "POST /api/active?active=false"]));
  await until(() => /^\[backend\] \[pid=\d+\] A stand-in/m.test(log()));

  world.dictation = true;
  await backend.reapplyBackendGates();
  assert.deepEqual(posts().slice(-2), ["POST /api/active?active=true", "POST /api/hotkey/start"]);
});

test("a killed backend answers what waited, tells of the call that it recorded, and is back after a moment", async (t) => {
  const { backend, clock, told, reports, notices, start, play, signal, gone, becomeReady } = hostedBackend(t);
  await start();
  play({
    answerAfterMs: "never",
    events: [
      { type: "meeting_started", meeting_id: "m1" },
      { type: "state", state: "recording" },
    ],
  });
  await until(() => backend.activity().dictationState === "recording");
  const waiting = backend.backendRequest("GET", "/api/history");
  told.length = 0;
  signal("SIGKILL");

  assert.equal((await waiting).status, 0);
  await gone();
  assert.deepEqual(backend.status.snapshot(), {
    type: "backend_recovering",
    message: "Restarting the speech engine...",
  });
  assert.deepEqual(
    [backend.activity().dictationState, backend.activity().meetingRecordingId],
    ["idle", null],
  );
  assert.deepEqual(notices, ["Open Meetings to check the saved recording and start again."]);

  play({});
  await clock.turn(1499);
  assert.equal(backend.child(), null);
  await clock.turn(1);
  await becomeReady();
  assert.deepEqual(
    told.map(({ type }) => type),
    ["backend_recovering", "backend_ready"],
  );
  assert.deepEqual(
    reports.map(({ message }) => message),
    ["Backend exited unexpectedly (code=null signal=SIGKILL)"],
  );
});

test("a backend that keeps crashing is parked for a minute, with one notice for each outage", async (t) => {
  const { backend, clock, notices, reports, play, gone, spawns, becomeReady } = hostedBackend(t);
  async function crashSixTimes(): Promise<void> {
    for (let crash = 1; crash <= 6; crash++) {
      await gone();
      assert.equal(backend.status.current(), crash < 6 ? "starting" : "error");
      if (crash < 6) await clock.turn(1500);
    }
  }

  play({ end: { code: 1 } });
  backend.ensureBackend();
  await crashSixTimes();
  await clock.turn(59_999);
  assert.deepEqual([spawns(), notices.length], [6, 1]);
  assert.match(notices[0]!, /The dictation engine keeps stopping/);
  assert.equal(reports.filter(({ source }) => source === "backend-crash-loop").length, 1);

  await clock.turn(1);
  await crashSixTimes();
  assert.equal(notices.length, 1, "still the same outage");

  play({});
  await clock.turn(60_000);
  await becomeReady();
  play({ end: { code: 1 } });
  await crashSixTimes();
  assert.equal(notices.length, 2);
});

test("a microphone that keeps failing is given ever more time, and reported once", async (t) => {
  const { backend, clock, told, notices, reports, play, gone, spawns } = hostedBackend(t);
  play({ end: { code: 2 } });
  backend.ensureBackend();
  for (const wait of [300, 300, 300, 30_000, 30_000, 30_000, 60_000, 120_000]) {
    await gone();
    const before = spawns();
    await clock.turn(wait - 1);
    assert.equal(spawns(), before, `not before ${wait} ms`);
    await clock.turn(1);
    assert.equal(spawns(), before + 1);
  }
  assert.deepEqual(told[0], { type: "backend_recovering", message: "Restarting the microphone..." });
  assert.deepEqual([notices.length, reports.map(({ source }) => source)], [1, ["backend-crash-loop"]]);
});

test("the audio cooldown stops growing at a quarter of an hour, and only a long uptime ends the incident", () => {
  const ladders = createRespawnLadders();
  const waits = Array.from({ length: 12 }, () => ladders.afterAudioExit(600_000).waitMs / 1000);
  assert.deepEqual(waits.slice(6), [60, 120, 240, 480, 900, 900]);
  ladders.forgetCrashes();
  assert.equal(ladders.afterAudioExit(0).isCooldown, true);
  assert.deepEqual(ladders.afterAudioExit(600_001), { attempt: 1, waitMs: 300, isCooldown: false });
});

test("another account restarts the backend on its own database, by force when it lingers", async (t) => {
  const { backend, standIn, clock, world, told, reports, start, play, gone, becomeReady, log } =
    hostedBackend(t);
  play({ ignoreTerminate: true });
  await start();
  backend.restartBackendForAccountChange();
  assert.equal(backend.child()!.isAlive(), true, "the same account");

  world.db = "two.db";
  backend.restartBackendForAccountChange();
  backend.restartBackend("A second request changes nothing");
  await clock.turn(3000);
  await gone();
  assert.match(log(), /escalating to SIGKILL/);

  await clock.turn(300);
  await becomeReady();
  assert.deepEqual(told.at(-2), { type: "backend_recovering", message: "Applying account changes..." });
  assert.deepEqual(
    standIn.starts().map(({ variables }) => variables.ZP_DB_PATH),
    ["one.db", "two.db"],
  );
  assert.deepEqual(reports, []);
});

test("while an account is being deleted the backend stays away in silence, and the sign-out brings it back", async (t) => {
  const { backend, clock, world, told, start, becomeReady, spawns } = hostedBackend(t);
  await start();
  backend.startWatch();
  world.mayRun = false;
  await backend.stopBackend();
  await clock.turn(180_000);
  assert.deepEqual([spawns(), told], [1, [{ type: "backend_ready" }]]);

  world.mayRun = true;
  backend.restartBackendForAccountChange();
  await becomeReady();
});

test("garbage on the pipe costs no answer, no event and no restart", async (t) => {
  const { backend, told, reports, start, play, spawns } = hostedBackend(t);
  play({ garbage: true, events: [{ type: "transcript_partial", text: "grüße 🎙" }] });
  await start();
  const answers = await Promise.all(Array.from({ length: 50 }, () => backend.backendPermissionStatus()));
  assert.deepEqual(answers, Array(50).fill({ accessibility: true }));
  assert.deepEqual(told, [{ type: "transcript_partial", text: "grüße 🎙" }, { type: "backend_ready" }]);
  assert.deepEqual([spawns(), reports], [1, []]);
});

test("a program that is missing is an error, which the watchdog ends once it is there", async (t) => {
  const { backend, clock, world, reports, gone, becomeReady } = hostedBackend(t);
  const { command } = world;
  world.command = "/nowhere/zenpod-backend";
  backend.ensureBackend();
  await gone();
  assert.deepEqual([backend.status.current(), reports[0]?.source], ["error", "backend-process"]);

  world.command = command;
  backend.startWatch();
  await clock.turn(60_000);
  await becomeReady();
});

test("the report of a backend that can't be started says which program it was, and of which kind of build", async (t) => {
  const { backend, world, reports, gone } = hostedBackend(t);
  // The system refuses a path through a file at once, and a missing program only a moment later.
  const throughFile = `${world.command}/inside`;
  for (world.command of [throughFile, "/nowhere/zenpod-backend"]) {
    backend.ensureBackend();
    await gone();
  }
  assert.deepEqual(
    reports.map(({ source, details }) => [source, details]),
    [
      ["backend-spawn", { command: throughFile, packaged: false }],
      ["backend-process", { packaged: false }],
    ],
  );
});

test("a quit ends the backend for good, also one that is waiting to be started again", async (t) => {
  const running = hostedBackend(t);
  await running.start();
  running.world.quitting = true;
  await running.backend.stopBackend();
  assert.match(running.log(), /code=0 .*reason="app shutdown"/);

  const waiting = hostedBackend(t);
  await waiting.start();
  waiting.signal("SIGKILL");
  await waiting.gone();
  waiting.world.quitting = true;
  await waiting.backend.stopBackend();

  for (const { clock, spawns } of [running, waiting]) {
    await clock.turn(100);
    assert.deepEqual([clock.waiting(), spawns()], [0, 1]);
  }
});
