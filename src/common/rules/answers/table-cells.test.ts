import assert from "node:assert/strict";
import test from "node:test";
import { columnAligns, isTableDivider, plainCell, tableCells } from "./table-cells.ts";

test("a row splits at every pipe that is not escaped", () => {
  for (const [line, cells] of [
    ["| a | b |", ["a", "b"]],
    ["a | b", ["a", "b"]],
    [" | a || b", ["a", "", "b"]],
    ["| a \\| b | c\\d \\|", ["a | b", "c\\d |"]],
    ["||", ["", ""]],
  ] as const)
    assert.deepEqual(tableCells(line), cells, line);
});

test("a divider has two or more cells of hyphens", () => {
  for (const line of ["-|-", "|:--|:-:|--:|"]) assert.equal(isTableDivider(line), true, line);
  for (const line of ["|---|", "---", "|- -|--|", "|::-|-|", "|-||"])
    assert.equal(isTableDivider(line), false, line);
});

test("a plain cell loses its marks but keeps its underscores", () => {
  assert.equal(
    plainCell("**See** [the docs](https://a.b/c_(d))<BR />`__init__.py`\t*x*"),
    "See the docs __init__.py *x*",
  );
});

test("only a column of nothing but numbers moves to the right by itself", () => {
  const alignOf = (...cells: string[]) =>
    columnAligns({ header: ["Name"], aligns: [], rows: cells.map((cell) => [cell]) })[0];
  assert.equal(alignOf("1,234", "−3.5", "**45%**", "$9", "12 ms", ""), "right");
  for (const odd of ["N/A", ".5", "5-10", "1e6", "12:30", "9 €"]) assert.equal(alignOf("1", odd), "", odd);
  assert.equal(alignOf("", ""), "");
  assert.deepEqual(columnAligns({ header: ["a"], aligns: ["center"], rows: [["1"]] }), ["center"]);
});
