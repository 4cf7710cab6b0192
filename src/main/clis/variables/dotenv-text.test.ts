import assert from "node:assert/strict";
import test from "node:test";
import { parseDotenv } from "./dotenv-text.ts";

test("a value is read with its quotes, escapes and comments", () => {
  const cases: [line: string, value: string | undefined][] = [
    ["\uFEFF export  A = b c  # comment", "b c"],
    ["A=b#glued=1", "b#glued=1"],
    ["A= # fill me in", ""],
    [String.raw`A="x\n\t\"q\" \\ # kept" ignored`, 'x\n\t"q" \\ # kept'],
    [String.raw`A='as \n is' more'`, String.raw`as \n is`],
    [String.raw`A="never closed\"`, undefined],
    ["A='never closed", undefined],
    ["# A=b", undefined],
    ["1A=b", undefined],
  ];
  for (const [line, value] of cases) {
    assert.deepEqual(parseDotenv(line), value === undefined ? [] : [{ name: "A", value }], line);
  }
});

test("a private key keeps its lines, of which none is taken for a variable, and an open quote costs only its line", () => {
  const key = "-----BEGIN KEY-----\nMIIEow\nabc==\n-----END KEY-----\n";
  assert.deepEqual(parseDotenv(`A="${key}" # mine\nB='{\n  "a": 1\n}'\nC='open\nD='x'\nE="open\nF=1`), [
    { name: "A", value: key },
    { name: "B", value: '{\n  "a": 1\n}' },
    { name: "D", value: "x" },
    { name: "F", value: "1" },
  ]);
});

test("a name that comes again takes the later value in its first place", () => {
  assert.deepEqual(parseDotenv("A=1\r\nB=2\rA=3\n"), [
    { name: "A", value: "3" },
    { name: "B", value: "2" },
  ]);
});
