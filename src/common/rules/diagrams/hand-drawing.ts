/**
 * For explanations whose author decides every place: boxes that are joined by name, curves, regions, lanes, cards and a
 * timeline. No answer needs these, so they lie apart from the kit, and a page that doesn't draw by hand never loads them.
 */
import type { Table } from "./diagram-spec.ts";
import {
  ARROW_TIP,
  type Attributes,
  type Color,
  DEFAULT_ENDS,
  Diagram,
  distance,
  type LabelLook,
  type LineLook,
  type NodeLook,
  PALETTE,
  pair,
  RADIUS,
  roundedBox,
  type TextLook,
  TONES,
  tag,
  textWidth,
  toward,
} from "./kit.ts";
import {
  type Anchor,
  type Box,
  type Extent,
  LABEL_SIZE,
  measure,
  type Point,
  SUB_SIZE,
  startOf,
  TITLE_SIZE,
  textBlock,
  wrap,
} from "./sizes.ts";

const CAPTION_SIZE = 10.5;
/**
 * Added to the height of the text, so that kicker, title and sub are centred in the box as one
 * block.
 */
const KICKER_HEIGHT = 18;
const BADGE_RADIUS = 10.5;
/** What a badge takes of a box's width, and of a label's. */
const BADGE_ROOM = 32;
/**
 * The number's disc is centred 10 from the left and ends at 20.5, which leaves 5.5 before the
 * words.
 */
const STEP_ROOM = 26;
/**
 * The title's baseline in #cardFrame is a fixed 26.5 and doesn't follow from this height, so the
 * two have to change together.
 */
const CARD_HEAD = 42;
const CARD_ROW = 32;

/** The left, right, top or bottom of a box. */
type Side = "l" | "r" | "t" | "b";
/** The one that a line leaves, and the one that it enters. */
type Sides = `${Side}${Side}`;

/**
 * Unit steps away from the box, with y growing downwards as in SVG. Both the place of a port and
 * the direction of a curve's bend are derived from them.
 */
const OUTWARD: Record<Side, Point> = { l: [-1, 0], r: [1, 0], t: [0, -1], b: [0, 1] };

/**
 * Regions, lanes, cards and the axis write to "back", boxes to "front", and chips, badges and dots
 * to "top".
 */
type Layer = "back" | "lines" | "front" | "top";

interface BoxLook extends NodeLook {
  /** A word in capitals over the title. */
  kicker?: string;
  /**
   * Compared with undefined and not tested for truth, so 0 is drawn like any other number.
   */
  badge?: number;
  /**
   * Without a choice, a box that has a shape is centred and one without is set to the left.
   */
  align?: "left" | "center";
}

/** A `textHeight` above `h`, or a `widest` above `inner`, tells of words that had no room. */
interface DrawnBox extends Box {
  title: string;
  textHeight: number;
  /**
   * Covers the lines of the title and the sub, but not the kicker.
   */
  widest: number;
  inner: number;
}

interface MarkLook extends LabelLook {
  /** A number before the words. */
  step?: number;
  /**
   * Wins over a step: a chip is drawn without the number.
   */
  chip?: boolean;
}

/** Without a place, the label stands beside the middle of the line. */
interface RouteLook extends LineLook, Omit<MarkLook, "color"> {
  label?: string;
  /**
   * Words at a given place are centred on it unless an anchor is set too.
   */
  at?: Point;
}

interface CurveLook extends RouteLook {
  /** How far it runs straight on before it turns. */
  bend?: number;
}

interface EdgeLook extends CurveLook {
  /**
   * Left out, the line goes from the right side to the left one.
   */
  sides?: Sides;
  /** How far from the middle of the side. */
  fromOffset?: number;
  /**
   * Runs along the side: downwards on the left and right, to the right on the top and bottom.
   */
  toOffset?: number;
  /**
   * Wins over points and via, which a curve doesn't read.
   */
  curve?: boolean;
  /** The corners, in place of those that the line finds itself. */
  points?: Point[];
  /** Where a line with two corners crosses over. */
  via?: number;
}

interface Result {
  text: string;
  color: Color;
}

interface Card {
  title: string;
  color?: Color;
  result?: Result;
}

