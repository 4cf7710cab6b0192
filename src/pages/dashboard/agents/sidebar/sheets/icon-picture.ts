/** Makes a small square icon of a picture: a plain background removed, empty margins cut away, the rest fitted in. */

const OUT_SIZE = 128;
const WORK_SIZE = 512;
const MAX_FILE_BYTES = 5 * 1024 * 1024;
/** The colour distance below which a pixel counts as the background's. */
const TOLERANCE = 40;
/** The shares of the border that make a background plain, or clear already. */
const PLAIN_SHARE = 0.6;
const CLEAR_SHARE = 0.3;
const CLEAR_ALPHA = 16;
const FIT_MARGIN = 0.08;
/** Enough to find a picture's main colour, and at once. */
const SAMPLE_SIZE = 32;
const SEEN_ALPHA = 128;
/** The difference between the channels from which on a pixel has a colour, and is no grey. */
const COLOURED = 32;

export type PictureMode = "fit" | "fill";
export type Background = "removed" | "clear" | "busy" | "kept";

type Box = [x: number, y: number, width: number, height: number];

/** Empty when the file can become an icon. */
export function fileProblem({ name: given, type, size }: File): string {
  const name = given || "This file";
  if (/hei[cf]/i.test(type) || /\.hei[cf]$/i.test(name))
    return `${name} is a HEIC photo, which Tamsel cannot open. Export it as JPG or PNG first.`;
  if (!type.startsWith("image/")) return `${name} is not an image.`;
  return size > MAX_FILE_BYTES ? `${name} is larger than 5 MB.` : "";
}

/** Without a mode a cut-out is fitted in, and a photo fills the square. Throws for a picture that can't be drawn. */
export function toIcon(picture: HTMLImageElement, { removeBg = true, mode = "" as PictureMode | "" } = {}) {
  const natural = [picture.naturalWidth || OUT_SIZE, picture.naturalHeight || OUT_SIZE];
  const scale = Math.min(1, WORK_SIZE / Math.max(...natural));
  const [width = 1, height = 1] = natural.map((side) => Math.max(1, Math.round(side * scale)));
  const work = surface(width, height);
  work.drawImage(picture, 0, 0, width, height);
  const pixels = work.getImageData(0, 0, width, height);

  const state: Background = removeBg ? removeBackground(pixels) : "kept";
  if (state === "removed") work.putImageData(pixels, 0, 0);
  const isCutOut = state === "removed" || state === "clear";
  const usedMode = mode || (isCutOut ? "fit" : "fill");
  const box: Box = isCutOut ? trimBox(pixels) : [0, 0, width, height];

  const icon = surface(OUT_SIZE, OUT_SIZE);
  if (usedMode === "fill") icon.drawImage(work.canvas, ...middleSquare(box), 0, 0, OUT_SIZE, OUT_SIZE);
  else icon.drawImage(work.canvas, ...box, ...fitted(box, isCutOut ? FIT_MARGIN : 0));
  return { dataUrl: icon.canvas.toDataURL("image/png"), state, mode: usedMode };
}

/** The colour to go with a picture, such as for a ring around it. Empty for one that can't be read or shows nothing. */
export function imageColor(picture: CanvasImageSource): string {
  try {
    const sample = surface(SAMPLE_SIZE, SAMPLE_SIZE);
    sample.drawImage(picture, 0, 0, SAMPLE_SIZE, SAMPLE_SIZE);
    return mainColor(sample.getImageData(0, 0, SAMPLE_SIZE, SAMPLE_SIZE));
  } catch {
    return "";
  }
}

/** A logo is often mostly black or white, so a grey counts only where there is nothing else. */
export function mainColor({ data, width, height }: ImageData): string {
  const pixels = Array.from({ length: width * height }, (_, pixel) => pixel);
  const seen = pixels.filter((pixel) => data[pixel * 4 + 3]! >= SEEN_ALPHA);
  if (seen.length === 0) return "";
  const coloured = seen.filter((pixel) => {
    const channels = data.subarray(pixel * 4, pixel * 4 + 3);
    return Math.max(...channels) - Math.min(...channels) >= COLOURED;
  });
  const colour = commonestColour(data, coloured.length > 0 ? coloured : seen, 3);
  return `rgb(${colour.map(Math.round).join(", ")})`;
}

