/** Contrast as WCAG 2 defines it, measured from the live sheets. */
import { h } from "../elements.ts";

export interface Contrast {
  fg: string;
  bg: string;
  ratio: number;
}

export const TEXT_COLOURS = ["--t-1", "--t-2", "--t-3", "--accent-text", "--danger", "--recording-text"];
export const SURFACES = ["--c-content", "--c-panel", "--c-raised", "--c-raised-2"];

export function measureContrasts(): Contrast[] {
  const pairs = (texts: string[], surfaces: string[]) =>
    texts.flatMap((fg) => surfaces.map((bg) => ({ fg, bg, ratio: Number(contrastOf(fg, bg).toFixed(2)) })));
  return [
    ...pairs(TEXT_COLOURS, SURFACES),
    ...pairs(["--t-1", "--t-2"], ["--c-selected"]),
    ...pairs(["--t-1"], ["--c-bubble"]),
    ...pairs(["--on-accent"], ["--accent", "--accent-hover", "--accent-press"]),
  ];
}

/** The contrast of a text token on layers of colour tokens, the lowest first. Those above it may be see-through. */
export function contrastOf(fg: string, ...layers: string[]): number {
  const lights = [[...layers, fg], layers].map((tokens) => luminance(channelsOf(tokens)) + 0.05);
  return Math.max(...lights) / Math.min(...lights);
}

export const hexOf = (token: string): string =>
  `#${channelsOf([token])
    .map((channel) => channel.toString(16).padStart(2, "0"))
    .join("")}`;

/** Paints the tokens over each other, so that the browser does the mixing. */
function channelsOf(tokens: string[]): number[] {
  const pixel = new OffscreenCanvas(1, 1).getContext("2d", { willReadFrequently: true })!;
  const probe = document.body.appendChild(h("span", { hidden: true }));
  for (const token of tokens) {
    probe.style.backgroundColor = `var(${token})`;
    pixel.fillStyle = getComputedStyle(probe).backgroundColor;
    pixel.fillRect(0, 0, 1, 1);
  }
  probe.remove();
  return [...pixel.getImageData(0, 0, 1, 1).data.slice(0, 3)];
}

function luminance(channels: number[]): number {
  const [red = 0, green = 0, blue = 0] = channels.map((channel) => {
    const share = channel / 255;
    return share <= 0.04045 ? share / 12.92 : ((share + 0.055) / 1.055) ** 2.4;
  });
  return 0.2126 * red + 0.7152 * green + 0.0722 * blue;
}