/**
 * Adds operations with chosen places to the base drawing and keeps a record of what they placed.
 * Nodes and tables have to be drawn before an edge names them, because port looks their boxes up
 * in that record. Operations add SVG text to the layers and mostly return the drawing, so that
 * calls can be chained; lanes returns the tops of its rows instead.
 */
export class HandDrawing extends Diagram {
  /** What has been drawn, for whoever checks that nothing lies over something else. */
  readonly nodes = new Map<string, DrawnBox>();
  /**
   * A curve is stored with its two ends alone, and isCurve warns a reader not to take them for a
   * straight line.
   */
  readonly routes: { points: Point[]; look: RouteLook; isCurve: boolean }[] = [];
  readonly labels: { text: string; box: Extent }[] = [];

  override node(box: Box, step: { id: string; title: string; sub?: string }, look: BoxLook = {}): this {
    const { tone, color = "navy", kicker = "", badge, align = look.shape ? "center" : "left" } = look;
    const { base, deep, onBase } = TONES[color];
    const isSolid = tone === "solid";
    const words = { title: step.title, sub: step.sub ?? "" };
    const room = badge === undefined ? 0 : BADGE_ROOM;
    const inner = textWidth(box, look) - room;
    // Centres badge and text together. In a box 200 wide with a badge and an inner width of 140,
    // left is x + (200 - 32 - 140) / 2 = x + 14, and the words begin at x + 46.
    const left = box.x + (box.w - room - inner) / 2;
    const { titles, subs, height } = textBlock(words, inner);
    const textHeight = height + (kicker ? KICKER_HEIGHT : 0);
    const widths = [
      ...titles.map((line) => measure(line, TITLE_SIZE)),
      ...subs.map((line) => measure(line, SUB_SIZE)),
    ];
    // A second node with the same id replaces the first in this map, so later edges lead to the
    // newer box, although both stay drawn.
    this.nodes.set(step.id, { ...box, title: step.title, textHeight, widest: Math.max(0, ...widths), inner });

    const anchor = align === "center" ? "middle" : "start";
    const textAt = left + room + (align === "center" ? inner / 2 : 0);
    const kickerInk = color === "navy" ? PALETTE.muted : deep;
    // Text that is taller than the box sticks out equally above and below. Nothing is cut off; the
    // recorded textHeight is what reveals it.
    const top = box.y + (box.h - textHeight) / 2;
    // The words start below the kicker: without one this is top itself, with one it is top + 18.
    const area = { x: left + room, y: top + textHeight - height, w: inner, h: height };
    // On a solid box the badge swaps its colours, since a disc in the base colour would vanish in
    // the fill.
    const disc = isSolid ? [PALETTE.canvas, base] : [base, onBase];
    // Later parts of an SVG group are painted over earlier ones, so the frame has to come first.
    this.layers.front += tag(
      "g",
      { "data-node": step.id },
      this.frame(box, look),
      kicker && this.#caption([textAt, top + 11], kicker, isSolid ? onBase : kickerInk, anchor),
      this.words(area, words, look, anchor),
      badge === undefined ? "" : this.#badge([left + 11, box.y + box.h / 2], badge, disc),
    );
    return this;
  }

  override table(box: Box, table: Table, color?: Color): this {
    // The text height of 0 and the equal widths mean that a table is not reported as having too
    // little room.
    this.nodes.set(table.id, { ...box, title: table.title, textHeight: 0, widest: box.w, inner: box.w });
    return super.table(box, table, color);
  }

  /** The middle of a box's side. */
  port(id: string, side: Side, offset = 0): Point {
    const box = this.nodes.get(id);
    if (!box) throw new Error(`${this.id}: unknown node ${id}`);
    const { x, y, w, h } = box;
    const [outX, outY] = OUTWARD[side];
    // A nonzero outX means the left or right side: 1 gives x + w, -1 gives x, and the offset moves
    // the point vertically. For a box of 100 by 40 at 0,0 the right side gives 100,20.
    return outX
      ? [x + (w * (1 + outX)) / 2, y + h / 2 + offset]
      : [x + w / 2 + offset, y + (h * (1 + outY)) / 2];
  }

