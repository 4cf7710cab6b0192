import assert from "node:assert/strict";
import test from "node:test";
import { turnedClock } from "../../../../test/clock.ts";
import type { Domains } from "../../base/domain.ts";
import { hostIn } from "../../base/host.fixture.ts";
import { createPageRegistry } from "../../base/page-registry.ts";
import { runQuitPhase } from "./phases.ts";
import { runStartup } from "./startup.ts";

const never = () => new Promise(() => {});

function startingApp() {
  const clock = turnedClock(0);
  const world = { blockedMs: 0, isQuitting: false };
  const happened: string[] = [];
  const lines: string[] = [];
  const [browser, window] = [Promise.withResolvers<void>(), Promise.withResolvers<void>()];
  const host = hostIn("", {
    clock: { ...clock, now: () => clock.now() + world.blockedMs },
    log: (line) => lines.push(line),
    errors: { reportError: (source) => happened.push(`failed ${source}`), capture() {}, breadcrumb() {} },
    desktop: { app: { whenReady: () => browser.promise }, bridge: { setReceiver() {} } },
  });
  host.quit.isQuitting = () => world.isQuitting;

  function start(domains: Domains): Promise<void> {
    const openLaunchWindow = () => {
      happened.push("window");
      return window.promise;
    };
    void runStartup(host, { domains, registry: createPageRegistry(), openLaunchWindow });
    return clock.turn(0);
  }
  const note = (what: string) => ({ [what]: () => void happened.push(what) });
  return { host, clock, world, happened, lines, browser, window, start, note };
}

test("the phases run while the browser starts, and the last one only after the window, even one that failed", async () => {
  const { clock, happened, browser, window, start, note } = startingApp();
  await start({
    first: { startSteps: { afterWindow: note("timers"), serve: note("backend") } },
    second: {
      operations: () => happened.push("operations"),
      startSteps: { serve: note("tray"), settle: note("answer"), prepare: note("theme") },
    },
  });
  assert.deepEqual(happened.splice(0), ["theme", "answer", "operations", "backend", "tray"]);
  browser.resolve();
  await clock.turn(0);
  assert.deepEqual(happened.splice(0), ["window"]);
  window.reject(new Error("no display"));
  await clock.turn(0);
  assert.deepEqual(happened, ["failed start: launch window", "timers"]);
});

test("no domain keeps the others or the window back: not one that throws, rejects or never ends", async () => {
  const { clock, happened, browser, start, note } = startingApp();
  browser.resolve();
  await start({
    broken: {
      operations: () => assert.fail("handled twice"),
      startSteps: {
        prepare: { throws: () => assert.fail(), rejects: () => Promise.reject(new Error()), never },
        settle: { never },
        serve: { never },
      },
    },
    sound: { operations: () => happened.push("operations"), startSteps: { prepare: note("theme") } },
  });
  await clock.turn(1499);
  assert.deepEqual(happened.splice(0), [
    "theme",
    "failed start prepare: broken, throws",
    "failed start prepare: broken, rejects",
  ]);
  await clock.turn(1);
  assert.deepEqual(happened, ["operations", "failed start operations: broken", "window"]);
});

test("the log names each step that held up the start, and no other", async () => {
  const { clock, world, lines, start } = startingApp();
  const blocks = (ms: number) => () => (world.blockedMs += ms);
  const takes = (ms: number) => () => new Promise<void>((resolve) => clock.after(ms, resolve));
  await start({
    some: {
      operations: blocks(70),
      startSteps: {
        prepare: { quick: blocks(5), heavy: blocks(80), background: takes(900) },
        settle: { quick: takes(5), probe: takes(300), never },
      },
    },
  });
  await clock.turn(1500);
  assert.deepEqual(lines, [
    "[slow] start prepare: some, heavy blocked for 80 ms",
    "[slow] start settle: some, probe took 300 ms",
    "[slow] start settle: some, never is not waited for after 1500 ms",
    "[slow] start operations: some blocked for 70 ms",
  ]);
});

test("a quit that begins before the window has opened leaves no timer to be armed after it", async () => {
  const { clock, world, happened, browser, window, start, note } = startingApp();
  browser.resolve();
  await start({ some: { startSteps: { afterWindow: note("timers") } } });
  world.isQuitting = true;
  window.resolve();
  await clock.turn(0);
  assert.deepEqual(happened, ["window"]);
});

test("a domain stops before those that it needs", async () => {
  const { host, happened, note } = startingApp();
  const connectors = { quitSteps: { stopIntake: note("connectors") } };
  const schedules = { quitSteps: { stopIntake: { ...note("repeats"), ...note("schedules") } } };
  await runQuitPhase(host, { connectors, schedules }, "stopIntake");
  assert.deepEqual(happened, ["repeats", "schedules", "connectors"]);
});
