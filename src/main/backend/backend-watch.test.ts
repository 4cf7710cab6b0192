import assert from "node:assert/strict";
import test from "node:test";
import { until } from "../../../test/until.ts";
import type { PowerEvent } from "../../platform/desktop.ts";
import { hostedBackend } from "./backend.fixture.ts";

const probes = (requests: string[]) => requests.filter((request) => request === "GET /api/health").length;

test("a healthy backend is asked once a minute and never restarted", async (t) => {
  const { backend, standIn, told, start, live, heartbeat, roundTrip, spawns } = hostedBackend(t);
  await start();
  backend.startWatch();
  await live(125, () => Promise.all([heartbeat(), roundTrip()]));
  assert.deepEqual([spawns(), probes(standIn.requests()), told], [1, 3, [{ type: "backend_ready" }]]);
});

test("a backend that is only slow, or only without a heartbeat, is left alone", async (t) => {
  const slow = hostedBackend(t);
  await slow.start();
  slow.backend.startWatch();
  slow.play({ answerAfterMs: "never" });
  await slow.live(70, slow.heartbeat);
  await until(() => probes(slow.standIn.requests()) === 3, "the watchdog's probe and the recovery's");

  const silent = hostedBackend(t);
  await silent.start();
  silent.backend.startWatch();
  silent.play({ heartbeatMs: 0 });
  await silent.roundTrip();
  await silent.live(40, silent.roundTrip);
  assert.ok(probes(silent.standIn.requests()) > 1);

  for (const { backend, told, reports } of [slow, silent]) {
    assert.deepEqual([backend.child()?.isAlive(), told, reports], [true, [{ type: "backend_ready" }], []]);
  }
});

test("a stalled backend is asked twice, then replaced", async (t) => {
  const { backend, clock, told, reports, start, play, roundTrip, signal, gone, becomeReady, spawns } =
    hostedBackend(t);
  await start();
  play({ heartbeatMs: 0 });
  await roundTrip();
  signal("SIGSTOP");
  backend.startWatch();
  const waiting = backend.backendRequest("GET", "/api/history", null, 60_000);

  await clock.turn(19_999);
  assert.deepEqual([backend.child()!.isAlive(), told.at(-1)?.type], [true, "backend_recovering"]);
  await clock.turn(1);
  assert.deepEqual([backend.child()!.isAlive(), backend.status.current()], [false, "starting"]);
  await clock.turn(3000);
  await gone();
  assert.equal((await waiting).status, 0);

  await clock.turn(300);
  await becomeReady();
  assert.deepEqual([spawns(), told.at(-1)?.type], [2, "backend_ready"]);
  assert.deepEqual(
    reports.map(({ message }) => message),
    ["Backend stopped responding during backend heartbeat stopped"],
  );
});

test("a stall that ends before the second probe, or that comes during a dictation, costs no restart", async (t) => {
  const brief = hostedBackend(t);
  const dictating = hostedBackend(t);
  for (const { backend, start, play, roundTrip, signal } of [brief, dictating]) {
    await start();
    play({
      heartbeatMs: 0,
      events: backend === dictating.backend ? [{ type: "state", state: "recording" }] : [],
    });
    await roundTrip();
    signal("SIGSTOP");
    backend.startWatch();
  }

  await brief.clock.turn(17_000);
  brief.signal("SIGCONT");
  await brief.clock.turn(1500);
  await until(() => brief.told.at(-1)?.type === "backend_ready");
  assert.deepEqual(
    brief.told.map(({ type }) => type),
    ["backend_ready", "backend_recovering", "backend_ready"],
  );

  await dictating.clock.turn(120_000);
  for (const { backend, reports } of [brief, dictating])
    assert.deepEqual([backend.child()?.isAlive(), reports], [true, []]);
});

test("a backend that asks for its own restart gets it, even during a dictation", async (t) => {
  const { backend, reports, start, play, roundTrip, gone, log } = hostedBackend(t);
  await start();
  const stuck = { status: 503, data: { restartRequired: true, runtime: { reason: "worker stuck" } } };
  play({ answers: { "GET /api/health": stuck }, events: [{ type: "state", state: "recording" }] });
  await roundTrip();
  wake(backend)("resume");
  await gone();
  assert.equal(reports[0]?.message, "Backend runtime is unhealthy: worker stuck");
  assert.match(log(), /backend exit .*reason="system resume: worker stuck"/);
});

