/*
 * Checks the drawing operations by the points, label boxes, SVG paths and canvas sizes they leave
 * behind. Most line tests start from one pair of boxes, so their expected numbers can be worked
 * out from those two places. Widths of words come from the text measure, and label boxes are
 * rounded before they are compared.
 */
import assert from "node:assert/strict";
import test from "node:test";
import { HandDrawing } from "./hand-drawing.ts";

/** Two boxes of 100 by 40, the second lower and to the right. */
function pair(): HandDrawing {
  const drawing = new HandDrawing("d", "", "");
  for (const [id, x, y] of [
    ["a", 0, 0],
    ["b", 200, 100],
  ] as const)
    drawing.node({ x, y, w: 100, h: 40 }, { id, title: id });
  return drawing;
}

test("a line finds its way from any side of a box to any side of another", () => {
  const routeOf = (look: Parameters<HandDrawing["edge"]>[2], to = "b") =>
    pair().edge("a", to, look).routes[0]!.points.join(" ");
  // The default runs from the right of "a" at 100,20 to the left of "b" at 200,120 and turns
  // halfway, at 150. Offsets of 5 and -95 bring both ends to the level 25, so no corner is left. A
  // curve records its two ends alone.
  const cases: [Parameters<typeof routeOf>[0], string][] = [
    [{}, "100,20 150,20 150,120 200,120"],
    [{ via: 120 }, "100,20 120,20 120,120 200,120"],
    [{ sides: "bt" }, "50,40 50,70 250,70 250,100"],
    [{ sides: "rt" }, "100,20 250,20 250,100"],
    [{ sides: "bl" }, "50,40 50,120 200,120"],
    [{ fromOffset: 5, toOffset: -95 }, "100,25 200,25"],
    [{ points: [[150, 0]] }, "100,20 150,0 200,120"],
    [{ curve: true }, "100,20 200,120"],
  ];
  for (const [look, points] of cases) assert.equal(routeOf(look), points, JSON.stringify(look));
  assert.throws(() => routeOf({}, "c"), /^Error: d: unknown node c$/);
});

test("an arrowhead's tip reaches the box, at each end that has one", () => {
  const drawn = (look: Parameters<HandDrawing["line"]>[1]) =>
    /<path d="([^"]+)" fill="none"/.exec(
      new HandDrawing("d", "", "")
        .line(
          [
            [0, 0],
            [50, 0],
          ],
          look,
        )
        .svg(),
    )?.[1];
  assert.equal(drawn({}), "M0 0L47 0");
  assert.equal(drawn({ ends: ["arrow", "arrow"] }), "M3 0L47 0");
  assert.equal(drawn({ ends: [null, null] }), "M0 0L50 0");
  // The bends lie 40 out of each side: right of 0,0 at 40,0 and above 100,100 at 100,60. The end
  // moves up by 3 for the arrowhead, while its bend stays.
  const curve = new HandDrawing("d", "", "").curve([0, 0], [100, 100], "rt", { bend: 40 });
  assert.match(curve.svg(), /d="M0 0C40 0 100 60 100 97"/);
});

test("a label stands beside the longest part of its line, with its number before it", () => {
  const boxOf = (look: Parameters<HandDrawing["edge"]>[2]) =>
    pair()
      .edge("a", "b", { label: "four", ...look })
      .labels[0]!.box.map(Math.round)
      .join();
  // "four" is 31 wide.
  assert.equal(boxOf({}), "160,61,191,78");
  // The longest part is now the level one, 200 long at height 70, so the label is centred 9 above
  // it.
  assert.equal(boxOf({ sides: "bt" }), "135,48,166,65");
  assert.equal(boxOf({ step: 2 }), "160,61,217,78");
  assert.equal(boxOf({ at: [0, 0] }), "-15,-13,16,4");
  assert.equal(boxOf({ at: [0, 0], chip: true }), "-26,-12,27,12");
});

test("the canvas holds whatever is drawn, also what bends beyond its ends", () => {
  const canvas = (draw: (drawing: HandDrawing) => unknown) => {
    const drawing = new HandDrawing("d", "", "");
    draw(drawing);
    return Object.values(drawing.viewBox()).join();
  };
  assert.equal(
    canvas((d) => d.curve([0, 0], [0, 100], "rr", { bend: 80 })),
    "-28,-28,116,156",
  );
  assert.equal(
    canvas((d) => d.raw("<g/>", [0, 0, 10, 20], "back")),
    "-28,-28,66,76",
  );
  assert.equal(
    canvas((d) => d.dot([0, 0])),
    "-35,-35,70,70",
  );
  const rows: [string, string][] = [["a", "b"]];
  const result = { text: "c", color: "green" } as const;
  // One row ends at 42 + 16 + 32 = 90. The result adds 54 and the bottom 20, which makes 164, and
  // the margins make 220.
  assert.equal(
    canvas((d) => d.card([0, 0], 200, { title: "t", rows, result })),
    "-28,-28,256,220",
  );
  const lanes = [40, 60, 50].map((h) => ({ label: "l", h }));
  assert.equal(
    canvas((d) => assert.deepEqual(d.lanes([0, 10], 300, 90, lanes), [10, 50, 110])),
    "-28,-18,356,206",
  );
});

test("no words become markup, whichever operation draws them", () => {
  const evil = `"><script>&'`;
  const drawing = new HandDrawing("d", evil, evil);
  const look = { label: evil, title: evil, result: { text: evil, color: "red" } } as const;
  const box = { x: 0, y: 0, w: 200, h: 100 };
  // Stands apart from the chain because it returns the tops of the rows and not the drawing.
  drawing.lanes([0, 0], 300, 90, [{ label: evil, h: 40 }]);
  drawing
    .node(box, { id: evil, title: evil, sub: evil }, { kicker: evil })
    .edge(evil, evil, { label: evil, step: 1 })
    .edge(evil, evil, { label: evil, chip: true, curve: true })
    .group(box, look)
    .panel(box, look)
    .card([0, 0], 200, { ...look, rows: [[evil, evil]] })
    .axis(0, 100, 0, [{ x: 0, label: evil }])
    .text([0, 0], evil, { maxWidth: 100, caps: true });
  // Case is ignored, so that words put into capitals are caught as well.
  assert.doesNotMatch(drawing.svg(), /<script/i);
});
