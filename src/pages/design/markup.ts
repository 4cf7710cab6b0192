/** The spinner and the progress ring, as elements and as markup. */
import { classNames, parseElement } from "./markup-text.ts";

/** 12 or 24 pixels in place of 16. */
type SpinnerSize = "" | "sm" | "lg";

const SPOKES = 12;

export const spinnerElement = (size?: SpinnerSize, cls?: string): SVGSVGElement =>
  parseElement(spinner(size, cls));

/** Setting `--p` on it later animates the ring. */
export const ringElement = (fraction?: number, cls?: string): SVGSVGElement =>
  parseElement(ring(fraction, cls));

export function spinner(size: SpinnerSize = "", cls = ""): string {
  const spokes = Array.from({ length: SPOKES }, (_, index) => {
    const opacity = (0.22 + 0.78 * ((index + 1) / SPOKES)).toFixed(2);
    const turn = (index * 360) / SPOKES;
    return `<line x1="10" y1="2.6" x2="10" y2="6.2" transform="rotate(${turn} 10 10)" opacity="${opacity}"/>`;
  });
  const classes = classNames("t-spinner", size && `t-spinner--${size}`, cls);
  return `<svg class="${classes}" viewBox="0 0 20 20" aria-hidden="true">${spokes.join("")}</svg>`;
}

export function ring(fraction = 0, cls = ""): string {
  const circle = (part: string) => `<circle class="t-ring__${part}" cx="12" cy="12" r="9"/>`;
  return `<svg class="${classNames("t-ring", cls)}" viewBox="0 0 24 24" style="--p:${fraction}" aria-hidden="true">${circle("track")}${circle("value")}</svg>`;
}
