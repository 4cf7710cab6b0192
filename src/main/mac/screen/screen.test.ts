import assert from "node:assert/strict";
import { test } from "node:test";
import { turnedClock } from "../../../../test/clock.ts";
import type { ScreenAccess } from "../../../common/contract/records/voice.ts";
import type { Display, Point, Redrawn, Size } from "../../../platform/desktop.ts";
import { pngSize } from "../../base/files/png-size.ts";
import type { NoticeOptions } from "../../notifications/index.ts";
import { cropBox, findLoop } from "./mouse-path.ts";
import { createWrenScreen } from "./screen.ts";

/** Only the head of a PNG, which names its size. */
function pngOf({ width, height }: Size): Uint8Array {
  const bytes = Buffer.alloc(24);
  bytes.writeUInt32BE(width, 16);
  bytes.writeUInt32BE(height, 20);
  return bytes;
}

function redrawn(picture: Uint8Array, { maxEdge, part }: Redrawn): Uint8Array {
  const { width, height } = part ?? pngSize(picture);
  const scale = Math.min(1, maxEdge / Math.max(width, height));
  return pngOf({ width: Math.round(width * scale), height: Math.round(height * scale) });
}

function openScreen({ width, height, scaleFactor }: Size & { scaleFactor: number }) {
  const clock = turnedClock();
  const bounds = { x: 100, y: 0, width, height };
  const display: Display = { id: 1, bounds, workArea: bounds, scaleFactor };
  const user = {
    mouse: { x: 300, y: 300 } as Point | null,
    refusal: "",
    isAllowed: true,
    access: "granted" as ScreenAccess,
  };
  const cards: NoticeOptions[] = [];
  const events: string[] = [];
  const did: string[] = [];
  const screen = createWrenScreen({
    os: "darwin",
    clock,
    screen: {
      cursor: async () => user.mouse,
      nearestPoint: () => display,
      primary: () => display,
      async picture() {
        did.push("picture");
        return pngOf({ width: width * scaleFactor, height: height * scaleFactor });
      },
    },
    pictures: { redraw: async (picture, as) => redrawn(picture, as) },
    access: () => user.access,
    refusal: () => user.refusal,
    isAllowed: () => user.isAllowed,
    setAllowed: () => (user.isAllowed = true),
    openAccessSettings: async () => did.push("settings"),
    readSelection: async () => ({ text: "x".repeat(3000), app: "Mail" }),
    showCard(card) {
      cards.push(card);
      return { close: (reason = "closed") => card.onClose?.(reason) };
    },
    appName: "Tamsel",
    notify: ({ type }) => events.push(type),
  });
  /** Moves the mouse there, a point for each reading. */
  async function go(...points: [x: number, y: number][]) {
    for (const [x, y] of points) {
      user.mouse = { x, y };
      await clock.turn(33);
    }
  }
  return { screen, clock, user, cards, events, did, go };
}

const circle = (x: number, y: number, radius: number) =>
  Array.from({ length: 24 }, (_, step): [number, number] => {
    const angle = (step / 23) * 2 * Math.PI;
    return [x + radius * Math.cos(angle), y + radius * Math.sin(angle)];
  });

test("a look shows the screen with the mouse's way, and what was circled last from near", async () => {
  const { screen, go } = openScreen({ width: 1512, height: 982, scaleFactor: 2 });
  screen.watch(true);
  await go(...circle(500, 300, 25), ...circle(900, 600, 25), [1500, 900]);

  const look = await screen.look();

  assert.ok(look.ok && look.closeup);
  assert.deepEqual([look.app, look.selection.length], ["Mail", 2000]);
  const { width, height, cursor, trail } = look.overview;
  assert.deepEqual([width, height, cursor], [1568, 1018, [1452, 933]]);
  assert.equal(trail.length, 50);
  assert.deepEqual([look.closeup.width, look.closeup.height, look.closeup.cursor], [480, 320, null]);
  assert.equal(look.closeup.trail.length, 24);
});

