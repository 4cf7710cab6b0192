/** Reads the one kind of PNG that the browser sends its frames in: 8 bits, RGB or RGBA, not interlaced. */
import { inflateSync } from "node:zlib";
import type { Picture } from "../../x11/panel-window.ts";

const HEADER = { width: 16, height: 20, colourType: 25 };
const FIRST_CHUNK = 8;
const WITH_ALPHA = 6;

export function pictureOf(png: Buffer): Picture {
  const width = png.readUInt32BE(HEADER.width);
  const height = png.readUInt32BE(HEADER.height);
  const channels = png[HEADER.colourType] === WITH_ALPHA ? 4 : 3;
  const rowBytes = width * channels;
  const data = inflateSync(imageData(png));
  const pixels = Buffer.allocUnsafe(width * height * 4);

  let above: Uint8Array = new Uint8Array(rowBytes);
  for (let y = 0, to = 0; y < height; y++) {
    const start = y * (rowBytes + 1) + 1;
    const row = data.subarray(start, start + rowBytes);
    unfilter(data[start - 1]!, row, above, channels);
    above = row;
    for (let from = 0; from < rowBytes; from += channels) {
      const alpha = channels === 4 ? row[from + 3]! : 255;
      pixels[to++] = (row[from + 2]! * alpha + 127) / 255;
      pixels[to++] = (row[from + 1]! * alpha + 127) / 255;
      pixels[to++] = (row[from]! * alpha + 127) / 255;
      pixels[to++] = alpha;
    }
  }
  return { width, height, pixels };
}

function imageData(png: Buffer): Buffer {
  const parts: Buffer[] = [];
  for (let at = FIRST_CHUNK; at < png.length; ) {
    const length = png.readUInt32BE(at);
    if (png.toString("latin1", at + 4, at + 8) === "IDAT") parts.push(png.subarray(at + 8, at + 8 + length));
    at += length + 12;
  }
  return Buffer.concat(parts);
}

/** Each byte was stored as its difference from a guess. The filter says which neighbours the guess was made of. */
function unfilter(filter: number, row: Uint8Array, above: Uint8Array, step: number): void {
  if (filter === 0) return;
  for (let at = 0; at < row.length; at++) {
    const left = at < step ? 0 : row[at - step]!;
    const up = above[at]!;
    if (filter === 1) row[at]! += left;
    else if (filter === 2) row[at]! += up;
    else if (filter === 3) row[at]! += (left + up) >> 1;
    else row[at]! += paeth(left, up, at < step ? 0 : above[at - step]!);
  }
}

function paeth(left: number, up: number, corner: number): number {
  const [toLeft, toUp, toCorner] = [
    Math.abs(up - corner),
    Math.abs(left - corner),
    Math.abs(left + up - 2 * corner),
  ];
  if (toLeft <= toUp && toLeft <= toCorner) return left;
  return toUp <= toCorner ? up : corner;
}
