/** What the cards of charts and diagrams share. */
import { describe, h } from "../../../../design/elements.ts";
import { iconButton, onPress } from "../../../../design/icon-button.ts";
import { here } from "../../../../shared/platform-words.ts";
import { framedBlock } from "../markdown/code-block.ts";

const OUTCOME_MS = 1400;

/** A card around a drawing. An answer that still arrives knows it again by `source`, and leaves its inside alone. */
export function drawingCard(
  source: string,
  title: string,
  buttons: HTMLElement[],
  content: HTMLElement,
): HTMLElement {
  const card = framedBlock(title, buttons, content);
  card.classList.add("agent-drawing");
  card.dataset.source = source;
  return card;
}

export function copyImageButton(what: "chart" | "diagram", png: () => Promise<Uint8Array>): HTMLElement {
  const label = `Copy ${what} as image`;
  const button = iconButton("image", label);
  let reset = 0;
  const show = (words: string, copied = false) => {
    describe(button, words);
    button.classList.toggle("is-copied", copied);
  };
  onPress(button, async () => {
    clearTimeout(reset);
    const answer = await png()
      .then((bytes) => window.zpAgent.copyImage(bytes))
      .catch(() => null);
    show(
      answer?.ok ? here("Copied. Paste it with ⌘V.") : `Could not copy the ${what}. Try again.`,
      answer?.ok,
    );
    reset = window.setTimeout(() => show(label), OUTCOME_MS);
  });
  return button;
}

/** On a solid ground, so that it can be read wherever it is pasted. */
export async function pngOf(
  picture: CanvasImageSource,
  width: number,
  height: number,
  ground: string,
): Promise<Uint8Array> {
  const canvas = h("canvas", { width, height });
  const context = canvas.getContext("2d")!;
  context.fillStyle = ground;
  context.fillRect(0, 0, width, height);
  context.drawImage(picture, 0, 0, width, height);
  const blob = await new Promise<Blob | null>((resolve) => canvas.toBlob(resolve));
  if (!blob) throw new Error("The picture could not be encoded.");
  return new Uint8Array(await blob.arrayBuffer());
}