  /** Joins two boxes. */
  edge(from: string, to: string, look: EdgeLook = {}): this {
    const { sides = "rl", fromOffset, toOffset, points, via } = look;
    const [leaving, entering] = [...sides] as [Side, Side];
    const start = this.port(from, leaving, fromOffset);
    const end = this.port(to, entering, toOffset);
    if (look.curve) return this.curve(start, end, sides, look);
    // Given points replace only the corners; the line still begins and ends at the ports.
    return this.line(points ? [start, ...points, end] : orthogonal(start, end, sides, via), look);
  }

  /**
   * Needs at least two points, also without a label: besideLongest always runs, and its reduce
   * throws when there is no stretch.
   */
  override line(points: Point[], look: RouteLook = {}): this {
    super.line(points, look);
    this.routes.push({ points, look, isCurve: false });
    const { at, anchor } = besideLongest(points);
    return this.#lineLabel(look, at, anchor);
  }

  curve(from: Point, to: Point, sides: Sides, look: CurveLook = {}): this {
    // Longer curves bend further: a distance of 100 gives 45, while one of 60 would give 27 and is
    // raised to 36.
    const { bend = Math.max(36, 0.45 * distance(from, to)), ends = DEFAULT_ENDS } = look;
    const [leaving, entering] = [...sides] as [Side, Side];
    const bends = [from, outOf(from, leaving, bend), outOf(to, entering, bend), to] as const;
    // The bends lie outside the curve, so growing by them would make the canvas too large. Eleven
    // points along the way follow its real reach closely.
    for (let step = 0; step <= 10; step++) {
      const [x, y] = pointOn(bends, step / 10);
      this.grow([x, y, x, y]);
    }
    // Only the drawn ends give way to the arrowheads. The bends, the canvas and the recorded route
    // keep the full ends.
    const start = ends[0] === "arrow" ? outOf(from, leaving, ARROW_TIP) : from;
    const end = ends[1] === "arrow" ? outOf(to, entering, ARROW_TIP) : to;
    this.path(`M${pair(start)}C${pair(bends[1])} ${pair(bends[2])} ${pair(end)}`, look);
    this.routes.push({ points: [from, to], look, isCurve: true });
    const [x, y] = pointOn(bends, 0.5);
    return this.#lineLabel(look, [x, y - 9], "middle");
  }

  /** Goes through all points, for a trend. */
  spline(points: Point[], look: Omit<LineLook, "ends"> = {}): this {
    for (const [x, y] of points) this.grow([x, y, x, y]);
    // Each stretch heads along the line between its neighbours, a sixth of their distance, so
    // adjoining stretches meet without a kink. At either end the missing neighbour is replaced by
    // the end point itself. For 0,0 then 60,30 then 120,0 the first stretch bends at 10,5 and
    // 40,30, which makes it level at the peak.
    const stretches = points.slice(1).map((end, index) => {
      const start = points[index]!;
      const [before, after] = [points[index - 1] ?? start, points[index + 2] ?? end];
      const leaving: Point = [start[0] + (end[0] - before[0]) / 6, start[1] + (end[1] - before[1]) / 6];
      const entering: Point = [end[0] - (after[0] - start[0]) / 6, end[1] - (after[1] - start[1]) / 6];
      return `C${pair(leaving)} ${pair(entering)} ${pair(end)}`;
    });
    const d = `M${pair(points[0]!)}${stretches.join("")}`;
    // The ends come after the look, so no arrowhead can be set, while the width can be.
    return this.path(d, { width: 2.5, ...look, ends: [null, null] }, { "stroke-linecap": "round" });
  }

  override text(
    [x, y]: Point,
    text: string,
    look: TextLook & { layer?: Layer; maxWidth?: number; lineHeight?: number } = {},
  ): this {
    // The given y is the baseline of the first line, and further lines follow below it. Size 14
    // gives 14 * 1.45 = 20.3, rounded to 20.
    const { layer = "front", size = 14, maxWidth, lineHeight = Math.round(size * 1.45) } = look;
    const lines = maxWidth ? wrap(text, maxWidth, size, look.caps) : [text];
    for (const [index, line] of lines.entries())
      this.layers[layer] += this.textSvg([x, y + index * lineHeight], line, look);
    return this;
  }

