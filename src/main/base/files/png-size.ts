import type { Size } from "../../../platform/desktop.ts";

/** The size that a PNG file names in its head. */
export function pngSize(png: Uint8Array): Size {
  const head = new DataView(png.buffer, png.byteOffset, png.byteLength);
  return { width: head.getUint32(16), height: head.getUint32(20) };
}
