/** The text sizes that the user has set. They live in the page store, and reach the styles as properties of the root. */
import { AREAS, parseSize, type TextArea } from "../../common/rules/looks/text-size.ts";
import { readStored, writeStored } from "./page-store.ts";

/** The window's event after a size has changed. */
export const TEXT_SIZE_CHANGE = "tamsel:text-size-change";

/**
 * Calls `measure` when text may have changed its width. The font comes with the theme and the text size, and
 * may load late.
 */
export function whenFontChanges(measure: () => void): void {
  document.fonts.addEventListener("loadingdone", measure);
  window.addEventListener(TEXT_SIZE_CHANGE, measure);
  new MutationObserver(measure).observe(document.documentElement, { attributeFilter: ["data-agent-theme"] });
}

/** Runs once, when the page starts. */
export function followTextSizes(): void {
  const areas = Object.keys(AREAS) as TextArea[];
  for (const area of areas) if (savedSize(area)) applySize(area);
  window.addEventListener("storage", ({ key }) => {
    for (const area of areas) if (key === AREAS[area].key) applySize(area);
  });
}

/** Null while the area has its usual size. */
export function savedSize(area: TextArea): number | null {
  return parseSize(readStored(AREAS[area].key) ?? "") ?? null;
}

/** Returns whether the store took it. The page changes only then. */
export function saveSize(area: TextArea, size: number | null): boolean {
  const { key, usual } = AREAS[area];
  if (!writeStored(key, size === null || size === usual ? null : String(size))) return false;
  applySize(area);
  return true;
}

function applySize(area: TextArea): void {
  const size = savedSize(area);
  const { style } = document.documentElement;
  for (const [name, pixels] of Object.entries(AREAS[area].values(size ?? 0)))
    style.setProperty(name, size ? `${pixels}px` : null);
  window.dispatchEvent(new Event(TEXT_SIZE_CHANGE));
}
