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
      const bitmap = await createImageBitmap(new Blob([Uint8Array.fromBase64(picture)])).catch(() => null);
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
