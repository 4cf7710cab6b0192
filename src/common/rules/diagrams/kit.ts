/**
 * Draws boxes, lines, labels and tables as SVG, on a canvas that fits them. Every text goes in as text. This is what the
 * diagrams of answers need; `hand-drawing.ts` has the rest.
 */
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
  faint: "#9AACBF",
  line: "#7D93AB",
  border: "#CAD6E2",
  rule: "#DFE7EF",
  wash: "#F5F8FB",
};

/** Purple and teal only tell two related things apart. `onBase` is for the text on `base`. */
export const TONES = {
  navy: tone("#143352", "#143352", "#E8EEF4", "#B5C3D2", "#F5F8FB"),
  blue: tone("#3274B4", "#1F5C96", "#EAF2FA", "#A9C8E6", "#F3F8FD"),
  amber: tone("#E3A135", "#835600", "#FDF3E1", "#EBC782", "#FEF9F0", PALETTE.ink),
  red: tone("#CB3D28", "#A5301E", "#FBEAE7", "#EBAA9F", "#FDF5F3"),
  green: tone("#20834B", "#17673A", "#E6F3EB", "#9CCDB0", "#F3FAF6"),
  purple: tone("#7851AD", "#5B3B8C", "#F1ECF8", "#C9B6E3", "#F8F5FC"),
  teal: tone("#087681", "#055D66", "#E2F2F3", "#93CBD0", "#F1F9FA"),
};

function tone(base: string, deep: string, tint: string, edge: string, wash: string, onBase = PALETTE.canvas) {
  return { base, deep, tint, edge, wash, onBase };
}

const KEY_COLOR: Record<FieldKey, Color> = { PK: "amber", FK: "blue", UK: "teal" };

const MARKERS = {
  arrow: { size: 10, refX: 7, path: "M10 5L0 1.6L2.6 5L0 8.4Z" },
  many: { size: 16, refX: 16, path: "M16 1.5L4 8L16 14.5M4 8H16M2 2V14" },
  one: { size: 16, refX: 16, path: "M6 2V14M10 2V14" },
};

export const RADIUS = 10;
const CANVAS_MARGIN = 28;

export const DEFAULT_ENDS = [null, "arrow"] as const;

/** An arrowhead's tip lies this far beyond the end of its line. */
export const ARROW_TIP = 3;

export type Color = keyof typeof TONES;
export type End = keyof typeof MARKERS | null;
export type Attributes = Record<string, string | number | false | null | undefined>;

export interface NodeLook {
  tone?: "plain" | "tint" | "solid" | "outline";
  color?: Color;
  shape?: "pill";
  mono?: boolean;
}

export interface LineLook {
  color?: Color;
  dashed?: boolean;
  width?: number;
  /** How round its corners are. */
  radius?: number;
  /** Without them it ends in an arrowhead. */
  ends?: readonly [End, End];
}

export interface LabelLook {
  anchor?: Anchor;
  color?: Color;
  mono?: boolean;
}

export interface TextLook {
  size?: number;
  weight?: number;
  color?: string;
  anchor?: Anchor;
  mono?: boolean;
  /** Capitals, a little apart. */
  caps?: boolean;
  /** Keeps it readable over a line. */
  halo?: boolean;
}

export class Diagram {
  /** What has been drawn so far lies within this. */
  box: Extent | null = null;
  protected readonly id: string;
  /** In the order of drawing. */
  protected readonly layers = { back: "", lines: "", front: "", top: "" };
  readonly #title: string;
  readonly #description: string;
  readonly #definitions = new Map<string, string>();

  /** `id` begins every id in the markup, so that two drawings in a page share no marker. */
  constructor(id: string, title: string, description: string) {
    this.id = id;
    this.#title = title;
    this.#description = description;
  }

  node(box: Box, step: { id: string; title: string; sub: string }, look: NodeLook = {}): this {
    const w = textWidth(box, look);
    const area = { ...box, x: box.x + (box.w - w) / 2, w };
    const anchor = look.shape ? "middle" : "start";
    this.layers.front += tag(
      "g",
      { "data-node": step.id },
      this.frame(box, look),
      this.words(area, step, look, anchor),
    );
    return this;
  }

  protected frame(box: Box, { tone = "plain", color = "navy", shape }: NodeLook): string {
    const { base, tint, edge } = TONES[color];
    const [fill, stroke] = {
      plain: [PALETTE.canvas, PALETTE.border],
      tint: [tint, edge],
      solid: [base, base],
      outline: [PALETTE.canvas, base],
    }[tone];
    return this.rect(box, {
      rx: shape ? box.h / 2 : RADIUS,
      fill,
      stroke,
      "stroke-width": 1.25,
      filter: tone !== "solid" && this.#shadow(),
    });
  }

