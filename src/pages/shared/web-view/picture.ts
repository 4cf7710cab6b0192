import { h } from "../../design/elements.ts";

const RETRY_MS = 500;

interface PictureParts {
  /** Called before the first picture. */
  appears(): void;
  /** Called when a picture that the main process waits for is on the screen. */
  drawn(): void;
}

/** Draws a web view's pictures, one after the other as fast as it can. */
export function createPicture({ appears, drawn }: PictureParts) {
  const canvas = h("canvas", { class: "web-view__picture", hidden: true });
  const context = canvas.getContext("bitmaprenderer", { alpha: false })!;
  let following: AbortController | null = null;

  async function draw(
    decoded: Promise<ImageBitmap | null>,
    { width, isAwaited }: { width: number; isAwaited: boolean },
    signal: AbortSignal,
  ): Promise<void> {
    const bitmap = await decoded;
    if (!bitmap || signal.aborted) return bitmap?.close();
    if (canvas.width !== bitmap.width) canvas.width = bitmap.width;
    if (canvas.height !== bitmap.height) canvas.height = bitmap.height;
    // A picture from before a resize keeps its own size: stretched, its text would wobble.
    canvas.style.width = `calc(${width}px / var(--page-zoom))`;
    if (canvas.hidden) appears();
    context.transferFromImageBitmap(bitmap);
    canvas.hidden = false;
    if (isAwaited) requestAnimationFrame(() => requestAnimationFrame(drawn));
  }

  /** While one picture is drawn, the next is unpacked already, and one more is on its way. */
  async function drawAll(address: string, signal: AbortSignal): Promise<void> {
    let last = "0";
    let [drawnBefore, lastDrawn] = [Promise.resolve(), Promise.resolve()];
    while (!signal.aborted) {
      try {
        const answer = await fetch(`${address}&after=${last}`, { signal });
        if (!answer.ok) throw new Error("There is no picture.");
        const picture = await answer.bytes();
        await drawnBefore;
        last = answer.headers.get("x-number")!;
        const facts = {
          width: Number(answer.headers.get("x-width")),
          isAwaited: answer.headers.get("x-awaited") === "true",
        };
        const decoded = decode(picture).catch(() => null);
        drawnBefore = lastDrawn;
        lastDrawn = lastDrawn.then(() => draw(decoded, facts, signal));
      } catch {
        if (!signal.aborted) await new Promise((resolve) => setTimeout(resolve, RETRY_MS));
      }
    }
  }

  function rest(): void {
    following?.abort();
    following = null;
  }

  return {
    canvas,
    follow(address: string): void {
      if (following) return;
      following = new AbortController();
      void drawAll(address, following.signal);
    },
    /** Stops the pictures, and keeps the last one. */
    rest,
    clear(): void {
      rest();
      canvas.hidden = true;
    },
  };
}

const PNG_FIRST_BYTE = 0x89;

/**
 * A blob takes a detour through the browser's own process. A decoder saves it, so a PNG gets one. But it
 * would leave the colours of a JPEG to be worked out on the page's thread.
 */
async function decode(data: Uint8Array<ArrayBuffer>): Promise<ImageBitmap> {
  if (data[0] !== PNG_FIRST_BYTE) return createImageBitmap(new Blob([data]));
  // The picture is in the screen's own colours already.
  const colours = { colorSpaceConversion: "none" } as const;
  const decoder = new ImageDecoder({ data, type: "image/png", transfer: [data.buffer], ...colours });
  const { image } = await decoder.decode().finally(() => decoder.close());
  return createImageBitmap(image).finally(() => image.close());
}
