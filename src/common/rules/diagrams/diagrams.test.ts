/*
 * Follows a diagram from written JSON to SVG: which specs the parser accepts, how they are put in
 * words, how large boxes become, where boxes, lines and labels stand, and how text is escaped. The
 * layout and drawing tests send their specs through the parser first, so they rely on it too. Many
 * expected places are exact numbers, so a changed gap, margin or text measure can fail several
 * tests at once.
 */
import assert from "node:assert/strict";
import test from "node:test";
import { type DiagramSpec, describe, diagramId, parseDiagramSpec } from "./diagram-spec.ts";
import { flow, SAMPLE_DIAGRAMS } from "./diagrams.fixture.ts";
import { Diagram } from "./kit.ts";
import { overlap } from "./layout.ts";
import { layoutDiagram, renderDiagram } from "./render-diagram.ts";
import { type Extent, LABEL_SIZE, sizeNode, tableSize, textExtent } from "./sizes.ts";

/**
 * The trip through JSON text drops keys whose value is undefined, such as the sub or kind that
 * flow leaves open.
 */
const parse = (written: unknown) => parseDiagramSpec(JSON.stringify(written));
const laidOut = (written: unknown) => layoutDiagram(parse(written)!);
const drawn = (written: unknown) => renderDiagram(parse(written)!, "d");
/**
 * Each item has an id, a title and a name, so the same list can serve as nodes, tables or fields.
 */
const many = (count: number) =>
  Array.from({ length: count }, (_, id) => ({ id: `n${id}`, title: "T", name: "f" }));
const pathOf = ({ points }: { points: number[][] }) => points.join(" ");

const FIELDS = [
  { name: "id", type: "uuid", key: "PK" },
  { name: "email", type: "text" },
];
const tables = (ids: string[], links: object[]) => ({
  type: "er",
  tables: ids.map((id) => ({ id, fields: FIELDS })),
  links,
});

test("one fault anywhere makes a fence no diagram", () => {
  const a = { id: " a ", title: "A" };
  const loop = { from: "a", to: "a" };
  // The limits are tried from both sides: 40 nodes pass and 41 fail, 80 edges pass and 81 fail.
  // The written id " a " is known as "a", and an edge must name it without the spaces.
  // "constructor" is a name that plain objects inherit, which a bare property lookup would take
  // for a known kind of end.
  const cases: [unknown, boolean][] = [
    [{ nodes: many(40) }, true],
    [{ nodes: many(41) }, false],
    [{ nodes: [] }, false],
    [{ nodes: [a, a] }, false],
    [{ nodes: [a], type: "flow", edges: Array(80).fill(loop) }, true],
    [{ nodes: [a], edges: Array(81).fill(loop) }, false],
    [{ nodes: [a], edges: [{ from: " a ", to: "a" }] }, false],
    [{ nodes: [a], edges: null }, false],
    [{ nodes: [a], type: null }, false],
    [{ nodes: [a], title: null }, false],
    [{ nodes: [{ ...a, sub: null, kind: "decision" }] }, true],
    [{ nodes: [{ ...a, sub: " " }] }, false],
    [{ type: "er", tables: [{ id: "a", fields: many(40) }, ...many(29)], links: Array(60).fill(loop) }, true],
    [{ type: "er", tables: many(31) }, false],
    [{ type: "er", tables: [{ id: "a", fields: many(41) }] }, false],
    [{ type: "ER", tables: [a] }, false],
    [tables(["a"], [{ ...loop, ends: "1:n" }]), false],
    [tables(["a"], [{ ...loop, ends: "constructor" }]), false],
    [[a], false],
  ];
  for (const [written, isDiagram] of cases)
    assert.equal(parse(written) !== null, isDiagram, JSON.stringify(written));
});