  override label([x, y]: Point, text: string, look: MarkLook = {}): this {
    const { anchor = "middle", color = "navy", step, chip } = look;
    if (chip) return this.chip([x, y], text, look);
    const width = measure(text, LABEL_SIZE) + (step === undefined ? 0 : STEP_ROOM);
    const left = startOf(x, width, anchor);
    // Reaches from 13 above the baseline to 4 below it and includes the room for the number, so
    // that checks for overlap count the badge too.
    this.labels.push({ text, box: [left, y - 13, left + width, y + 4] });
    if (step === undefined) return super.label([x, y], text, look);
    const middle: Point = [left + 10, y - 4.5];
    // A disc in the canvas colour, 2 wider than the badge all round, interrupts the line behind
    // it. It must be added before the badge or it would cover it.
    this.layers.top += this.#disc(middle, 12.5, PALETTE.canvas);
    this.badge(middle, step, color);
    // The left edge is already worked out, so the words must start there; with the caller's anchor
    // they would be shifted a second time.
    return super.label([left + STEP_ROOM, y], text, { ...look, anchor: "start" });
  }

  /** A small pill, for the name of an event, a token or an outcome. */
  chip([x, y]: Point, text: string, { anchor = "middle", color, mono }: LabelLook = {}): this {
    const size = mono ? 12 : LABEL_SIZE;
    // Leaves 11 on each side of the words, a little less than the radius of 12 that makes the ends
    // round.
    const w = measure(text, size) + 22;
    const left = startOf(x, w, anchor);
    const { tint, edge, deep } = color
      ? TONES[color]
      : { tint: PALETTE.wash, edge: PALETTE.border, deep: PALETTE.ink };
    this.labels.push({ text, box: [left, y - 12, left + w, y + 12] });
    this.layers.top +=
      this.rect({ x: left, y: y - 12, w, h: 24 }, { rx: 12, fill: tint, stroke: edge }) +
      this.textSvg([left + w / 2, y + 4.3], text, { size, weight: 500, color: deep, anchor: "middle", mono });
    return this;
  }

  badge(at: Point, number: number, color: Color = "navy"): this {
    // The private method returns SVG text, so that node can place a badge inside its own group;
    // this one puts it straight on the top layer.
    this.layers.top += this.#badge(at, number, [TONES[color].base, TONES[color].onBase]);
    return this;
  }

  dot(at: Point, { r = 7, color = "amber" }: { r?: number; color?: Color } = {}): this {
    this.layers.top += this.#disc(at, r, TONES[color].base, { stroke: PALETTE.canvas, "stroke-width": 2 });
    return this;
  }

  /** A region behind boxes that belong together. */
  group(box: Box, look: { label?: string; color?: Color; style?: "wash" | "dashed" } = {}): this {
    const { label = "", color, style = "wash" } = look;
    const tone = color && TONES[color];
    const frame =
      style === "wash"
        ? {
            rx: RADIUS + 4,
            fill: tone?.wash ?? PALETTE.wash,
            stroke: tone?.edge ?? PALETTE.rule,
            "stroke-opacity": tone && 0.55,
          }
        : {
            rx: RADIUS + 2,
            fill: PALETTE.canvas,
            stroke: tone?.edge ?? PALETTE.border,
            "stroke-width": 1.25,
            "stroke-dasharray": "4 4",
          };
    this.layers.back += this.rect(box, frame);
    // Without a colour the tone's deep is undefined, and #caption falls back to its muted default.
    if (label) this.layers.back += this.#caption([box.x + 18, box.y + 25], label, tone?.deep);
    return this;
  }