/** Only what is joined to the edges goes, so the white inside a logo stays. */
function removeBackground({ data, width, height }: ImageData): Background {
  const border = borderOf(width, height);
  const alphaAt = (pixel: number) => pixel * 4 + 3;
  if (border.filter((pixel) => data[alphaAt(pixel)]! < CLEAR_ALPHA).length > border.length * CLEAR_SHARE)
    return "clear";

  const [red = 0, green = 0, blue = 0] = commonestColour(data, border, 4);
  const distance = (pixel: number) =>
    Math.hypot(data[pixel * 4]! - red, data[pixel * 4 + 1]! - green, data[pixel * 4 + 2]! - blue);
  const waiting = border.filter((pixel) => distance(pixel) < TOLERANCE);
  if (waiting.length < border.length * PLAIN_SHARE) return "busy";

  const seen = new Uint8Array(width * height);
  for (let pixel = waiting.pop(); pixel !== undefined; pixel = waiting.pop()) {
    if (seen[pixel]) continue;
    seen[pixel] = 1;
    const beyond = distance(pixel) - TOLERANCE;
    // The subject's own edge fades by how near it is to the background, so that curves come out soft.
    const alpha = beyond < 0 ? 0 : Math.round(255 * Math.min(1, beyond / TOLERANCE + 0.35));
    data[alphaAt(pixel)] = Math.min(data[alphaAt(pixel)]!, alpha);
    if (beyond >= 0) continue;
    if (pixel % width > 0) waiting.push(pixel - 1);
    if (pixel % width < width - 1) waiting.push(pixel + 1);
    if (pixel >= width) waiting.push(pixel - width);
    if (pixel < width * (height - 1)) waiting.push(pixel + width);
  }
  return "removed";
}

function borderOf(width: number, height: number): number[] {
  const columns = Array.from({ length: width }, (_, x) => [x, (height - 1) * width + x]);
  const rows = Array.from({ length: height }, (_, y) => [y * width, (y + 1) * width - 1]);
  return [...new Set([...columns, ...rows].flat())];
}

/** The mean of the largest group of like pixels, which are alike in the first `bits` of each channel. */
function commonestColour(data: Uint8ClampedArray, pixels: number[], bits: number): number[] {
  const colours = pixels.map((pixel) => [...data.subarray(pixel * 4, pixel * 4 + 3)]);
  const groups = Map.groupBy(colours, (colour) => colour.map((channel) => channel >> (8 - bits)).join());
  const largest = [...groups.values()].reduce((best, group) => (group.length > best.length ? group : best));
  return [0, 1, 2].map(
    (channel) => largest.reduce((sum, colour) => sum + colour[channel]!, 0) / largest.length,
  );
}

/** The whole picture when nothing in it can be seen. */
function trimBox({ data, width, height }: ImageData): Box {
  let [left, top, right, bottom] = [width, height, -1, -1];
  for (let pixel = 0; pixel < width * height; pixel++) {
    if (data[pixel * 4 + 3]! <= CLEAR_ALPHA) continue;
    bottom = Math.floor(pixel / width);
    top = Math.min(top, bottom);
    left = Math.min(left, pixel % width);
    right = Math.max(right, pixel % width);
  }
  return right < 0 ? [0, 0, width, height] : [left, top, right - left + 1, bottom - top + 1];
}

function middleSquare([x, y, width, height]: Box): Box {
  const side = Math.min(width, height);
  return [x + (width - side) / 2, y + (height - side) / 2, side, side];
}

function fitted([, , width, height]: Box, margin: number): Box {
  const scale = (OUT_SIZE * (1 - 2 * margin)) / Math.max(width, height);
  return [(OUT_SIZE - width * scale) / 2, (OUT_SIZE - height * scale) / 2, width * scale, height * scale];
}

function surface(width: number, height: number): CanvasRenderingContext2D {
  const context = Object.assign(document.createElement("canvas"), { width, height }).getContext("2d")!;
  context.imageSmoothingQuality = "high";
  return context;
}
