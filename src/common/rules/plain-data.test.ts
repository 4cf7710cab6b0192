import assert from "node:assert/strict";
import test from "node:test";
import { readPlainData, writePlainData } from "./plain-data.ts";

const base64 = {
  encode: (bytes: Uint8Array) => Buffer.from(bytes).toString("base64"),
  decode: (text: string) => new Uint8Array(Buffer.from(text, "base64")),
};
const there = (value: unknown) => readPlainData(writePlainData(value, base64), base64);

test("what is sent arrives the same", () => {
  const shared = { a: 1 };
  const cases: unknown[] = [
    null,
    "text",
    [1, undefined, 3],
    [Number.NaN, Number.POSITIVE_INFINITY],
    { list: [{ deep: new Uint8Array([0, 255, 7]) }], plain: true },
    { $tamsel: "bytes", value: "a record of the person's own" },
    { $tamsel: { inner: new Uint8Array([1]) }, other: [undefined] },
    [shared, shared],
    new Uint8Array([1, 2]).buffer,
  ];
  for (const value of cases) assert.deepEqual(there(value), value);
  assert.deepEqual(there({ kept: 1, gone: undefined }), { kept: 1 });
  assert.deepEqual(there(Buffer.from("hi")), new Uint8Array([104, 105]));
});

test("what can't be copied as plain data fails where it is sent", () => {
  const loop: Record<string, unknown> = {};
  loop.self = loop;
  for (const value of [() => 1, { deep: [Symbol("x")] }, new Map(), new Date(), 10n, loop]) {
    assert.throws(() => writePlainData(value, base64), TypeError);
  }
});
