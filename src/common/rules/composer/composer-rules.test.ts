import assert from "node:assert/strict";
import { test } from "node:test";
import { isLongPaste, newToken } from "./paste-tokens.ts";
import { type Offer, rank, score, slashWordAt } from "./skill-match.ts";
import { containsMarkdownTable, tidyMarkdownTables } from "./tidy-tables.ts";

const offer = (name: string): Offer => ({ name, description: "", sources: ["codex"], paths: {}, native: [] });

test("a table is lined up, and the text around it left alone", () => {
  assert.equal(
    tidyMarkdownTables("Before\na|b|c\n:-|-:|:-:\nlong \\| one|1|2|extra\n# a | b\n"),
    [
      "Before",
      "| a           |    b |   c   |       |",
      "| :---------- | ---: | :---: | ----- |",
      "| long \\| one |    1 |   2   | extra |",
      "# a | b\n",
    ].join("\n"),
  );
  assert.equal(containsMarkdownTable("| a |\n| - |\n| 1 |"), false);
});

test("a paste is long from 1200 characters or 11 lines, and its token has a free number", () => {
  const texts = ["x".repeat(1199), "x".repeat(1200), "x\n".repeat(10), "x\n".repeat(11)];
  assert.deepEqual(texts.map(isLongPaste), [false, true, false, true]);
  assert.equal(newToken(texts[3]!, [newToken("x", ["#1"])]), "[Pasted text #3 +11 lines]");
});

test("a slash begins a word to look up, unless that is a path", () => {
  assert.deepEqual(slashWordAt("see /review more", 8), { start: 4, end: 11, query: "review" });
  for (const text of ["a/b", "/Users/me", "/a b"]) assert.equal(slashWordAt(text, 3), undefined, text);
});

test("a closer match comes first, and a recent one may overtake it", () => {
  const rows = ["prereview", "code-review", "design:review", "review-agent", "lint"].map(offer);
  const order = (recent: string[]) =>
    rank(rows, "Rev", { recent, cli: "claude" }).groups[0]?.matches.map(({ row }) => row.name);
  assert.deepEqual(order([]), ["review-agent", "design:review", "code-review", "prereview"]);
  assert.equal(order(["design:review"])?.[0], "design:review");
  assert.deepEqual(score(offer("grill-with-docs"), "gwd", { recent: [], cli: "" })?.marks, [0, 6, 11]);
});
