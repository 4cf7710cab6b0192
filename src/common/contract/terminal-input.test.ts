import assert from "node:assert/strict";
import test from "node:test";
import { TERMINAL_WRITE_CHARS, terminalInputPieces } from "./terminal-input.ts";

const full = "a".repeat(TERMINAL_WRITE_CHARS);
const short1 = full.slice(1);
const short2 = full.slice(2);

const cases: { name: string; data: string; pieces: string[] }[] = [
  { name: "nothing", data: "", pieces: [] },
  { name: "exactly one notice", data: full, pieces: [full] },
  { name: "one letter more", data: `${full}b`, pieces: [full, "b"] },
  { name: "three notices", data: `${full}${full}b`, pieces: [full, full, "b"] },
  { name: "a pair on the cut moves on whole", data: `${short1}😀b`, pieces: [short1, "😀b"] },
  { name: "a pair that just fits stays", data: `${short2}😀b`, pieces: [`${short2}😀`, "b"] },
];

for (const { name, data, pieces } of cases) {
  test(`terminal input in pieces: ${name}`, () => {
    const cut = terminalInputPieces(data);
    const lengths = (texts: string[]) => texts.map((text) => text.length);
    // The lengths first: they say what went wrong, a diff of 65,536 letters doesn't.
    assert.deepEqual(lengths(cut), lengths(pieces));
    assert.ok(cut.every((piece, index) => piece === pieces[index]));
  });
}
