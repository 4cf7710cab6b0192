import assert from "node:assert/strict";
import { test } from "node:test";
import { outlineDiff } from "./outline-diff.ts";
import {
  type AxNode,
  cutOutline,
  MAX_OUTLINE_LINES,
  type OutlineOptions,
  wholeOutline,
} from "./outline-lines.ts";

type Sketch = [role: string, name: string, more?: Partial<AxNode> & { children?: Sketch[] }];

/** The browser's flat list, of nodes sketched as a tree. Their backend ids count from 1. */
function treeOf(...sketches: Sketch[]): AxNode[] {
  const nodes: AxNode[] = [];
  const add = ([role, name, { children = [], ...more } = {}]: Sketch): string => {
    const nodeId = String(nodes.length + 1);
    const node: AxNode = { nodeId, role: { value: role }, name: { value: name }, ...more };
    nodes.push({ ...node, backendDOMNodeId: nodes.length + 1 });
    nodes[Number(nodeId) - 1]!.childIds = children.map(add);
    return nodeId;
  };
  sketches.forEach(add);
  return nodes;
}

function outlineLines(nodes: AxNode[], max = MAX_OUTLINE_LINES, options: OutlineOptions = {}): string[] {
  return cutOutline(wholeOutline(nodes, options), max);
}

const is = (name: string, value: unknown) => ({ properties: [{ name, value: { value } }] });

test("a line says what nothing above it has said, and only what can be used has a ref", () => {
  const options = Array.from({ length: 32 }, (_, index): Sketch => ["option", `o${index}`]);
  const nodes = treeOf(
    ["link", "Home", { children: [["StaticText", "Home"]], ...is("url", "http://a.test/") }],
    ["heading", "Welcome", { children: [["StaticText", "Welcome back"]], ...is("level", 2) }],
    ["generic", "", { children: [["generic", "", is("focusable", true)]] }],
    [
      "LabelText",
      "",
      {
        children: [
          ["StaticText", "News"],
          ["checkbox", "News", is("checked", "mixed")],
        ],
      },
    ],
    ["textbox", "Mail", { value: { value: 'a "b"' }, children: [["generic", "inner"]] }],
    ["MenuListPopup", "", { children: options }],
    ["Iframe", "ads"],
  );
  assert.deepEqual(outlineLines(nodes), [
    '- link "Home" url=http://a.test/ [ref=e1]',
    '- heading "Welcome" level=2',
    '  - text "Welcome back"',
    "- generic [ref=e6]",
    '- checkbox "News" checked=mixed [ref=e9]',
    '- textbox "Mail" value="a \\"b\\"" [ref=e10]',
    `- options: ${options
      .slice(0, 30)
      .map(([, name]) => name)
      .join(" | ")} | (2 more)`,
    '- iframe "ads" (not read)',
  ]);
  assert.deepEqual(outlineLines(nodes, 1, { urls: false }), [
    '- link "Home" [ref=e1]',
    "(outline cut at 1 lines; use a find step to search the rest)",
  ]);
});

test("an editor without a name bears that of its frame", () => {
  const properties = ["focusable", "editable"].map((name) => ({ name, value: { value: true } }));
  const nodes = treeOf(["generic", "", { properties, children: [["StaticText", "Old"]] }]);
  const frames = new Map([[1, { nodes, prefix: "" }]]);
  assert.deepEqual(outlineLines(treeOf(["Iframe", "Notes"]), 9, { frames }), [
    '- iframe "Notes"',
    '  - textbox "Notes" [ref=e1]',
    '    - text "Old"',
  ]);
});

test("changes are told in the page's order, unless the whole outline is as short", () => {
  const before = ["- a", "- b", "  - c", "- d", "- e", "- f", "- g"];
  assert.deepEqual(outlineDiff(before, before), []);
  assert.deepEqual(outlineDiff(before, before.toSpliced(2, 1, "  - x")), ["+ - x", "- - c"]);
  assert.equal(outlineDiff(before, ["- a", "- x", "- y"]), null);
  assert.equal(outlineDiff(null, before), null);
});

test("what is open comes first when a page is cut, and a label stands in for a control that is hidden", () => {
  const links = Array.from({ length: 3 }, (_, index): Sketch => ["link", `l${index}`]);
  const label: Sketch = [
    "LabelText",
    "",
    { children: [["generic", "", { children: [["StaticText", "Photo"]] }]] },
  ];
  const nodes = treeOf(...links, label, ["dialog", "Sure?", { children: [["button", "Yes"]] }]);
  assert.deepEqual(outlineLines(nodes, 3).slice(0, 3), [
    '- dialog "Sure?"',
    '  - button "Yes" [ref=e8]',
    '- link "l0" [ref=e1]',
  ]);
  assert.equal(outlineLines(nodes)[3], '- LabelText "Photo" [ref=e4]');
});

test("a change at the end of a very long page is told at once", () => {
  const before = Array.from({ length: 20_000 }, (_, index) => `- row ${index}`);
  const after = before.with(3, "- focused").concat("- dialog");
  assert.deepEqual(outlineDiff(before, after), ["+ - focused", "- - row 3", "+ - dialog"]);
  assert.equal(
    outlineDiff(
      before,
      before.map((line, index) => (index % 9 ? line : "- new")),
    ),
    null,
  );
});
