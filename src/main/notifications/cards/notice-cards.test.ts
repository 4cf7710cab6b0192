import assert from "node:assert/strict";
import { type TestContext, test } from "node:test";
import type { Os, Rect } from "../../../platform/desktop.ts";
import { openNotifications, RIGHT_DISPLAY } from "../notifications.fixture.ts";
import type { NoticeOptions } from "./notice-cards.ts";

/** The slide ends with the first step after 260 ms. */
const ARRIVED_MS = 272;

async function openCards(t: TestContext, os: Os = "linux") {
  const opened = await openNotifications(t, { os });
  const events: string[] = [];
  async function show(title: string, more: Partial<NoticeOptions> = {}) {
    const onClose = (reason: string) => events.push(`${title} ${reason}`);
    const card = opened.notifications.showCard({ title, body: "", tone: "none", onClose, ...more });
    await opened.clock.turn(0);
    return card;
  }
  const places = () =>
    opened
      .shown()
      .map(({ state, pose }) => `${state!.title} ${pose.x},${pose.y}`)
      .sort();
  return { ...opened, events, show, places };
}

test("each display stacks four cards, the newest in the corner, and closes the gap that one leaves", async (t) => {
  const { show, places, clock, events, say, shown } = await openCards(t);
  await show("other", { bounds: RIGHT_DISPLAY.bounds });
  for (const title of "abcde") await show(title, { bounds: { x: 1500, y: 0, width: 0, height: 5 } });
  await clock.turn(500);
  assert.deepEqual(places(), ["b 624,308", "c 624,206", "d 624,104", "e 624,2", "other 1624,2"]);
  assert.ok(
    shown().every(
      ({ pose, countdowns }) => pose.opacity === 1 && pose.shift === 0 && countdowns.length === 1,
    ),
    "cards that were moved on their way in have arrived",
  );

  say(shown().find(({ state }) => state!.title === "d")!, "dismiss");
  await clock.turn(500);
  assert.deepEqual(places(), ["b 624,206", "c 624,104", "e 624,2", "other 1624,2"]);
  assert.deepEqual(events, ["a replaced", "d dismissed"]);
});

test("a card that stays until somebody closes it never makes room for another", async (t) => {
  const { show, clock, events, shown } = await openCards(t);
  const titles = () => shown().map(({ state }) => state!.title);
  await show("reminder", { lifeMs: 0 });
  for (const title of "abcd") await show(title);
  await clock.turn(60_000);
  assert.deepEqual([events[0], titles()], ["a replaced", ["reminder"]]);

  for (const title of "1234") await show(title, { lifeMs: 0 });
  await show("e");
  await clock.turn(60_000);
  assert.deepEqual(titles().sort(), ["1", "2", "3", "4", "reminder"]);
});

test("a card whose display is unplugged moves to one that is there", async (t) => {
  const { show, places, clock, world, signals } = await openCards(t);
  await show("stays", { lifeMs: 0, bounds: RIGHT_DISPLAY.bounds });
  await show("a");
  await clock.turn(500);
  assert.deepEqual(places(), ["a 624,2", "stays 1624,2"]);
  world.displays.pop();
  signals.displays.emit("removed", RIGHT_DISPLAY);
  await clock.turn(500);
  assert.deepEqual(places(), ["a 624,2", "stays 624,104"]);
});

test("notices that come faster than pages load make no page each", async (t) => {
  const { show, world, windows, events } = await openCards(t);
  world.pagesLoad = false;
  for (let count = 1; count <= 50; count++) await show(`${count}`);
  assert.ok(windows.length <= 5, `${windows.length} windows were made`);
  assert.deepEqual([events.length, events.at(-1)], [46, "46 replaced"]);
});

test("cards leave the bars and the tools of the app's own window free", async (t) => {
  const { show, places, clock, moveWindow } = await openCards(t);
  const at = async (bounds: Rect | null) => {
    moveWindow(bounds);
    const card = await show("a");
    await clock.turn(500);
    const [place] = places();
    card.close();
    await clock.turn(500);
    return place;
  };
  assert.equal(await at({ x: 0, y: 0, width: 1000, height: 800 }), "a 572,126");
  assert.equal(await at({ x: 0, y: 300, width: 1000, height: 500 }), "a 624,2", "its bars are elsewhere");
  assert.equal(await at({ x: 0, y: 0, width: 600, height: 800 }), "a 624,2", "beside the window");
  assert.equal(await at(null), "a 624,2");
});

test("on Windows cards stack up from the taskbar", async (t) => {
  const { show, places, clock } = await openCards(t, "win32");
  await show("a");
  await show("b");
  await clock.turn(500);
  assert.deepEqual(places(), ["a 624,592", "b 624,694"]);
});

test("the pointer holds a card, which then lives what it had left, and at least a second", async (t) => {
  for (const [lived, left] of [
    [7000, 3000],
    [9800, 1000],
  ] as const) {
    const { show, clock, say, windows, events } = await openCards(t);
    await show("a");
    await clock.turn(ARRIVED_MS + lived);
    say(windows[0]!, "hover", true);
    await clock.turn(60_000);
    say(windows[0]!, "hover", false);
    await clock.turn(left - 1);
    assert.equal(windows[0]!.pose.shift, 0);
    await clock.turn(200);
    assert.deepEqual([events, windows[0]!.countdowns], [["a expired"], [10_000]]);
  }
});

test("the window of a closed card serves the next one, nothing runs meanwhile, and it is deaf to its page", async (t) => {
  const { show, clock, windows, say, events } = await openCards(t);
  let clicks = 0;
  const staying = await show("stays", { lifeMs: 0, onClick: () => clicks++ });
  await show("a", { onClick: () => clicks++ });
  await clock.turn(600_000);
  staying.close("answered");
  await clock.turn(500);
  for (const window of windows) say(window, "click");
  assert.deepEqual([events, clicks, clock.waiting()], [["a expired", "stays answered"], 0, 0]);

  await show("b");
  assert.deepEqual(
    windows.map(({ life }) => life),
    ["released", "shown"],
  );
});

test("with reduced motion a card only fades", async (t) => {
  const { show, clock, windows, say } = await openCards(t);
  await show("a");
  say(windows[0]!, "setReducedMotion", true);
  await clock.turn(500);
  await show("b");
  assert.deepEqual(
    windows.map(({ pose: { y, shift, opacity } }) => [y, shift, opacity]),
    [
      [104, 0, 1],
      [2, 0, 0],
    ],
  );
});