  /** Writes a box's words into the middle of its height. */
  protected words(
    { x, y, w, h }: Box,
    step: { title: string; sub: string },
    { tone, color = "navy", mono }: NodeLook,
    anchor: Anchor,
  ): string {
    const { titles, subs, height } = textBlock(step, w);
    const top = y + (h - height) / 2;
    const row = (text: string, baseline: number, look: TextLook & { size: number }) =>
      this.textSvg([x + (anchor === "middle" ? w / 2 : 0), top + baseline], text, {
        ...look,
        // A word is never broken, so one that is wider than the box is set smaller.
        size: Math.min(look.size, Math.floor((10 * w) / measure(text, 1) + 1e-6) / 10),
        color: tone === "solid" ? TONES[color].onBase : look.color,
        anchor,
      });
    const rows = [
      ...titles.map((text, index) => row(text, 15 + 20 * index, { size: TITLE_SIZE, weight: 600, mono })),
      ...subs.map((text, index) =>
        row(text, 20 * titles.length + 16 + 17 * index, { size: SUB_SIZE, color: PALETTE.body }),
      ),
    ];
    return rows.join("");
  }

  table(box: Box, table: Table, color: Color = "blue"): this {
    const { x, y, w } = box;
    const { tint, edge } = TONES[color];
    const { nameAt } = tableSize(table);
    const rule = (inset: number, top: number, stroke: string) =>
      tag("path", { d: `M${pair([x + inset, top])}H${rounded(x + w - inset)}`, stroke });
    const rows = table.fields.flatMap(({ name, type, keys }, index) => {
      const top = y + TABLE_HEAD + TABLE_ROW * index;
      return [
        index ? rule(12, top, PALETTE.rule) : rule(0, top, edge),
        ...keys.map((key, place) => this.#keyChip([x + 14 + 32 * place, top + 7], key)),
        this.textSvg([x + nameAt, top + 20], name, { size: 13, mono: true }),
        type && this.textSvg([x + w - 14, top + 20], type, { size: 12, color: PALETTE.muted, anchor: "end" }),
      ];
    });
    this.layers.front += tag(
      "g",
      { "data-node": table.id },
      this.rect(box, {
        rx: RADIUS,
        fill: PALETTE.canvas,
        stroke: edge,
        "stroke-width": 1.25,
        filter: this.#shadow(),
      }),
      tag("path", { d: titleBarPath(box, rows.length > 0), fill: tint }),
      this.textSvg([x + 16, y + 25.5], table.title, { size: TITLE_SIZE, weight: 600 }),
      ...rows,
    );
    return this;
  }

  line(points: Point[], look: LineLook = {}): this {
    for (const [x, y] of points) this.grow([x, y, x, y]);
    const path = [...points];
    const [start, end] = look.ends ?? DEFAULT_ENDS;
    if (start === "arrow") path[0] = toward(points[0]!, points[1]!, ARROW_TIP);
    if (end === "arrow") path[path.length - 1] = toward(points.at(-1)!, points.at(-2)!, ARROW_TIP);
    return this.path(roundedRoute(path, look.radius), look);
  }

  protected path(d: string, look: LineLook, more: Attributes = {}): this {
    const { color, dashed, width = color ? 1.75 : 1.5, ends: [start, end] = DEFAULT_ENDS } = look;
    this.layers.lines += tag("path", {
      d,
      fill: "none",
      stroke: lineColor(color),
      "stroke-width": width,
      "stroke-linejoin": "round",
      "stroke-dasharray": dashed && "5 4",
      "marker-start": start && this.#marker(start, color),
      "marker-end": end && this.#marker(end, color),
      ...more,
    });
    return this;
  }

  label(at: Point, text: string, { anchor = "middle", color, mono }: LabelLook = {}): this {
    this.layers.top += this.textSvg(at, text, {
      size: LABEL_SIZE,
      weight: 500,
      color: color ? TONES[color].deep : PALETTE.body,
      anchor,
      mono,
      halo: true,
    });
    return this;
  }

  text(at: Point, text: string, look: TextLook = {}): this {
    this.layers.front += this.textSvg(at, text, look);
    return this;
  }

  viewBox(): Box {
    const [left, top, right, bottom] = this.box ?? [0, 0, 100, 100];
    const [x, y] = [Math.floor(left - CANVAS_MARGIN), Math.floor(top - CANVAS_MARGIN)];
    return { x, y, w: Math.ceil(right + CANVAS_MARGIN) - x, h: Math.ceil(bottom + CANVAS_MARGIN) - y };
  }

  svg(): string {
    const { x, y, w: width, h: height } = this.viewBox();
    const [titleId, descriptionId] = [`${this.id}-title`, `${this.id}-desc`];
    const { back, lines, front, top } = this.layers;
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
      tag("g", { "font-family": PALETTE.font, style: font }, back, lines, front, top),
    );
  }

