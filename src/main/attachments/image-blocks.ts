/** Attached pictures in the form in which a model sees them, without a tool call. All others stay paths in the text. */
import { readFile, stat } from "node:fs/promises";
import type { Attachment } from "../../common/contract/records/chat-message.ts";
import type { Pictures, Size } from "../../platform/desktop.ts";
import { pngSize } from "../base/files/png-size.ts";
import type { ImageBlock } from "../engine/index.ts";

/** In pixels. A model sees no more detail in a larger picture. */
const MAX_EDGE = 1568;
const MAX_BYTES = 3.5 * 1024 * 1024;
const MAX_READ_BYTES = 32 * 1024 * 1024;
const MAX_IMAGES = 20;
const JPEG_QUALITY = 0.85;

/**
 * A picture is known by its first bytes: the model's service refuses the whole message when a picture is not what it
 * claims.
 */
const SIGNATURES = {
  "image/png": /^\x89PNG\r\n/,
  "image/jpeg": /^\xff\xd8\xff/,
  "image/gif": /^GIF8[79]a/,
  "image/webp": /^RIFF.{4}WEBP/s,
};

export async function imageBlocks(
  attachments: readonly Attachment[],
  pictures: Pictures,
): Promise<ImageBlock[]> {
  const blocks: ImageBlock[] = [];
  for (const { path } of attachments) {
    if (blocks.length === MAX_IMAGES) break;
    const block = await blockOf(path, pictures).catch(() => null);
    if (block) blocks.push(block);
  }
  return blocks;
}

async function blockOf(path: string, pictures: Pictures): Promise<ImageBlock | null> {
  if (!/\.(png|jpe?g|gif|webp)$/i.test(path)) return null;
  const found = await stat(path);
  if (!found.isFile() || found.size > MAX_READ_BYTES) return null;
  const bytes = await readFile(path);
  const head = bytes.toString("latin1", 0, 12);
  const type = Object.entries(SIGNATURES).find(([, signature]) => signature.test(head))?.[0];
  if (!type) return null;

  const unchanged = fitting(type, bytes);
  if (type !== "image/png" && type !== "image/jpeg") return unchanged;
  const { width, height } = type === "image/png" ? pngSize(bytes) : jpegSize(bytes);
  if (unchanged && Math.max(width, height) <= MAX_EDGE) return unchanged;

  for (const target of new Set([type, "image/jpeg"] as const)) {
    const redrawn = await pictures.redraw(bytes, { maxEdge: MAX_EDGE, type: target, quality: JPEG_QUALITY });
    const block = fitting(target, redrawn);
    if (block) return block;
  }
  return null;
}

function fitting(type: string, bytes: Uint8Array): ImageBlock | null {
  if (bytes.length > MAX_BYTES) return null;
  const data = Buffer.from(bytes).toString("base64");
  return { type: "image", source: { type: "base64", media_type: type, data } };
}

/** Walks the segments up to the frame's header. Throws when the file ends first. */
function jpegSize(bytes: Buffer): Size {
  const isFrame = (marker: number) => marker >> 4 === 0xc && ![0xc4, 0xc8, 0xcc].includes(marker);
  let at = 2;
  while (!isFrame(bytes.readUInt8(at + 1))) at += bytes[at + 1] === 0xff ? 1 : 2 + bytes.readUInt16BE(at + 2);
  return { width: bytes.readUInt16BE(at + 7), height: bytes.readUInt16BE(at + 5) };
}
