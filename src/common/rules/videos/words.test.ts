import assert from "node:assert/strict";
import { test } from "node:test";
import { findWords, holdsPhrase, tokenize, wordKey } from "./words.ts";

test("every word that can be clicked in a line is found in it again", () => {
  const line = "Don\u2019t say 'well-known' \u2013 it's 3D, caf\u00e9s at 10 \u00e0 la carte!";
  const parts = tokenize(line);
  const words = parts.filter(({ word }) => word).map(({ text }) => text);
  assert.equal(parts.map(({ text }) => text).join(""), line);
  assert.deepEqual(words, [
    "Don\u2019t",
    "say",
    "well-known",
    "it's",
    "D",
    "caf\u00e9s",
    "at",
    "\u00e0",
    "la",
    "carte",
  ]);
  for (const word of words) assert.equal(findWords(line, word)?.found, word);
  assert.deepEqual(tokenize(""), []);
});

test("a word is found only as a whole, and an expression also with words between", () => {
  const line = "The network might spread the WORK out";
  assert.deepEqual(findWords(line, "work"), {
    before: "The network might spread the ",
    found: "WORK",
    after: " out",
  });
  const cases: [phrase: string, inLine: boolean, unbroken: boolean][] = [
    ["the work", true, true],
    ["spread ... out", true, false],
    ["out spread", false, false],
    ["net", false, false],
    ["...", false, false],
  ];
  for (const [phrase, inLine, unbroken] of cases)
    assert.deepEqual(
      [holdsPhrase(line, phrase), findWords(line, phrase) !== null],
      [inLine, unbroken],
      phrase,
    );
});

test("a word has one key however it is written", () => {
  for (const written of ["don't", "Don\u2019t.", "\u201cDON'T\u201d"])
    assert.equal(wordKey(written), "don't");
  assert.equal(wordKey("\u266a 'quoted' \u266a"), "quoted");
  assert.equal(wordKey("?!"), "");
});
