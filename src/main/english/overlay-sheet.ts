/**
 * The design system's sheet, fitted to the overlay's own root. The page of another site has a root of its own, and can't
 * load our fonts.
 */
export function sheetForOverlay(css: string): string {
  return css
    .replaceAll(/@font-face\s*\{[^}]*\}/g, "")
    .replaceAll(/:root((?:\[[^\]]*\])+)/g, ":host($1)")
    .replaceAll(":root", ":host");
}