  /** Rows for who does what, each named in a column on the left. Returns their tops. */
  lanes(
    [x, y]: Point,
    w: number,
    labelWidth: number,
    rows: { label: string; h: number; color?: Color }[],
  ): number[] {
    // Each top is y plus the heights of the rows before it: 40, 60 and 50 from y = 10 give 10, 50
    // and 110.
    const tops = rows.map((_, index) => rows.slice(0, index).reduce((top, row) => top + row.h, y));
    const h = rows.reduce((sum, row) => sum + row.h, 0);
    const rx = RADIUS + 4;
    // One line beside the column of names and one between neighbouring rows. The first top is
    // skipped because the outline already runs there.
    const rules = [
      `M${pair([x + labelWidth, y])}v${h}`,
      ...tops.slice(1).map((top) => `M${pair([x, top])}h${w}`),
    ];
    this.layers.back +=
      tag("path", { d: roundedBox({ x, y, w: labelWidth, h }, [rx, 0, 0, rx]), fill: PALETTE.wash }) +
      tag("path", { d: rules.join(""), stroke: PALETTE.rule }) +
      this.rect({ x, y, w, h }, { rx, fill: "none", stroke: PALETTE.rule });
    // Here h is the height of one row and hides the total above.
    for (const [index, { label, h, color }] of rows.entries()) {
      const lines = wrap(label, labelWidth - 36, CAPTION_SIZE, true);
      // Lines stand 16 apart, so each further line moves the first up by 8 to keep the block
      // centred. In a row of 40 at top 10, two lines have their baselines at 26 and 42.
      const first = tops[index]! + h / 2 + 4 - 8 * (lines.length - 1);
      for (const [at, line] of lines.entries())
        this.layers.back += this.#caption([x + 18, first + 16 * at], line, color && TONES[color].deep);
    }
    return tops;
  }

  /** One of several things that are compared. */
  card([x, y]: Point, w: number, look: Card & { rows?: [key: string, value: string][]; h?: number }): this {
    const { rows = [], result } = look;
    const end = CARD_HEAD + 16 + CARD_ROW * rows.length;
    // A given h changes the frame alone; rows and result keep their places counted from the top.
    this.#cardFrame({ x, y, w, h: look.h ?? end + (result ? 54 : 0) + 20 }, look);
    for (const [index, [key, value]] of rows.entries()) {
      const baseline = y + CARD_HEAD + 16 + CARD_ROW * index + 20;
      this.layers.back +=
        this.textSvg([x + 20, baseline], key, { size: 13.5, color: PALETTE.muted }) +
        this.textSvg([x + w - 20, baseline], value, { weight: 700, anchor: "end", mono: true });
    }
    if (result) this.#result([x, y + end + 14], w, result);
    return this;
  }

  /** A card that holds a small drawing. */
  panel(box: Box, look: Card): this {
    this.#cardFrame(box, look);
    // The pill is 40 high, so starting 60 above the bottom leaves 20 below it, as in a card
    // without a height of its own.
    if (look.result) this.#result([box.x, box.y + box.h - 60], box.w, look.result);
    return this;
  }

  /** A timeline. */
  axis(
    x0: number,
    x1: number,
    y: number,
    ticks: { x: number; label: string }[],
    { below = false } = {},
  ): this {
    this.grow([x0, y - 8, x1, y + 8]);
    const track = { stroke: PALETTE.rule, "stroke-width": 4, "stroke-linecap": "round" };
    this.layers.back += tag("path", { d: `M${pair([x0, y])}H${x1}`, ...track });
    for (const { x, label } of ticks) {
      this.layers.back +=
        tag("path", { d: `M${pair([x, y - 7])}v14`, stroke: PALETTE.faint, "stroke-width": 1.25 }) +
        this.textSvg([x, below ? y + 24 : y - 15], label, {
          size: 12,
          color: PALETTE.muted,
          anchor: "middle",
        });
    }
    return this;
  }

  /** The only operation that takes markup. Nothing from outside may get here. */
  raw(markup: string, extent?: Extent, layer: Layer = "front"): this {
    // Markup isn't measured, so without an extent the canvas doesn't grow for it.
    if (extent) this.grow(extent);
    this.layers[layer] += markup;
    return this;
  }