test("a diagram has a description in words, and an id from its text", () => {
  const login = flow(
    "Login",
    ["Start", "Valid?|checks the token", "Done"],
    ["Start>Valid?", "Valid?>Done:yes"],
  );
  assert.equal(
    describe(parse(login)!),
    "Login. Steps: Start; Valid? (checks the token); Done. Arrows: Start to Valid?; Valid? to Done (yes).",
  );
  const shop = {
    type: "er",
    tables: [
      { id: "Users", fields: [FIELDS[0], { name: "email", key: "primary" }] },
      { id: "Orders", fields: [{ name: "user_id", key: "fk, pk FK" }] },
    ],
    links: [{ from: "Users", to: "Orders" }],
  };
  // Tables without a title go by their id. The key "primary" is left out, "fk, pk FK" comes out in
  // capitals without its repeat, and a link without ends reads as one to many.
  assert.equal(
    describe(parse(shop)!),
    "Tables: Users (id uuid PK, email); Orders (user_id FK PK). Links: one Users to many Orders.",
  );
  // Pinned for a fixed text, so that a change in how ids are derived shows up here.
  assert.equal(diagramId("abc"), "tdg375fut");
});

test("boxes are as large as their words need", () => {
  const size = (title: string, kind: "step" | "question", sub = "") =>
    Object.values(sizeNode({ id: "", title, kind, sub }));
  assert.deepEqual(size(`${"a".repeat(20)} ${"b".repeat(20)}`, "step"), [300, 66]);
  // One letter decides: 25 fit on one line at a width of 277, while with 26 the width stops at 280
  // and the height grows from 48 to 68.
  assert.deepEqual(size("q".repeat(25), "question"), [277, 48]);
  assert.deepEqual(size("q".repeat(26), "question"), [280, 68]);
  assert.deepEqual(size(`${"q".repeat(13)} ${"q".repeat(12)}`, "question"), [280, 70]);
  assert.deepEqual(size("Valid?", "question", "word ".repeat(8).trim()), [280, 87]);
  const users = (parse(tables(["users"], [])) as Extract<DiagramSpec, { type: "er" }>).tables[0]!;
  assert.deepEqual(tableSize(users), { w: 200, h: 100, nameAt: 52, widest: 161 });
  assert.deepEqual(new Diagram("d", "", "").viewBox(), { x: -28, y: -28, w: 156, h: 156 });
});

test("words without spaces, whose characters are wide, stay inside their box", () => {
  const title = `${"検".repeat(17)}。${"索".repeat(5)}`;
  const svg = drawn({ nodes: [{ id: "a", title }] });
  assert.match(svg, /width="300" height="66"/);
  // The 17th character goes down to the second line together with the full stop, so the stop
  // doesn't open that line.
  assert.deepEqual(
    [...svg.matchAll(/font-size="15"[^>]*>([^<]+)/g)].map(([, line]) => line),
    ["検".repeat(16), "検。索索索索索"],
  );
});

test("steps, arrows and labels stand at their places", () => {
  const chain = flow("", ["a", "b", "c"], ["a>b", "b>c"]);
  assert.deepEqual(
    laidOut(chain).boxes.map(({ x, y, w, h }) => `${x},${y} ${w}x${h}`),
    ["0,0 150x48", "0,104 150x48", "0,208 150x48"],
  );
  assert.deepEqual(laidOut(chain).routes.map(pathOf), ["75,48 75,104", "75,152 75,208"]);
  // The canvas leaves 28 on every side: 150 + 56 = 206 and 256 + 56 = 312. The line stops at 101,
  // 3 short of the box at 104, to leave room for the arrowhead.
  assert.match(drawn(chain), /viewBox="-28 -28 206 312".*d="M75 48L75 101"/);

  const fork = laidOut(flow("", ["Valid?", "a", "b"], ["Valid?>a:yes", "Valid?>b:no"]));
  // The lower row is 150 + 44 + 150 = 344 wide, and the question stands over its middle: 172 - 75
  // = 97.
  assert.deepEqual(
    fork.boxes.map(({ x, y }) => `${x},${y}`),
    ["97,0", "0,124", "194,124"],
  );
  assert.equal(pathOf(fork.routes[0]!), "172,48 172,86 75,86 75,124");
  assert.deepEqual(
    fork.routes.map(({ label }) => `${label?.at} ${label?.anchor}`),
    ["83,112 start", "277,112 start"],
  );

  const back = laidOut(flow("", ["a", "b"], ["a>b", "b>a:again"])).routes[1]!;
  // The way back leaves and enters at 89, 14 beside the downward line at 75, and passes the boxes
  // at 178, which is 28 beyond their right edge.
  assert.equal(pathOf(back), "89,152 89,174 178,174 178,-22 89,-22 89,0");
  assert.deepEqual(back.label?.at, [186, 80]);

  assert.equal(pathOf(laidOut(flow("", ["a"], ["a>a"])).routes[0]!), "150,14 172,14 172,34 150,34");

  const past = laidOut(flow("", ["a", "b", "c"], ["a>b", "b>c", "a>c"]));
  assert.equal(past.routes[2]!.points.length, 6);
  assert.equal(past.routes[2]!.points[2]![0], past.boxes[1]!.x + 150 + 14 + 5);
});

