/** What the overlay is built of. A video site takes no markup from a script, so every node is made by itself. */
import { h, type Props } from "../../design/elements.ts";
import { iconPaths } from "../../design/icon-paths.ts";
import type { IconName } from "../../design/icons.ts";

const SVG = "http://www.w3.org/2000/svg";

function svg(tag: string, attributes: Record<string, string>, ...children: Element[]): SVGElement {
  const element = document.createElementNS(SVG, tag);
  for (const [name, value] of Object.entries(attributes)) element.setAttribute(name, value);
  element.append(...children);
  return element;
}

export function icon(name: IconName, size = 14): SVGElement {
  const shapes = [...iconPaths[name].matchAll(/<([a-z]+)\s([^>]*?)\/?>/g)].map(([, tag, attributes]) =>
    svg(
      tag!,
      Object.fromEntries(
        [...attributes!.matchAll(/([\w-]+)="([^"]*)"/g)].map(([, key, value]) => [key, value!]),
      ),
    ),
  );
  const classes = size === 16 ? "t-icon" : `t-icon t-icon--${size}`;
  return svg("svg", { class: classes, viewBox: "0 0 20 20", "aria-hidden": "true" }, ...shapes);
}

export function spinner(): SVGElement {
  const spokes = Array.from({ length: 12 }, (_, at) =>
    svg("line", {
      x1: "10",
      y1: "2.6",
      x2: "10",
      y2: "6.2",
      transform: `rotate(${30 * at} 10 10)`,
      opacity: (0.22 + (0.78 * (at + 1)) / 12).toFixed(2),
    }),
  );
  return svg(
    "svg",
    { class: "t-spinner t-spinner--sm", viewBox: "0 0 20 20", "aria-hidden": "true" },
    ...spokes,
  );
}

/** Only the user's own press counts, never one that the page makes up. */
export function pressable(act: () => void, props: Props, ...children: (Node | string)[]): HTMLElement {
  return h(
    "button",
    { type: "button", click: (event: MouseEvent) => event.isTrusted && act(), ...props },
    ...children,
  );
}

export function button(label: string, act: () => void, look: "primary" | "plain", image?: IconName) {
  const text = h("span", { class: "t-btn__label" }, label);
  const props = { class: `t-btn t-btn--sm t-btn--${look}` };
  return image ? pressable(act, props, icon(image), text) : pressable(act, props, text);
}

export function iconButton(image: IconName, label: string, act: () => void, cls = ""): HTMLElement {
  const props = { class: `t-icon-btn t-icon-btn--sm ${cls}`.trim(), "aria-label": label, title: label };
  return pressable(act, props, icon(image));
}
