/** Draws boxes, lines, labels and tables as SVG, on a canvas that fits them. Every text goes in as text. */
import type { FieldKey, Table } from "./diagram-spec.ts";
import {
  type Anchor,
  BOX_MARGIN,
  type Box,
  type Extent,
  LABEL_SIZE,
  measure,
  type Point,
  pillTextWidth,
  SUB_SIZE,
  TABLE_HEAD,
  TABLE_ROW,
  TITLE_SIZE,
  tableSize,
  textBlock,
  textExtent,
} from "./sizes.ts";

/** The colours carry meaning, so they follow no theme. Only the fonts do. */
export const PALETTE = {
  font: "-apple-system, BlinkMacSystemFont, 'SF Pro Text', 'Segoe UI', Inter, Helvetica, Arial, sans-serif",
  mono: "'SF Mono', SFMono-Regular, Menlo, Consolas, monospace",
  canvas: "#FFFFFF",
  ink: "#143352",
  body: "#3A5571",
  muted: "#56708A",
  line: "#7D93AB",
  border: "#CAD6E2",
  rule: "#DFE7EF",
};

const TONES = {
  navy: { base: "#143352", deep: "#143352", tint: "#E8EEF4", edge: "#B5C3D2" },
  blue: { base: "#3274B4", deep: "#1F5C96", tint: "#EAF2FA", edge: "#A9C8E6" },
  amber: { base: "#E3A135", deep: "#835600", tint: "#FDF3E1", edge: "#EBC782" },
  red: { base: "#CB3D28", deep: "#A5301E", tint: "#FBEAE7", edge: "#EBAA9F" },
  green: { base: "#20834B", deep: "#17673A", tint: "#E6F3EB", edge: "#9CCDB0" },
  teal: { base: "#087681", deep: "#055D66", tint: "#E2F2F3", edge: "#93CBD0" },
};

const KEY_COLOR: Record<FieldKey, Color> = { PK: "amber", FK: "blue", UK: "teal" };

const MARKERS = {
  arrow: { size: 10, refX: 7, path: "M10 5L0 1.6L2.6 5L0 8.4Z" },
  many: { size: 16, refX: 16, path: "M16 1.5L4 8L16 14.5M4 8H16M2 2V14" },
  one: { size: 16, refX: 16, path: "M6 2V14M10 2V14" },
};

const RADIUS = 10;
const CANVAS_MARGIN = 28;

/** An arrowhead's tip lies this far beyond the end of its line. */
const ARROW_TIP = 3;

export type Color = keyof typeof TONES;
type End = "one" | "many";

export interface NodeLook {
  tone: "plain" | "tint" | "solid";
  color: Color;
  shape?: "pill";
}

interface LineLook {
  color?: Color;
  dashed?: boolean;
  /** What stands at each end in place of the arrowhead. */
  ends?: readonly [End | null, End];
}

interface TextLook {
  size: number;
  weight?: number;
  color?: string;
  anchor?: Anchor;
  mono?: boolean;
  /** Keeps it readable over a line. */
  halo?: boolean;
}

export class Diagram {
  /** What has been drawn so far lies within this. */
  box: Extent | null = null;
  readonly #id: string;
  readonly #title: string;
  readonly #description: string;
  readonly #layers = { lines: "", front: "", top: "" };
  readonly #definitions = new Map<string, string>();

  /** `id` begins every id in the markup, so that two drawings in a page share no marker. */
  constructor(id: string, title: string, description: string) {
    this.#id = id;
    this.#title = title;
    this.#description = description;
  }

