/** Text is measured by arithmetic and never by a font, so a drawing is the same in every theme and on every computer. */
import type { Step, Table } from "./diagram-spec.ts";

export type Point = [x: number, y: number];
export type Extent = [left: number, top: number, right: number, bottom: number];
export type Anchor = "start" | "middle" | "end";

export interface Size {
  w: number;
  h: number;
}

export interface Box extends Size {
  x: number;
  y: number;
}

export const TITLE_SIZE = 15;
export const SUB_SIZE = 13;
export const LABEL_SIZE = 12.5;
export const TABLE_HEAD = 40;
export const TABLE_ROW = 30;
export const BOX_MARGIN = 16;

/**
 * A letter's width in a monospaced font, as a part of the text size. One theme uses such a font for
 * everything, and no other font is wider on average.
 */
const LETTER_WIDTH = 0.62;

/** A capital's width, with the space that is set behind it. */
const CAPITAL_WIDTH = 0.74;

/** A Chinese, Japanese or Korean character is as wide as it is high, whatever the font. */
const SQUARES =
  /[\u1100-\u115f\u2e80-\ua4cf\uac00-\ud7a3\uf900-\ufaff\ufe30-\ufe4f\uff01-\uff60\uffe0-\uffe6]/g;

/** Chinese and Japanese have no spaces: a line may begin with any character but a closing mark. */
const LINE_START = /(?<![\p{Ps}\p{Pi}])(?=[\p{sc=Han}\p{sc=Hira}\p{sc=Kana}「『（【《])/u;

const BOX_MIN = 150;
const BOX_MAX = 300;
const PILL_MAX = 280;
const TABLE_MIN = 200;

export function measure(text: string, size: number, caps = false): number {
  const squares = text.match(SQUARES)?.length ?? 0;
  const letter = caps ? CAPITAL_WIDTH : LETTER_WIDTH;
  return text.length * size * letter + squares * size * (1 - letter);
}

/** A word that is wider than `width` stands alone on its line. */
export function wrap(text: string, width: number, size: number, caps = false): string[] {
  const lines: string[] = [];
  for (const word of text.match(/\S+/g) ?? []) {
    for (const [index, piece] of word.split(LINE_START).entries()) {
      const joined = `${lines.at(-1)}${index ? "" : " "}${piece}`;
      if (lines.length && measure(joined, size, caps) <= width) lines[lines.length - 1] = joined;
      else lines.push(piece);
    }
  }
  return lines;
}

export function textExtent([x, y]: Point, text: string, size: number, anchor: Anchor, caps = false): Extent {
  const width = measure(text, size, caps);
  const left = startOf(x, width, anchor);
  return [left, y - 0.78 * size, left + width, y + 0.24 * size];
}

export function startOf(x: number, width: number, anchor: Anchor): number {
  return x - width * { start: 0, middle: 0.5, end: 1 }[anchor];
}

/** A box's words in lines, and how tall they stand. */
export function textBlock({ title, sub }: Pick<Step, "title" | "sub">, width: number) {
  const titles = wrap(title, width, TITLE_SIZE);
  const subs = wrap(sub, width, SUB_SIZE);
  return { titles, subs, height: 20 * titles.length + (subs.length ? 3 + 17 * subs.length : 0) };
}

function pillMargin(height: number): number {
  return Math.max(18, height / 2 - 6);
}

export function sizeNode(step: Step): Size {
  if (step.kind === "question") return sizePill(step);
  const widest = Math.max(measure(step.title, TITLE_SIZE), measure(step.sub, SUB_SIZE));
  const w = Math.min(BOX_MAX, Math.max(BOX_MIN, Math.ceil(widest + 2 * BOX_MARGIN)));
  return { w, h: Math.max(48, textBlock(step, w - 2 * BOX_MARGIN).height + 26) };
}

function sizePill(step: Step): Size {
  const oneLine = measure(step.title, TITLE_SIZE) + 44;
  if (oneLine <= PILL_MAX && !step.sub) return { w: Math.max(BOX_MIN, Math.ceil(oneLine)), h: 48 };
  // A taller pill has rounder ends, which leave less room for a line.
  let h = 68;
  for (let round = 0; round < 4; round++)
    h = Math.max(68, textBlock(step, pillTextWidth(PILL_MAX, h)).height + 30);
  return { w: PILL_MAX, h };
}

/** The margins stop growing at some height, or a pill of many words would have no room left for them. */
export function pillTextWidth(width: number, height: number): number {
  return width - 2 * Math.min(pillMargin(height), 60);
}

/** Tables are often named in capitals, which are wider than other letters, M and W most of all. */
function tableTitleWidth(title: string): number {
  const capitals = title.match(/\p{Lu}/gu)?.length ?? 0;
  const widest = title.match(/[MW]/g)?.length ?? 0;
  return measure(title, TITLE_SIZE) + TITLE_SIZE * (0.12 * capitals + 0.2 * widest);
}

/** `nameAt` is where the names of the fields begin, behind their keys. */
export function tableSize({ title, fields }: Table): Size & { nameAt: number; widest: number } {
  const keys = Math.max(0, ...fields.map((field) => field.keys.length));
  const nameAt = keys ? 20 + 32 * keys : 16;
  const rows = fields.map(
    ({ name, type }) => nameAt + measure(name, 13) + (type ? 24 + measure(type, 12) : 0) + 14,
  );
  const widest = Math.ceil(Math.max(32 + tableTitleWidth(title), ...rows));
  return { w: Math.max(TABLE_MIN, widest), h: TABLE_HEAD + TABLE_ROW * fields.length, nameAt, widest };
}
