import assert from "node:assert/strict";
import test from "node:test";
import { turnedClock } from "../../../../test/clock.ts";
import type { AppWindow, Cancelable, DesktopApp, MessageOptions } from "../../../platform/desktop.ts";
import { prevented, Signal } from "../../../platform/signal.ts";
import type { Domain, RunningCounts } from "../../base/domain.ts";
import { hostIn } from "../../base/host.fixture.ts";
import { setupQuitHandler } from "./quit.ts";

/** Each of `counts` is what one domain has running. */
function runningApp(counts: RunningCounts[] = [], quitSteps: Domain["quitSteps"] = {}) {
  const clock = turnedClock();
  const beforeQuit = new Signal<[Cancelable]>();
  const shutdown = new Signal();
  const happened: string[] = [];
  const told: string[] = [];
  const boxes: (MessageOptions & PromiseWithResolvers<number> & { isInFront: boolean })[] = [];
  let front: unknown = "another window";
  let isMinimized = false;
  const window = {
    isVisible: () => true,
    isMinimized: () => isMinimized,
    minimize() {
      isMinimized = true;
    },
    restore() {
      isMinimized = false;
    },
    focus() {
      front = window;
    },
  } as AppWindow;
  const app: Pick<DesktopApp, "exit" | "focus" | "onBeforeQuit" | "quit"> = {
    onBeforeQuit: beforeQuit.listen,
    quit: () => prevented(beforeQuit) || happened.push("gone"),
    exit: (code) => happened.push(`exit ${code}`),
    focus() {},
  };
  const host = hostIn("", {
    clock,
    errors: { reportError: (source) => happened.push(`failed ${source}`), capture() {}, breadcrumb() {} },
    desktop: {
      app,
      dialog: {
        message(parent, options) {
          boxes.push({ ...options, ...Promise.withResolvers<number>(), isInFront: front === parent });
          return boxes.at(-1)!.promise;
        },
      },
      power: { on: (_event, listener) => shutdown.listen(listener) },
    },
  });
  const note = (what: string) => ({ [what]: () => happened.push(what) });
  const domains = {
    ...Object.fromEntries(counts.map((running, index) => [index, { running: () => running }])),
    some: { quitSteps: { stopWork: note("work"), save: note("chats"), exit: note("backend"), ...quitSteps } },
  };
  const quit = setupQuitHandler(host, {
    domains: () => domains,
    mainWindow: () => window,
    tell: (line) => told.push(line),
  });
  const settle = () => clock.turn(0);
  return {
    clock,
    quit,
    shutdown,
    happened,
    told,
    boxes,
    window,
    settle,
    askToQuit() {
      app.quit();
      return settle();
    },
    press(label: string) {
      const { buttons, resolve } = boxes.at(-1)!;
      resolve(buttons!.indexOf(label));
      return settle();
    },
  };
}

const IN_ORDER = ["chats", "work", "chats", "backend", "gone"];

test("with nothing running the app quits unasked: the work, the chats around it, then the backend", async () => {
  const { happened, boxes, askToQuit } = runningApp([{ agents: 0, servers: Number.NaN, tasks: -1 }]);
  await askToQuit();
  assert.deepEqual([happened, boxes], [IN_ORDER, []]);
});

test("running work is named in one question, and only its answer stops anything", async () => {
  const { quit, happened, boxes, askToQuit, press } = runningApp([
    { dictation: true, servers: 1 },
    { dictation: false, servers: 1, agents: 1, jobs: true },
  ]);
  await askToQuit();
  await askToQuit();
  assert.deepEqual(
    boxes.map(({ detail }) => detail),
    [
      "Quitting now stops everything that is running:\n\n" +
        "• 1 agent is working on a reply.\n• 2 dev servers are running.\n• A dictation is in progress.\n\n" +
        "Only long jobs go on.",
    ],
  );
  assert.ok(boxes[0]!.isInFront, "another window of the app would hide it");
  await press("Cancel");
  assert.deepEqual([happened, quit.isQuitting()], [[], false]);

  await askToQuit();
  await press("Quit anyway");
  assert.deepEqual(happened, IN_ORDER);
});

test("Quit again brings back the question of a window that was minimised", async () => {
  const { window, boxes, askToQuit } = runningApp([{ agents: 1 }]);
  await askToQuit();
  window.minimize();
  await askToQuit();
  assert.deepEqual([window.isMinimized(), boxes.length], [false, 1]);
});

test("a question that can't be shown counts as Cancel, and a shutdown doesn't wait for one that is open", async () => {
  const { quit, shutdown, happened, boxes, askToQuit, settle } = runningApp([{ meeting: true }]);
  await askToQuit();
  boxes[0]!.reject(new Error("no window"));
  await settle();
  assert.equal(quit.isQuitting(), false);

  await askToQuit();
  shutdown.emit();
  await settle();
  assert.deepEqual(happened, ["failed quit: question", ...IN_ORDER]);
});

