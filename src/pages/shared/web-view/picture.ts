import type { ViewFrame } from "../../../contract/records/web-view.ts";
import { h } from "../../../design/elements.ts";

/** Draws a web view's frames. They are decoded off the page's thread, and handed to the canvas without a copy. */
export function createPicture() {
  const canvas = h("canvas", { class: "web-view__picture", hidden: true });
  const context = canvas.getContext("bitmaprenderer", { alpha: false })!;
  let asked = 0;
  /** Frames may finish decoding out of turn, and none replaces a later one. */
  let shown = 0;

  return {
    canvas,
    async draw({ picture, width }: ViewFrame): Promise<void> {
      const turn = ++asked;
      const bitmap = await decode(Uint8Array.fromBase64(picture)).catch(() => null);
      if (!bitmap || turn <= shown) return bitmap?.close();
      shown = turn;
      if (canvas.width !== bitmap.width) canvas.width = bitmap.width;
      if (canvas.height !== bitmap.height) canvas.height = bitmap.height;
      // A frame from before a resize keeps its own size: stretched, its text would wobble.
      canvas.style.width = `calc(${width}px / var(--page-zoom))`;
      context.transferFromImageBitmap(bitmap);
      canvas.hidden = false;
    },
    clear(): void {
      shown = asked;
      canvas.hidden = true;
    },
  };
}

const PNG_FIRST_BYTE = 0x89;

/**
 * A blob makes a trip through the browser's own process, which a decoder saves. But a decoder would leave a JPEG's
 * colours to be worked out on the page's thread.
 */
async function decode(data: Uint8Array<ArrayBuffer>): Promise<ImageBitmap> {
  if (data[0] !== PNG_FIRST_BYTE) return createImageBitmap(new Blob([data]));
  // The picture is in the screen's own colours already.
  const colours = { colorSpaceConversion: "none" } as const;
  const decoder = new ImageDecoder({ data, type: "image/png", transfer: [data.buffer], ...colours });
  const { image } = await decoder.decode().finally(() => decoder.close());
  return createImageBitmap(image).finally(() => image.close());
}
