/** A diagram as a picture for the clipboard: twice its size and on white, whatever the zoom, the screen and the theme. */
import { PALETTE } from "../../../../../common/rules/diagrams/kit.ts";
import { copyImageButton, pngOf } from "./card.ts";

/** A browser makes no canvas with a longer side, and the largest diagrams come near it. */
const LONGEST_SIDE = 16_000;

let fontFaces: Promise<string> | undefined;

export function diagramCopyButton(drawing: SVGSVGElement): HTMLElement {
  return copyImageButton("diagram", () => diagramPng(drawing));
}

async function diagramPng(drawing: SVGSVGElement): Promise<Uint8Array> {
  const copy = drawing.cloneNode(true) as SVGSVGElement;
  copy.removeAttribute("style");
  const families = ["g", "text[style]"].map((selector) => {
    const shown = drawing.querySelector(selector);
    const family = shown ? getComputedStyle(shown).fontFamily : "";
    for (const part of copy.querySelectorAll<SVGElement>(selector)) part.style.fontFamily = family;
    return family;
  });
  if (families.join().includes("Ubuntu")) {
    fontFaces ??= bundledFontFaces();
    const style = document.createElementNS(copy.namespaceURI, "style");
    style.textContent = await fontFaces;
    copy.prepend(style);
  }
  const image = new Image();
  image.src = `data:image/svg+xml,${encodeURIComponent(new XMLSerializer().serializeToString(copy).toWellFormed())}`;
  await image.decode();
  const { width, height } = drawing.viewBox.baseVal;
  const scale = Math.min(2, LONGEST_SIDE / Math.max(width, height));
  return pngOf(image, Math.round(width * scale), Math.round(height * scale), PALETTE.canvas);
}

/** A picture can't reach the page's fonts, so they are written into it. */
async function bundledFontFaces(): Promise<string> {
  try {
    const rules = (await window.zpAgent.diagramFonts()).map(
      ({ family, weight, data }) =>
        `@font-face{font-family:"${family}";font-weight:${weight};src:url(data:font/woff2;base64,${data})}`,
    );
    return rules.join("");
  } catch {
    return "";
  }
}
