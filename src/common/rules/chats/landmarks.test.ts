import assert from "node:assert/strict";
import test from "node:test";
import { pinnedQuestion, plainPreview, railGroups } from "./landmarks.ts";

test("turns share ticks only when there is no room for all", () => {
  const sizes = (turns: number) => railGroups(Array(turns).fill(0), 40.4).map(({ length }) => length);
  assert.deepEqual(sizes(40), Array(40).fill(1));
  assert.deepEqual(sizes(41), [...Array(20).fill(2), 1]);
  assert.deepEqual(sizes(0), []);
});

test("a glimpse has the words without their marks", () => {
  assert.equal(plainPreview("```js\nx\n```\n## Done\n- **`a`** and [b](https://c)"), "Done a and b");
});

test("a question is pinned inside an answer taller than the view, until the next one pushes it out", () => {
  const tops = [100, 1000, 1500];
  const at = (scrollTop: number) =>
    pinnedQuestion({
      count: 3,
      topAt: (index) => tops[index]!,
      contentEnd: 2001,
      scrollTop,
      viewHeight: 500,
      barHeight: 40,
    });
  const pinned = (index: number, offset: number) => ({ index, offset });
  assert.deepEqual([100, 101, 948, 958, 988, 1200, 1501].map(at), [
    null,
    pinned(0, 0),
    pinned(0, 0),
    pinned(0, -10),
    null,
    null,
    pinned(2, 0),
  ]);
});
