import assert from "node:assert/strict";
import { test } from "node:test";
import {
  bottomCenterBounds,
  dictationSpacePlan,
  pillBounds,
  pillSize,
  placeDictation,
  readFocusEvent,
} from "./placement.ts";

test("the pill stands at the bottom of the work area and the box over it, also where there is little room", () => {
  assert.deepEqual(placeDictation({ x: 0, y: 25, width: 1440, height: 875 }), {
    pill: { x: 720, y: 864 },
    box: { x: 500, y: 33, width: 440, height: 827 },
  });
  const { box } = placeDictation({ x: -1280, y: -900, width: 1281, height: 150 });
  assert.deepEqual([box.x, box.height], [-859, 162]);
});

test("a new size keeps the pill's centre, and the pill on its display", () => {
  const area = { x: 1440, y: 0, width: 1000, height: 700 };
  assert.deepEqual(
    [{ width: 99, height: 60 }, { width: 500, height: 20 }, {}, null]
      .map(pillSize)
      .map(({ width, height }) => [width, height]),
    [
      [100, 60],
      [360, 40],
      [100, 60],
      [100, 60],
    ],
  );
  const at = (x: number, y: number) => pillBounds({ x, y }, { width: 200, height: 72 }, area);
  assert.deepEqual([at(1940, 664).x, at(1940, 664).y], [1840, 628]);
  assert.deepEqual([at(1450, 690).x, at(1450, 690).y], [1440, 628]);
});

test("a hidden window waits at the bottom of any screen, and never outside it", () => {
  const beside = { x: -1080, y: -300, width: 1080, height: 1920 };
  const cases: [width: number, height: number, gap: number, bounds: number[] | null][] = [
    [100, 60, 2, [-590, 1558, 100, 60]],
    [2000, 60, -5, [-1080, 1560, 1080, 60]],
    [100, 1919, 30, [-590, -300, 100, 1919]],
    [100, 60, Number.NaN, [-590, 1560, 100, 60]],
    [0, 60, 0, null],
    [Number.POSITIVE_INFINITY, 60, 0, null],
  ];
  for (const [width, height, gap, bounds] of cases) {
    const found = bottomCenterBounds(beside, { width, height }, gap);
    assert.deepEqual(found && Object.values(found), bounds, `${width}x${height}, ${gap}`);
  }
  assert.equal(bottomCenterBounds({ ...beside, height: 0 }, { width: 100, height: 60 }), null);
});

test("the windows of a dictation join the main one only while it has the keyboard", () => {
  const focused = { mainVisible: true, mainFocused: true };
  assert.equal(dictationSpacePlan(focused), "main-window");
  for (const state of [
    undefined,
    { mainVisible: true },
    { ...focused, mainVisible: false },
    { ...focused, mainMinimized: true },
  ])
    assert.equal(dictationSpacePlan(state), "every-space", JSON.stringify(state));
});

test("what has the focus is read from every shape of the event, and an unusable one changes nothing", () => {
  const field = { x: 10, y: 20, width: 300, height: 40 };
  const window = { x: 0, y: 0, width: 900, height: 700 };
  const caret = { ...field, width: 0 };
  const cases: [event: object, reading: unknown][] = [
    [
      { field, window },
      { field, window },
    ],
    [
      { field, window, focused: false },
      { field: null, window },
    ],
    [caret, { field: caret, window: null }],
    [{ field: caret }, null],
    [{ field: { ...field, x: 200_000 } }, null],
    [{ field: { ...field, height: Number.NaN } }, null],
  ];
  for (const [event, reading] of cases)
    assert.deepEqual(readFocusEvent({ type: "focus_rect", ...event }), reading, JSON.stringify(event));
});