  node(box: Box, step: { id: string; title: string; sub: string }, { tone, color, shape }: NodeLook): void {
    const { x, y, w, h } = box;
    const { base, tint, edge } = TONES[color];
    const [fill, stroke] = {
      plain: [PALETTE.canvas, PALETTE.border],
      tint: [tint, edge],
      solid: [base, base],
    }[tone];
    const solid = tone === "solid";
    const width = shape ? pillTextWidth(w, h) : w - 2 * BOX_MARGIN;
    const { titles, subs, height } = textBlock(step, width);
    const top = y + (h - height) / 2;
    const row = (text: string, baseline: number, size: number, weight: number, ink: string) =>
      this.#text([x + (shape ? w / 2 : BOX_MARGIN), top + baseline], text, {
        // A word is never broken, so one that is wider than the box is set smaller.
        size: Math.min(size, Math.floor((10 * width) / measure(text, 1) + 1e-6) / 10),
        weight,
        color: solid ? PALETTE.canvas : ink,
        anchor: shape ? "middle" : "start",
      });
    this.#layers.front += tag(
      "g",
      { "data-node": step.id },
      this.#rect(box, {
        rx: shape ? h / 2 : RADIUS,
        fill,
        stroke,
        "stroke-width": 1.25,
        filter: !solid && this.#shadow(),
      }),
      ...titles.map((text, index) => row(text, 15 + 20 * index, TITLE_SIZE, 600, PALETTE.ink)),
      ...subs.map((text, index) =>
        row(text, 20 * titles.length + 16 + 17 * index, SUB_SIZE, 400, PALETTE.body),
      ),
    );
  }

  table(box: Box, table: Table): void {
    const { x, y, w } = box;
    const { tint, edge } = TONES.blue;
    const { nameAt } = tableSize(table);
    const rule = (inset: number, top: number, stroke: string) =>
      tag("path", { d: `M${pair([x + inset, top])}H${rounded(x + w - inset)}`, stroke });
    const rows = table.fields.flatMap(({ name, type, keys }, index) => {
      const top = y + TABLE_HEAD + TABLE_ROW * index;
      return [
        index ? rule(12, top, PALETTE.rule) : rule(0, top, edge),
        ...keys.map((key, place) => this.#keyChip([x + 14 + 32 * place, top + 7], key)),
        this.#text([x + nameAt, top + 20], name, { size: 13, mono: true }),
        type && this.#text([x + w - 14, top + 20], type, { size: 12, color: PALETTE.muted, anchor: "end" }),
      ];
    });
    this.#layers.front += tag(
      "g",
      { "data-node": table.id },
      this.#rect(box, {
        rx: RADIUS,
        fill: PALETTE.canvas,
        stroke: edge,
        "stroke-width": 1.25,
        filter: this.#shadow(),
      }),
      tag("path", { d: titleBarPath(box, rows.length > 0), fill: tint }),
      this.#text([x + 16, y + 25.5], table.title, { size: TITLE_SIZE, weight: 600 }),
      ...rows,
    );
  }

  line(points: Point[], { color, dashed, ends }: LineLook = {}): void {
    for (const [x, y] of points) this.#grow([x, y, x, y]);
    const path = ends ? points : points.with(-1, toward(points.at(-1)!, points.at(-2)!, ARROW_TIP));
    this.#layers.lines += tag("path", {
      d: roundedRoute(path),
      fill: "none",
      stroke: lineColor(color),
      "stroke-width": color ? 1.75 : 1.5,
      "stroke-linejoin": "round",
      "stroke-dasharray": dashed && "5 4",
      "marker-start": ends?.[0] && this.#marker(ends[0], color),
      "marker-end": this.#marker(ends?.[1] ?? "arrow", color),
    });
  }

  label(at: Point, text: string, anchor: Anchor, color?: Color): void {
    const ink = color ? TONES[color].deep : PALETTE.body;
    this.#layers.top += this.#text(at, text, {
      size: LABEL_SIZE,
      weight: 500,
      color: ink,
      anchor,
      halo: true,
    });
  }

  text(at: Point, text: string, look: TextLook): void {
    this.#layers.front += this.#text(at, text, look);
  }

  viewBox(): Box {
    const [left, top, right, bottom] = this.box ?? [0, 0, 100, 100];
    const [x, y] = [Math.floor(left - CANVAS_MARGIN), Math.floor(top - CANVAS_MARGIN)];
    return { x, y, w: Math.ceil(right + CANVAS_MARGIN) - x, h: Math.ceil(bottom + CANVAS_MARGIN) - y };
  }

  svg(): string {
    const { x, y, w: width, h: height } = this.viewBox();
    const [titleId, descriptionId] = [`${this.#id}-title`, `${this.#id}-desc`];
    const { lines, front, top } = this.#layers;
    const font = `font-family:var(--diagram-font,${PALETTE.font});text-rendering:geometricPrecision`;
    return tag(
      "svg",
      {
        xmlns: "http://www.w3.org/2000/svg",
        viewBox: `${x} ${y} ${width} ${height}`,
        width,
        height,
        role: "img",
        "aria-labelledby": `${titleId} ${descriptionId}`,
      },
      tag("title", { id: titleId }, esc(this.#title)),
      tag("desc", { id: descriptionId }, esc(this.#description)),
      tag("defs", {}, ...this.#definitions.values()),
      tag("rect", { x, y, width, height, fill: PALETTE.canvas }),
      tag("g", { "font-family": PALETTE.font, style: font }, lines, front, top),
    );
  }

  #text(at: Point, text: string, look: TextLook): string {
    const { size, weight = 400, color = PALETTE.ink, anchor = "start", mono, halo } = look;
    this.#grow(textExtent(at, text, size, anchor));
    const attributes = {
      x: rounded(at[0]),
      y: rounded(at[1]),
      "font-size": size,
      "font-weight": weight,
      fill: color,
      "text-anchor": anchor,
      ...(mono && { "font-family": PALETTE.mono, style: `font-family:var(--diagram-mono,${PALETTE.mono})` }),
      ...(halo && {
        stroke: PALETTE.canvas,
        "stroke-width": 5,
        "stroke-linejoin": "round",
        "paint-order": "stroke",
      }),
    };
    return tag("text", attributes, esc(text));
  }

  #rect({ x, y, w, h }: Box, look: Attributes): string {
    this.#grow([x, y, x + w, y + h]);
    return tag("rect", { x: rounded(x), y: rounded(y), width: w, height: h, ...look });
  }

  #keyChip([x, y]: Point, key: FieldKey): string {
    const { tint, edge, deep } = TONES[KEY_COLOR[key]];
    return (
      this.#rect({ x, y, w: 28, h: 16 }, { rx: 4, fill: tint, stroke: edge, "stroke-width": 0.75 }) +
      this.#text([x + 14, y + 12], key, { size: 10, weight: 700, color: deep, anchor: "middle", mono: true })
    );
  }

  #shadow(): string {
    const shadow = { dx: 0, dy: 1, stdDeviation: 1.4, "flood-color": PALETTE.ink, "flood-opacity": 0.07 };
    const region = { x: "-10%", y: "-20%", width: "120%", height: "150%" };
    return this.#define("shadow", "filter", region, tag("feDropShadow", shadow));
  }

  #marker(kind: keyof typeof MARKERS, color: Color | undefined): string {
    const { size, refX, path } = MARKERS[kind];
    const ink = lineColor(color);
    const paint = kind === "arrow" ? { fill: ink } : { fill: "none", stroke: ink, "stroke-width": 1.5 };
    const frame = {
      markerWidth: size,
      markerHeight: size,
      refX,
      refY: size / 2,
      markerUnits: "userSpaceOnUse",
      orient: "auto-start-reverse",
    };
    return this.#define(`${kind}-${color ?? "line"}`, "marker", frame, tag("path", { d: path, ...paint }));
  }

  #define(name: string, element: string, attributes: Attributes, content: string): string {
    const id = `${this.#id}-${name}`;
    this.#definitions.set(id, tag(element, { id, ...attributes }, content));
    return `url(#${id})`;
  }

  #grow(extent: Extent): void {
    const box = this.box ?? extent;
    this.box = [
      Math.min(box[0], extent[0]),
      Math.min(box[1], extent[1]),
      Math.max(box[2], extent[2]),
      Math.max(box[3], extent[3]),
    ];
  }
}