  #lineLabel(look: RouteLook, at: Point, anchor: Anchor): this {
    // Without words nothing is drawn, not even a step number.
    if (!look.label) return this;
    const usual = look.at ? "middle" : anchor;
    return this.label(look.at ?? at, look.label, { ...look, anchor: look.anchor ?? usual });
  }

  #caption(at: Point, text: string, color = PALETTE.muted, anchor: Anchor = "start"): string {
    return this.textSvg(at, text, { size: CAPTION_SIZE, weight: 600, color, anchor, caps: true });
  }

  #badge([x, y]: Point, number: number, [fill, ink]: string[]): string {
    const look = { size: 11.5, weight: 700, color: ink, anchor: "middle" } as const;
    return this.#disc([x, y], BADGE_RADIUS, fill!) + this.textSvg([x, y + 4.2], String(number), look);
  }

  #disc([cx, cy]: Point, r: number, fill: string, more: Attributes = {}): string {
    // Grows the canvas although the method only returns text, so it should be called just for
    // discs that are really added.
    this.grow([cx - r, cy - r, cx + r, cy + r]);
    return tag("circle", { cx, cy, r, fill, ...more });
  }

  #cardFrame(box: Box, { title, color = "blue" }: Card): void {
    const { base, onBase } = TONES[color];
    const head = roundedBox({ ...box, h: CARD_HEAD }, [RADIUS, RADIUS, 0, 0]);
    const look = { size: TITLE_SIZE, weight: 600, color: onBase, anchor: "middle" } as const;
    this.layers.back +=
      this.rect(box, { rx: RADIUS, fill: PALETTE.canvas, stroke: base, "stroke-width": 1.75 }) +
      tag("path", { d: head, fill: base }) +
      this.textSvg([box.x + box.w / 2, box.y + 26.5], title, look);
  }

  #result([x, y]: Point, w: number, { text, color }: Result): void {
    const { tint, base, deep } = TONES[color];
    const pill = { rx: 6, fill: tint, stroke: base, "stroke-width": 1.25 };
    this.layers.back +=
      this.rect({ x: x + 18, y, w: w - 36, h: 40 }, pill) +
      this.textSvg([x + w / 2, y + 25], text, { weight: 600, color: deep, anchor: "middle" });
  }
}

/** Straight where the two lie on one level, and else with right-angled corners. */
function orthogonal(start: Point, end: Point, sides: Sides, via?: number): Point[] {
  // Each side becomes true if it is left or right, which means that the line runs horizontally
  // there.
  const [leaving, entering] = [...sides].map((side) => "lr".includes(side));
  // One horizontal and one vertical end need a single corner: from 100,20 by "rt" to 250,100 it
  // lies at 250,20.
  if (leaving !== entering) return [start, leaving ? [end[0], start[1]] : [start[0], end[1]], end];
  // Indexes into a point: along is the axis in which the line leaves, across the other one.
  const [along, across] = leaving ? [0, 1] : [1, 0];
  if (start[across] === end[across]) return [start, end];
  const crossing = via ?? (start[along]! + end[along]!) / 2;
  // Both corners share the crossing: from 100,20 to 200,120 they are 150,20 and 150,120.
  return [start, ...[start, end].map(([x, y]): Point => (leaving ? [crossing, y] : [x, crossing])), end];
}

function besideLongest(points: Point[]): { at: Point; anchor: Anchor } {
  const stretches = points.slice(1).map((end, index) => ({ start: points[index]!, end }));
  const length = ({ start, end }: { start: Point; end: Point }) => distance(start, end);
  // Only a longer stretch replaces the best, so the first of equals keeps the label.
  const longest = stretches.reduce((best, stretch) => (length(stretch) > length(best) ? stretch : best));
  const [x, y] = toward(longest.start, longest.end, length(longest) / 2);
  const isLevel = longest.start[1] === longest.end[1];
  // Above a level stretch the words are centred; beside any other they start 10 to its right,
  // clear of the line.
  return isLevel ? { at: [x, y - 9], anchor: "middle" } : { at: [x + 10, y + 4], anchor: "start" };
}

function outOf([x, y]: Point, side: Side, by: number): Point {
  const [outX, outY] = OUTWARD[side];
  return [x + outX * by, y + outY * by];
}

/** A point of a curve with two bends, at a share of its way. */
function pointOn(bends: readonly [Point, Point, Point, Point], share: number): Point {
  const rest = 1 - share;
  // The weights of a cubic Bézier curve, which add up to 1. Halfway they are 1/8, 3/8, 3/8 and
  // 1/8, so two bends at x = 80 between ends at 0 give 60.
  const weights = [rest ** 3, 3 * rest ** 2 * share, 3 * rest * share ** 2, share ** 3];
  const mixed = (axis: 0 | 1) => bends.reduce((sum, point, index) => sum + point[axis] * weights[index]!, 0);
  return [mixed(0), mixed(1)];
}
