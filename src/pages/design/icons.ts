/** Each drawing is in a page once, in a hidden sprite; an icon only points at it. */
import { iconPaths } from "./icon-paths.ts";
import { classNames, parseElement } from "./markup-text.ts";

export type IconName = keyof typeof iconPaths;

export const iconNames = Object.keys(iconPaths) as readonly IconName[];

const isIconName = (name: string): name is IconName => Object.hasOwn(iconPaths, name);

const SPRITE_ID = "t-icon-sprite";

/** Sizes with a class are 12, 14, 16, 20, 24 and 28; for another, set `--isz` on the element. */
export const iconElement = (name: IconName, size?: number, cls?: string): SVGSVGElement =>
  copyOf(icon(name, size, cls));

/**
 * An icon that holds its shapes itself, for style rules that must reach them, such as a check that draws
 * itself.
 */
export const inlineIconElement = (name: IconName, size?: number, cls?: string): SVGSVGElement =>
  copyOf(inline(name, size, cls));

const parsed = new Map<string, SVGSVGElement>();

/** A chat has hundreds of icons of a few kinds, and parsing one takes far longer than copying it. */
function copyOf(markup: string): SVGSVGElement {
  if (!parsed.has(markup)) parsed.set(markup, parseElement(markup));
  return parsed.get(markup)!.cloneNode(true) as SVGSVGElement;
}

export function icon(name: IconName, size = 16, cls = ""): string {
  checkName(name);
  sprite();
  return `<svg class="${iconClasses(size, cls)}" aria-hidden="true"><use href="#t-i-${name}"/></svg>`;
}

export function inline(name: IconName, size = 16, cls = ""): string {
  checkName(name);
  return `<svg class="${iconClasses(size, cls)}" viewBox="0 0 20 20" aria-hidden="true">${iconPaths[name]}</svg>`;
}

export function sprite(page: Document | undefined = globalThis.document): void {
  const host = page?.body ?? page?.documentElement;
  if (!host || page.getElementById(SPRITE_ID)) return;
  const symbols = iconNames.map(
    (name) => `<symbol id="t-i-${name}" viewBox="0 0 20 20">${iconPaths[name]}</symbol>`,
  );
  const sheet = parseElement<SVGSVGElement>(
    `<svg id="${SPRITE_ID}" aria-hidden="true"><defs>${symbols.join("")}</defs></svg>`,
  );
  // Set by script, since a strict content policy refuses a `style` attribute in the markup. `display: none`
  // is needed: hidden by its size alone, the sprite would have all its drawings laid out with the page's
  // first frame.
  const hidden = { position: "absolute", width: "0", height: "0", overflow: "hidden", display: "none" };
  Object.assign(sheet.style, hidden);
  host.prepend(sheet);
}

export const TamselIcons = Object.freeze({ icon, inline, sprite, names: iconNames, paths: iconPaths });

function checkName(name: string): void {
  if (!isIconName(name)) throw new Error(`TamselIcons: no icon named "${name}"`);
}

function iconClasses(size: number, cls: string): string {
  return classNames("t-icon", Boolean(size) && size !== 16 && `t-icon--${size}`, cls);
}