type Attributes = Record<string, string | number | false | null | undefined>;

function tag(name: string, attributes: Attributes, ...markup: string[]): string {
  const written = Object.entries(attributes).map(([key, value]) =>
    value || value === 0 ? ` ${key}="${esc(String(value))}"` : "",
  );
  return `<${name}${written.join("")}>${markup.join("")}</${name}>`;
}

const ESCAPES: Record<string, string> = {
  "&": "&amp;",
  "<": "&lt;",
  ">": "&gt;",
  '"': "&quot;",
  "'": "&#39;",
};

/** A control character becomes a space: a file with one in it is no valid XML, and could not be copied as a picture. */
function esc(text: string): string {
  return text.replaceAll(/[&<>"'\p{Cc}]/gu, (character) => ESCAPES[character] ?? " ");
}

function lineColor(color: Color | undefined): string {
  return color ? TONES[color].base : PALETTE.line;
}

function roundedRoute(points: Point[]): string {
  const corners = points.slice(1, -1).map((corner, index) => {
    const [before, after] = [points[index]!, points[index + 2]!];
    const radius = Math.min(RADIUS, distance(corner, before) / 2, distance(corner, after) / 2);
    if (radius < 0.5) return `L${pair(corner)}`;
    return `L${pair(toward(corner, before, radius))}Q${pair(corner)} ${pair(toward(corner, after, radius))}`;
  });
  return `M${pair(points[0]!)}${corners.join("")}L${pair(points.at(-1)!)}`;
}

/** It lies inside the frame's outline. Its lower corners are round only when no row follows. */
function titleBarPath({ x, y, w }: Box, hasRows: boolean): string {
  const inset = 0.6;
  const [left, top, right] = [x + inset, y + inset, x + w - inset];
  const bottom = hasRows ? top + TABLE_HEAD : y + TABLE_HEAD - inset;
  const corners: Point[] = [
    [left, top],
    [right, top],
    [right, bottom],
    [left, bottom],
  ];
  const turns = corners.map((corner, index) => {
    const radius = hasRows && index > 1 ? 0 : RADIUS - inset;
    const [from, to] = [corners.at(index - 1)!, corners[(index + 1) % 4]!].map((next) =>
      pair(toward(corner, next, radius)),
    );
    return `${from}Q${pair(corner)} ${to}`;
  });
  return `M${turns.join("L")}Z`;
}

function toward(from: Point, to: Point, by: number): Point {
  const share = by / (distance(from, to) || 1);
  return [from[0] + (to[0] - from[0]) * share, from[1] + (to[1] - from[1]) * share];
}

function distance(one: Point, other: Point): number {
  return Math.hypot(one[0] - other[0], one[1] - other[1]);
}

function pair([x, y]: Point): string {
  return `${rounded(x)} ${rounded(y)}`;
}

function rounded(value: number): number {
  return Math.round(value * 10) / 10;
}