test("a backend that takes too long to start is an error, until the watchdog finds it healthy", async (t) => {
  const { backend, clock, reports, play, live, signal, gone, roundTrip, spawns } = hostedBackend(t);
  play({ answers: { "GET /api/health": { status: 503 } } });
  backend.ensureBackend();
  signal("SIGKILL");
  await gone();
  await clock.turn(1500);
  backend.startWatch();
  await roundTrip();
  await live(89, roundTrip);
  assert.equal(backend.status.current(), "starting");
  await live(1, roundTrip);
  await until(() => backend.status.current() === "error");
  assert.deepEqual(
    [reports[1]?.message, reports[1]?.details],
    ["Backend not healthy after 90s", { timeoutSeconds: 90, respawnAttempts: 1 }],
  );

  play({});
  await live(30, roundTrip);
  assert.deepEqual([await backend.waitForBackendPermissionCheck(), spawns()], [true, 2]);
});

test("waking up only opens the microphone again, once for a wake and the unlock that follows it", async (t) => {
  const { backend, standIn, world, clock, start, roundTrip, spawns } = hostedBackend(t);
  const refreshes = () => standIn.starts()[0]!.input.filter((line) => line.includes("/api/audio/refresh"));
  await start();
  const tell = wake(backend);
  const gates = () => standIn.requests().filter((request) => request.includes("/api/active")).length;
  const before = gates();
  tell("unlock-screen");
  await until(() => gates() > before, "the healthy backend is told again whether it may listen");
  assert.deepEqual(refreshes(), [], "nobody has chosen dictation");

  world.dictation = true;
  await clock.turn(8000);
  tell("resume");
  tell("unlock-screen");
  await until(() => refreshes().length > 0);
  await roundTrip();
  assert.deepEqual(
    [refreshes().map((line) => JSON.parse(line).body), spawns()],
    [[{ reason: "background" }], 1],
  );
});

test("waking up opens the microphone also when the missing heartbeat was noticed before the wake", async (t) => {
  const { backend, standIn, world, clock, start, play, roundTrip } = hostedBackend(t);
  const refreshes = () => standIn.requests().filter((request) => request.includes("/api/audio/refresh"));
  world.dictation = true;
  await start();
  play({ heartbeatMs: 0 });
  await roundTrip();
  const before = probes(standIn.requests());
  const tell = wake(backend);
  backend.startWatch();
  await clock.turn(15_000);
  await until(() => probes(standIn.requests()) > before, "the heartbeat check's probe");
  await roundTrip();
  assert.deepEqual(refreshes(), []);
  tell("resume");
  tell("unlock-screen");
  await until(() => refreshes().length > 0);
  await roundTrip();
  assert.equal(refreshes().length, 1);
});

test("while the user is long away the microphone is opened again every five minutes", async (t) => {
  const { backend, standIn, world, clock, start, roundTrip } = hostedBackend(t);
  world.dictation = true;
  await start();
  let idleMinutes = 0;
  wake(backend, () => idleMinutes * 60);
  // Only the watchdog runs, and the test calls it. So twenty minutes need no heartbeats.
  const minutely = t.mock.method(clock, "every", () => () => {});
  backend.startWatch();
  const watchdog = minutely.mock.calls.find(({ arguments: [ms] }) => ms === 60_000)!.arguments[1]!;
  const refreshedAt: number[] = [];
  for (const minutes of [14, 15, 16, 17, 18, 19, 20, 0, 15]) {
    idleMinutes = minutes;
    await clock.turn(60_000);
    await watchdog();
    await roundTrip();
    const refreshes = standIn.requests().filter((request) => request.includes("/api/audio/refresh"));
    if (refreshes.length > refreshedAt.length) refreshedAt.push(minutes);
  }
  assert.deepEqual(refreshedAt, [15, 20, 15]);
});

function wake(
  backend: ReturnType<typeof hostedBackend>["backend"],
  idleSeconds = () => 0,
): (event: PowerEvent) => void {
  const listeners = new Map<PowerEvent, () => void>();
  backend.registerPowerRecovery({
    idleSeconds,
    on(event, listener) {
      listeners.set(event, listener);
      return () => {};
    },
  });
  return (event) => listeners.get(event)!();
}
