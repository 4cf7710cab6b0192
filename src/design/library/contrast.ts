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

/** Of two opaque colour tokens. */
export function contrastOf(fg: string, bg: string): number {
  const lights = [fg, bg].map((token) => luminance(channelsOf(token)) + 0.05);
  return Math.max(...lights) / Math.min(...lights);
}

export const hexOf = (token: string): string =>
  `#${channelsOf(token)
    .map((channel) => channel.toString(16).padStart(2, "0"))
    .join("")}`;

function channelsOf(token: string): number[] {
  const probe = document.body.appendChild(h("span", { hidden: true }));
  probe.style.color = `var(${token})`;
  const { color } = getComputedStyle(probe);
  probe.remove();
  const channels = /^rgb\((\d+), (\d+), (\d+)\)$/.exec(color);
  if (!channels) throw new Error(`${token} is no plain opaque colour: ${color}`);
  return channels.slice(1).map(Number);
}

function luminance(channels: number[]): number {
  const [red = 0, green = 0, blue = 0] = channels.map((channel) => {
    const share = channel / 255;
    return share <= 0.04045 ? share / 12.92 : ((share + 0.055) / 1.055) ** 2.4;
  });
  return 0.2126 * red + 0.7152 * green + 0.0722 * blue;
}
