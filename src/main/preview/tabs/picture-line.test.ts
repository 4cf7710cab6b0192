import assert from "node:assert/strict";
import test from "node:test";
import { PictureLine } from "./picture-line.ts";

const frame = (text: string) => ({ picture: Buffer.from(text), width: 600 });
const textOf = async (asked: ReturnType<PictureLine["next"]>) => (await asked)?.bytes.toString() ?? null;

test("whoever asks gets the newest picture, and never the same one twice", async () => {
  const line = new PictureLine();
  const first = line.next(0);
  line.put(frame("one"));
  assert.deepEqual((await first)?.facts, { number: "1", width: "600", awaited: "false" });

  const gone = line.next(1);
  const second = line.next(1);
  assert.equal(await gone, null);
  line.put(frame("two"));
  assert.equal(await textOf(second), "two");

  line.put(frame("missed"));
  line.put(frame("four"));
  assert.equal(await textOf(line.next(2)), "four");
  assert.equal(await textOf(line.next(0)), "four", "an element that begins anew needs what is there");

  line.clear();
  const ofNextPage = line.next(0);
  line.put(frame("another page"));
  assert.equal(await textOf(ofNextPage), "another page");
});
