import assert from "node:assert/strict";
import { test } from "node:test";
import { columnName, csvEditBlock, parseDelimited, writeDelimited } from "./delimited.ts";
import { gapsOf, parseDiff, splitRows } from "./diff-layout.ts";
import { markdownFileLink } from "./links.ts";
import { editableText, restoreEditedText } from "./text-form.ts";

test("a table is read with the separator that fits it", () => {
  const cases: [name: string, text: string, rows: string[][]][] = [
    ["a.csv", "a,b\n\n", [["a", "b"], [""]]],
    ["a.csv", "", [[""]]],
    [
      "a.csv",
      "\uFEFFa;b;c\r1;2,5;\r",
      [
        ["a", "b", "c"],
        ["1", "2,5", ""],
      ],
    ],
    [
      "a.csv",
      "Brot;3,50\nMilch;1,20",
      [
        ["Brot", "3,50"],
        ["Milch", "1,20"],
      ],
    ],
    ["a.csv", "1,2", [["1", "2"]]],
    ["a.tsv", "a,b\n", [["a,b"]]],
    [
      "a.csv",
      '24" monitor,black\n"19""","x",6"\n"say ""hi""\r\n","" ,"a" b"c',
      [
        ['24" monitor', "black"],
        ['19"', "x", '6"'],
        ['say "hi"\r\n', " ", 'a b"c'],
      ],
    ],
  ];
  for (const [name, text, rows] of cases) assert.deepEqual(parseDelimited(text, name).rows, rows, text);
  assert.throws(() => parseDelimited('x\n"open', "a.csv"), /not closed near line 2/);
  const blockOf = (lines: number) => csvEditBlock(parseDelimited("a\n".repeat(lines), "a.csv"));
  assert.deepEqual([blockOf(100_000), /too long/.test(blockOf(100_001))], ["", true]);
  assert.deepEqual([0, 25, 27, 702].map(columnName), ["A", "Z", "AB", "AAA"]);
});

test("an edit of one cell leaves every other byte, in a file of mixed breaks and needless quotes too", () => {
  const text = '\uFEFF"id" ,name\r\n"1",Ada,"x"\n2,"Bo"\r3,Cy';
  const rows = parseDelimited(text, "a.csv").rows.map((cells, origin) => ({ origin, cells }));
  assert.equal(writeDelimited(text, ",", rows), text);
  rows[1]!.cells[1] = 'A, "da"';
  assert.equal(writeDelimited(text, ",", rows), text.replace("Ada", '"A, ""da"""'));
  assert.equal(
    writeDelimited(text, ",", [rows[0]!, rows[3]!, { origin: null, cells: ["", ""] }]),
    '\uFEFF"id" ,name\r\n3,Cy\r\n,',
  );
});

test("an edited text keeps its mark, and each untouched line its break", () => {
  const file = "\uFEFFa\r\n\nb\nc\r\nd\n";
  const cases = [
    ["a\n\nb\nc\nd\n", file],
    ["a\n\nB\nc\nd\n", "\uFEFFa\r\n\nB\nc\r\nd\n"],
    ["new\na\n\nb\nc\nd\n", "\uFEFFnew\r\na\r\n\nb\nc\r\nd\n"],
    ["a\nb\nc\nd\nend", "\uFEFFa\r\nb\nc\r\nd\nend"],
  ] as const;
  assert.equal(editableText(file), cases[0][0]);
  for (const [edited, saved] of cases) assert.equal(restoreEditedText(edited, file), saved);
});

test("a relative link points beside its file", () => {
  const cases = [
    ["docs/a%20b.md:12", "/repo/README.md", "/repo/docs/a b.md:12"],
    ["../x.md#top", "C:\\repo\\doc\\README.md", "C:/repo/x.md"],
    ["100%.png", "//server/share/README.md", "//server/share/100%.png"],
    ["mailto:a@b.test", "/repo/README.md", "mailto:a@b.test"],
    ["#top", "/repo/README.md", "#top"],
  ] as const;
  for (const [link, source, target] of cases) assert.equal(markdownFileLink(link, source), target);
});

test("a diff's lines are numbered and paired, and its gaps know both files' numbers", () => {
  const hunks = parseDiff(
    "--- a/x\n+++ b/x\n@@ -100,4 +100,5 @@\n a\n--- b\n+c\n+d\n-e\n f\n+g\n\\ No newline",
  );
  const pairs = splitRows(hunks[0]!.lines).map(
    ([old, now]) => `${old?.o ?? ""}${old?.s ?? ""}|${now?.n ?? ""}${now?.s ?? ""}`,
  );
  assert.deepEqual(pairs, ["100a|100a", "101-- b|101c", "|102d", "102e|", "103f|103f", "|104g"]);
  assert.deepEqual(gapsOf(hunks, 300), [
    { before: 0, from: 1, to: 99, shift: 0 },
    { before: 1, from: 105, to: 300, shift: -1 },
  ]);
  assert.deepEqual(gapsOf(parseDiff("@@ -0,0 +1,2 @@\n+a\n+b"), 2), []);
});