test("the last words of stopped turns are waited for, and so is the disk, however long it takes", async () => {
  const [turnsEnded, saved] = [Promise.withResolvers<void>(), Promise.withResolvers<void>()];
  let flushes = 0;
  const { clock, happened, askToQuit, settle } = runningApp([], {
    stopIntake: { sockets: () => assert.fail("broken") },
    stopWork: { turns: () => turnsEnded.promise },
    save: {
      chats() {
        return ++flushes > 1 && saved.promise;
      },
    },
  });
  await askToQuit();
  assert.equal(flushes, 1);
  turnsEnded.resolve();
  await clock.turn(3_600_000);
  await askToQuit();
  assert.deepEqual([flushes, happened], [2, ["failed quit stopIntake: some, sockets"]]);
  saved.resolve();
  await settle();
  assert.deepEqual(happened.slice(1), ["backend", "gone"]);
});

test("stopped turns get two seconds for their last rows before their processes go, and neither can hold the quit", async () => {
  const times: string[] = [];
  const neverEnding = (what: string) => ({
    [what]: () => new Promise(() => times.push(`${what} at ${clock.now() - askedAt}`)),
  });
  const { clock, quit, happened, askToQuit } = runningApp([], {
    stopIntake: neverEnding("schedules"),
    stopWork: neverEnding("turns"),
    release: neverEnding("processes"),
    report: neverEnding("analytics"),
  });
  const askedAt = clock.now();
  quit.cancelOnQuit(clock.every(1000, () => {}));

  await askToQuit();
  await clock.turn(5000);
  assert.deepEqual(times, ["schedules at 0", "turns at 0", "processes at 2000", "analytics at 5000"]);
  assert.deepEqual([happened, clock.waiting()], [["chats", "chats", "backend", "gone"], 0]);
});

test("what only a look at the system tells is named too", async () => {
  const counts: RunningCounts = {};
  const { boxes, askToQuit } = runningApp([counts], {
    requested: {
      async look() {
        counts.commands = await Promise.resolve(1);
      },
    },
  });
  await askToQuit();
  assert.match(boxes[0]!.detail!, /• 1 command is running in the terminal\.$/);
});

test("a quit that is cancelled has run only the steps for every request", async () => {
  const { happened, askToQuit, press } = runningApp([{ agents: 1 }], {
    requested: { lessons: () => happened.push("lessons") },
  });
  await askToQuit();
  await press("Cancel");
  assert.deepEqual(happened, ["lessons"]);
});

test("chats that can't be saved keep the app open and at work, until they can or the user gives them up", async () => {
  for (const wayOut of ["the disk is mended", "Quit anyway"]) {
    let isFull = true;
    const flushChats = async () => assert.ok(!isFull, "The disk is full.");
    const { quit, happened, told, boxes, askToQuit, press } = runningApp([], { save: { flushChats } });
    await askToQuit();
    const [{ message, detail, buttons } = assert.fail()] = boxes;
    assert.deepEqual(
      [message, detail, buttons],
      [
        "Chats could not be saved",
        "The disk is full.\nKeep the app open and copy any unsaved replies before exiting.",
        ["OK"],
      ],
    );
    assert.equal(quit.isQuitting(), false);

    await askToQuit();
    await press("OK");
    const attempt = "failed quit save: some, flushChats";
    assert.deepEqual(happened, [attempt, attempt], "nothing is stopped");
    const line = "Chats could not be saved, so Tamsel stays open. The disk is full.";
    assert.deepEqual(told, [line, line]);

    isFull = wayOut === "Quit anyway";
    await askToQuit();
    if (isFull) await press(wayOut);
    assert.deepEqual(
      happened.slice(2).filter((step) => step !== attempt),
      ["work", "backend", "gone"],
      wayOut,
    );
  }
});

test("a disk that fills up while the work is stopped keeps the app open too", async () => {
  let isFull = false;
  const { quit, happened, boxes, askToQuit } = runningApp([], {
    stopWork: {
      turns() {
        isFull = true;
      },
    },
    save: { flushChats: async () => assert.ok(!isFull, "The disk is full.") },
  });
  await askToQuit();
  assert.deepEqual([quit.isQuitting(), quit.isClosing(), boxes.length], [true, false, 1]);
  assert.deepEqual(happened, ["failed quit save: some, flushChats"]);
});

test("a backend that never ends holds the app for four and a half seconds", async () => {
  const { clock, happened, askToQuit } = runningApp([], { exit: { backend: () => new Promise(() => {}) } });
  await askToQuit();
  await clock.turn(4499);
  assert.deepEqual(happened, IN_ORDER.slice(0, 3));
  await clock.turn(1);
  assert.equal(happened.at(-1), "exit 0");
});