test("tables stand side by side, and lines that meet one keep apart", () => {
  const pair = tables(["users", "orders"], [{ from: "users", to: "orders", label: "places" }]);
  const { boxes, routes } = laidOut(pair);
  assert.equal(boxes[1]!.x, 373);
  assert.equal(pathOf(routes[0]!), "200,50 286.5,50 286.5,50 373,50");
  assert.deepEqual(routes[0]!.label, { at: [329.75, 40], anchor: "middle" });
  assert.match(drawn(pair), /d="M0 134L40 134".*d="M110 134L150 134"/);
  assert.doesNotMatch(drawn(tables(["users"], [])), />many</);

  const meeting = laidOut(
    tables(
      ["a", "b", "c"],
      [
        { from: "b", to: "c" },
        { from: "a", to: "c" },
      ],
    ),
  );
  // The line from "a" enters above the one from "b" although its link is written second. They keep
  // 15 to either side of the table's middle: 50 - 15 = 35 and 50 + 15 = 65.
  assert.deepEqual(
    meeting.routes.map(({ points }) => points.at(-1)![1] - meeting.boxes[2]!.y),
    [65, 35],
  );
});

test("no label lies over a box or another label, whichever way the diagram runs", () => {
  for (const sample of SAMPLE_DIAGRAMS) {
    for (const direction of ["down", "right"]) {
      const spec = parse({ ...sample, direction })!;
      const { boxes, routes } = layoutDiagram(spec);
      const edges = "edges" in spec ? spec.edges : spec.links;
      // Each label's words are looked up by the route's own edge index, so the check doesn't
      // depend on routes having the order of the edges.
      const extents = [
        ...boxes.map(({ x, y, w, h }): Extent => [x, y, x + w, y + h]),
        ...routes.flatMap(({ edge, label }) =>
          label ? [textExtent(label.at, edges[edge]!.label, LABEL_SIZE, label.anchor)] : [],
        ),
      ];
      // Extents are told apart by identity and not by value, so two labels at exactly the same
      // place still count as crowded.
      const crowded = extents.filter((one) => extents.some((other) => one !== other && overlap(one, other)));
      assert.deepEqual(crowded, [], `${spec.title}, ${direction}`);
    }
  }
});

test("an agent's words never become markup, and lines of one colour share their arrowhead", () => {
  const evil = `"><script>&'`;
  const svg = drawn({
    title: evil,
    nodes: [
      { id: evil, title: evil, sub: evil },
      { id: "b", title: "b", kind: "good" },
    ],
    edges: [evil, evil, "b"].map((to) => ({ from: evil, to, label: evil })),
  });
  assert.doesNotMatch(svg, /<script/);
  assert.match(svg, />&quot;&gt;&lt;script&gt;&amp;&#39;</);
  // Three lines but two markers: both loops share a colour, and the line to the "good" step brings
  // the second.
  assert.equal(svg.match(/<marker/g)?.length, 2);
});