test("nothing is looked at before the user's yes and the system's", async () => {
  const { screen, clock, user, cards, events, did } = openScreen({ width: 800, height: 600, scaleFactor: 1 });
  user.isAllowed = false;
  user.access = "denied";
  assert.deepEqual(await screen.look(), { ok: false, needsConsent: true });
  assert.deepEqual(await screen.capture(), { ok: false, needsConsent: true });
  assert.deepEqual(
    [screen.ask(), screen.ask(), cards.length],
    [{ ok: true, asking: true }, { ok: true, asking: true }, 1],
  );
  cards[0]?.onClose?.("expired");
  screen.ask();
  screen.decline();
  assert.deepEqual([events, user.isAllowed], [["declined"], false]);
  screen.ask();
  cards[2]?.onClose?.("clicked");
  cards[2]?.onClick?.();
  assert.deepEqual([events, user.isAllowed], [["declined", "allowed"], true]);

  const needsMac = { ok: false, needsMacAccess: true, appName: "Tamsel" };
  assert.deepEqual(
    [await screen.look(), await screen.capture({ agent: true }), did],
    [needsMac, needsMac, []],
  );
  assert.deepEqual([await screen.requestAccess(), did], [needsMac, ["picture", "settings"]]);
  await clock.turn(2000);
  user.access = "granted";
  await clock.turn(1000);
  assert.deepEqual([events.at(-1), clock.waiting()], ["access-on", 0]);
  user.refusal = "Not here.";
  assert.deepEqual(await screen.look(), { ok: false, error: "Not here." });
});

test("an agent's screenshot has a pixel for each point, where that fits", async () => {
  const cases: [Size & { scaleFactor: number }, number[]][] = [
    [{ width: 1512, height: 982, scaleFactor: 2 }, [1512, 982, 1]],
    [{ width: 1920, height: 1080, scaleFactor: 1 }, [1568, 882, 1.224]],
  ];
  for (const [display, wanted] of cases) {
    const { screen, user } = openScreen(display);
    user.isAllowed = false;
    user.mouse = null;
    const shot = await screen.capture({ agent: true });
    assert.ok(shot.ok);
    assert.deepEqual([shot.width, shot.height, shot.perPixel], wanted);
  }
});

test("the mouse is followed for as long as the page renews it", async () => {
  const { screen, clock } = openScreen({ width: 800, height: 600, scaleFactor: 1 });
  screen.watch(true);
  await clock.turn(170_000);
  screen.watch(true);
  await clock.turn(170_000);
  assert.equal(clock.waiting(), 1);
  await clock.turn(11_000);
  assert.equal(clock.waiting(), 0);
});

test("a circle is one that closes and has room inside", () => {
  const points = (...pairs: [number, number][]) => pairs.map(([x, y]) => ({ x, y }));
  assert.equal(findLoop(points([0, 0], [200, 0], [0, 0], [200, 0], [5, 0])), null, "to and fro");
  assert.equal(findLoop(points(...circle(100, 100, 20))), null, "too short");
  const twice = findLoop(points(...circle(100, 100, 20), ...circle(100, 100, 20)));
  assert.ok(twice && twice.width > 30 && twice.width <= 40, "twice around");
});

test("the close-up lies inside the display", () => {
  const display = { x: 0, y: 0, width: 1512, height: 982 };
  const cases: [number[], number[]][] = [
    [
      [100, 100, 60, 40],
      [10, 40, 240, 160],
    ],
    [
      [0, 0, 50, 50],
      [0, 0, 240, 160],
    ],
    [
      [600, 300, 400, 200],
      [500, 250, 600, 300],
    ],
    [
      [1400, 900, 100, 60],
      [1272, 822, 240, 160],
    ],
  ];
  for (const [[x, y, width, height], wanted] of cases) {
    const box = cropBox({ x: x!, y: y!, width: width!, height: height! }, display);
    assert.deepEqual(Object.values(box), wanted);
  }
});
