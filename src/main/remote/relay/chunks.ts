/** The relay refuses a frame over 32 KB, so a longer body travels in pieces of its JSON text. */
import { randomBytes } from "node:crypto";
import { type Fields, isFields, parseJson, textOf } from "../../../common/rules/loose-json.ts";

const CHUNK_CHARS = 10_000;
const MOST_PIECES = 64;
const MOST_PARTIAL = 50;
const LONGEST_PIECE = 32_768;

/** What to send for a body: the body itself, or its pieces in order. */
export function piecesOf(body: object): object[] {
  const text = JSON.stringify(body);
  if (text.length <= CHUNK_CHARS) return [body];
  const chunk = randomBytes(32).toString("base64url");
  const count = Math.ceil(text.length / CHUNK_CHARS);
  return Array.from({ length: count }, (_, index) => ({
    type: "chunk",
    chunk,
    index,
    count,
    data: text.slice(index * CHUNK_CHARS, (index + 1) * CHUNK_CHARS),
  }));
}

/** Puts the pieces that phones send together again. */
export function createAssembler() {
  const partial = new Map<string, { count: number; pieces: Map<number, string> }>();

  return {
    /** The whole body, once its last piece is there. Null before that, and for one that can't be read. */
    add(from: string, { chunk, index, count, data }: Fields): Fields | null {
      const key = JSON.stringify([from, textOf(chunk)]);
      const body = partial.get(key) ?? { count: Number(count) || 0, pieces: new Map<number, string>() };
      if (partial.size > MOST_PARTIAL) partial.clear();
      const place = Number(index);
      const piece = textOf(data);
      const fits = Number.isInteger(place) && place >= 0 && place < body.count && body.count <= MOST_PIECES;
      if (!fits || piece.length > LONGEST_PIECE) return null;

      body.pieces.set(place, piece);
      partial.set(key, body);
      if (body.pieces.size < body.count) return null;
      partial.delete(key);
      const whole = parseJson(Array.from({ length: body.count }, (_, at) => body.pieces.get(at)).join(""));
      return isFields(whole) ? whole : null;
    },
    clear: () => partial.clear(),
  };
}