  protected textSvg(at: Point, text: string, look: TextLook): string {
    const { size = 14, weight = 400, color = PALETTE.ink, anchor = "start", mono, caps, halo } = look;
    this.grow(textExtent(at, text, size, anchor, caps));
    const attributes = {
      x: rounded(at[0]),
      y: rounded(at[1]),
      "font-size": size,
      "font-weight": weight,
      fill: color,
      "text-anchor": anchor,
      ...(mono && { "font-family": PALETTE.mono, style: `font-family:var(--diagram-mono,${PALETTE.mono})` }),
      "letter-spacing": caps && (0.08 * size).toFixed(2),
      ...(halo && {
        stroke: PALETTE.canvas,
        "stroke-width": 5,
        "stroke-linejoin": "round",
        "paint-order": "stroke",
      }),
    };
    return tag("text", attributes, esc(caps ? text.toUpperCase() : text));
  }

  protected rect({ x, y, w, h }: Box, look: Attributes): string {
    this.grow([x, y, x + w, y + h]);
    return tag("rect", { x: rounded(x), y: rounded(y), width: w, height: h, ...look });
  }

  #keyChip([x, y]: Point, key: FieldKey): string {
    const { tint, edge, deep } = TONES[KEY_COLOR[key]];
    return (
      this.rect({ x, y, w: 28, h: 16 }, { rx: 4, fill: tint, stroke: edge, "stroke-width": 0.75 }) +
      this.textSvg([x + 14, y + 12], key, {
        size: 10,
        weight: 700,
        color: deep,
        anchor: "middle",
        mono: true,
      })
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
    const id = `${this.id}-${name}`;
    this.#definitions.set(id, tag(element, { id, ...attributes }, content));
    return `url(#${id})`;
  }

  protected grow(extent: Extent): void {
    const box = this.box ?? extent;
    this.box = [
      Math.min(box[0], extent[0]),
      Math.min(box[1], extent[1]),
      Math.max(box[2], extent[2]),
      Math.max(box[3], extent[3]),
    ];
  }
}

export function tag(name: string, attributes: Attributes, ...markup: string[]): string {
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

/** The room that a box has for its words. */
export function textWidth({ w, h }: Box, { shape }: NodeLook): number {
  return shape ? pillTextWidth(w, h) : w - 2 * BOX_MARGIN;
}

function lineColor(color: Color | undefined): string {
  return color ? TONES[color].base : PALETTE.line;
}

function roundedRoute(points: Point[], roundness = RADIUS): string {
  const corners = points.slice(1, -1).map((corner, index) => {
    const [before, after] = [points[index]!, points[index + 2]!];
    const radius = Math.min(roundness, distance(corner, before) / 2, distance(corner, after) / 2);
    if (radius < 0.5) return `L${pair(corner)}`;
    return `L${pair(toward(corner, before, radius))}Q${pair(corner)} ${pair(toward(corner, after, radius))}`;
  });
  return `M${pair(points[0]!)}${corners.join("")}L${pair(points.at(-1)!)}`;
}

/** The outline of a table's title bar, just inside its frame. Without rows, all its corners are round. */
function titleBarPath({ x, y, w }: Box, hasRows: boolean): string {
  const inset = 0.6;
  const bar = { x: x + inset, y: y + inset, w: w - 2 * inset, h: TABLE_HEAD - (hasRows ? 0 : 2 * inset) };
  const radius = RADIUS - inset;
  return roundedBox(bar, hasRows ? [radius, radius, 0, 0] : [radius, radius, radius, radius]);
}

/** The radii go round from the left upper corner. */
export function roundedBox({ x, y, w, h }: Box, radii: [number, number, number, number]): string {
  const corners: Point[] = [
    [x, y],
    [x + w, y],
    [x + w, y + h],
    [x, y + h],
  ];
  const turns = corners.map((corner, index) => {
    const [from, to] = [corners.at(index - 1)!, corners[(index + 1) % 4]!].map((next) =>
      pair(toward(corner, next, radii[index]!)),
    );
    return `${from}Q${pair(corner)} ${to}`;
  });
  return `M${turns.join("L")}Z`;
}

export function toward(from: Point, to: Point, by: number): Point {
  const share = by / (distance(from, to) || 1);
  return [from[0] + (to[0] - from[0]) * share, from[1] + (to[1] - from[1]) * share];
}

export function distance(one: Point, other: Point): number {
  return Math.hypot(one[0] - other[0], one[1] - other[1]);
}

export function pair([x, y]: Point): string {
  return `${rounded(x)} ${rounded(y)}`;
}

export function rounded(value: number): number {
  return Math.round(value * 10) / 10;
}
