/** Builds what the host draws itself. Text is always text. */

type Properties<Element> = Partial<Omit<Element, "style">>;

export function h<Tag extends keyof HTMLElementTagNameMap>(
  tag: Tag,
  properties: Properties<HTMLElementTagNameMap[Tag]> = {},
  ...children: (Node | string)[]
): HTMLElementTagNameMap[Tag] {
  const element = Object.assign(document.createElement(tag), properties);
  element.append(...children);
  return element;
}

/** Drawn with one line on a field of 16 by 16. */
const ICONS = {
  desktop: "M2 3.5h12v7.5H2zM6 13.5h4M8 11v2.5",
  disk: "M2 9l2-5.5h8L14 9v3.5H2zM2 9h12M11 10.8h.8",
  documents: "M4 2h5l3 3v9H4zM9 2v3h3M6 8h4M6 10.5h4",
  downloads: "M8 2.5v7.5M5 7.2l3 3 3-3M3 13.5h10",
  error: "M8 1.8a6.2 6.2 0 1 0 0 12.4A6.2 6.2 0 0 0 8 1.8zM5.8 5.8l4.4 4.4M10.2 5.8l-4.4 4.4",
  eye: "M1.5 8S4 3.8 8 3.8 14.5 8 14.5 8 12 12.2 8 12.2 1.5 8 1.5 8zM8 6.2a1.8 1.8 0 1 0 0 3.6 1.8 1.8 0 0 0 0-3.6z",
  file: "M4 2h5l3 3v9H4zM9 2v3h3",
  folder: "M1.8 12.8V3.2h4.4l1.5 1.7h6.5v7.9z",
  home: "M2.2 7.6L8 2.6l5.8 5M3.8 6.6v6.9h8.4V6.6M6.6 13.5V9.6h2.8v3.9",
  info: "M8 1.8a6.2 6.2 0 1 0 0 12.4A6.2 6.2 0 0 0 8 1.8zM8 7.3v3.8M8 4.9v.2",
  "new-folder": "M14.2 7V4.9H7.7L6.2 3.2H1.8v9.6h6.4M12 9.2v4.6M9.7 11.5h4.6",
  question:
    "M8 1.8a6.2 6.2 0 1 0 0 12.4A6.2 6.2 0 0 0 8 1.8zM6.2 6.4c0-2.4 3.6-2.3 3.6-.1 0 1.4-1.8 1.4-1.8 2.8M8 11.2v.2",
  recent: "M8 2.2a5.8 5.8 0 1 0 0 11.6A5.8 5.8 0 0 0 8 2.2zM8 4.8V8l2.2 1.5",
  up: "M8 13V3.5M4.2 7.2L8 3.4l3.8 3.8",
  warning: "M8 2L1.6 13.4h12.8zM8 6.4v3.4M8 11.6v.2",
};

export type Icon = keyof typeof ICONS;

const SVG = "http://www.w3.org/2000/svg";

export function icon(name: Icon): SVGElement {
  const picture = document.createElementNS(SVG, "svg");
  picture.setAttribute("viewBox", "0 0 16 16");
  picture.setAttribute("aria-hidden", "true");
  picture.classList.add("icon", name);
  const line = document.createElementNS(SVG, "path");
  line.setAttribute("d", ICONS[name]);
  picture.append(line);
  return picture;
}
