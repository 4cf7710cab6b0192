import assert from "node:assert/strict";
import { test } from "node:test";
import { deflateSync } from "node:zlib";
import { solidRectangles, unblended } from "../../x11/panel-window.ts";
import { pictureOf } from "./png.ts";

/** Each row begins with its filter. */
function png(width: number, colourType: number, rows: number[][]): Buffer {
  const word = (value: number) => Buffer.from([value >> 24, value >> 16, value >> 8, value]);
  const chunk = (name: string, data: Buffer) =>
    Buffer.concat([word(data.length), Buffer.from(name), data, word(0)]);
  const header = Buffer.concat([word(width), word(rows.length), Buffer.from([8, colourType, 0, 0, 0])]);
  const data = deflateSync(Buffer.from(rows.flat()));
  return Buffer.concat([
    Buffer.alloc(8),
    chunk("IHDR", header),
    chunk("IDAT", data.subarray(0, 5)),
    chunk("IDAT", data.subarray(5)),
  ]);
}

test("every filter is undone", () => {
  const grey = (filter: number, left: number, right: number) => [
    filter,
    left,
    left,
    left,
    right,
    right,
    right,
  ];
  const { pixels } = pictureOf(
    png(2, 2, [grey(1, 200, 100), grey(2, 1, 2), grey(3, 1, 2), grey(4, 1, 2), grey(0, 7, 8)]),
  );
  assert.deepEqual([...pixels.filter((_, at) => at % 4 === 0)], [200, 44, 201, 46, 101, 75, 102, 77, 7, 8]);
});

test("colours come as the X server blends them, and only what is solid takes clicks", () => {
  const [clear, faint, solid] = [
    [9, 9, 9, 0],
    [255, 100, 0, 51],
    [1, 2, 3, 255],
  ];
  const rows = [
    [faint, solid, clear],
    [clear, solid, clear],
    [solid, clear, solid],
  ];
  const picture = pictureOf(
    png(
      3,
      6,
      rows.map((row) => [0, ...row.flat()]),
    ),
  );
  assert.deepEqual([...picture.pixels.subarray(0, 12)], [0, 20, 51, 51, 3, 2, 1, 255, 0, 0, 0, 0]);
  assert.deepEqual(
    [...unblended(picture.pixels).subarray(0, 12)],
    [0, 100, 255, 51, 3, 2, 1, 255, 0, 0, 0, 0],
  );
  assert.deepEqual(solidRectangles(picture), [
    [1, 0, 1, 2],
    [0, 2, 1, 1],
    [2, 2, 1, 1],
  ]);
});
