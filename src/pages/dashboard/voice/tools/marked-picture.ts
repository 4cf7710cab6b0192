/** Draws where the user's mouse went over a picture of the screen. */
import type { LookPicture } from "../../../../common/contract/records/voice.ts";

/** The colour of the markup pen. */
const MARK_COLOR = "#ff3b30";

export async function markedPng({ url, width, height, trail, cursor }: LookPicture): Promise<Uint8Array> {
  const image = new Image();
  image.src = url;
  await image.decode().catch(() => {
    throw new Error("The picture of the screen could not be read.");
  });
  const canvas = Object.assign(document.createElement("canvas"), { width, height });
  const pen = canvas.getContext("2d")!;
  pen.drawImage(image, 0, 0, width, height);
  pen.strokeStyle = MARK_COLOR;
  pen.lineCap = "round";
  pen.lineJoin = "round";
  pen.lineWidth = Math.max(3, Math.round(width / 380));
  pen.beginPath();
  for (const [x, y] of trail) pen.lineTo(x, y);
  if (trail.length > 1) pen.stroke();
  if (cursor) {
    pen.beginPath();
    pen.arc(...cursor, Math.max(12, Math.round(width / 70)), 0, 2 * Math.PI);
    pen.stroke();
  }
  const png = await new Promise<Blob | null>((done) => canvas.toBlob(done, "image/png"));
  if (!png) throw new Error("The picture of the screen could not be saved.");
  return new Uint8Array(await png.arrayBuffer());
}
