import type { CellStyle } from "../../../../common/contract/records/preview.ts";
import { child, firstElement, type XmlNode } from "./xml.ts";

const THEME_ORDER = "lt1 dk1 lt2 dk2 accent1 accent2 accent3 accent4 accent5 accent6 hlink folHlink".split(
  " ",
);
const INDEXED_COLOURS = `000000 FFFFFF FF0000 00FF00 0000FF FFFF00 FF00FF 00FFFF
  000000 FFFFFF FF0000 00FF00 0000FF FFFF00 FF00FF 00FFFF 800000 008000 000080 808000 800080 008080 C0C0C0 808080
  9999FF 993366 FFFFCC CCFFFF 660066 FF8080 0066CC CCCCFF 000080 FF00FF FFFF00 00FFFF 800080 800000 008080 0000FF
  00CCFF CCFFFF CCFFCC FFFF99 99CCFF FF99CC CC99FF FFCC99 3366FF 33CCCC 99CC00 FFCC00 FF9900 FF6600 666699 969696
  003366 339966 003300 333300 993300 993366 333399 333333`.split(/\s+/);

/** The solid fill and the font colour of each cell style. */
export function cellColours(styles: string, theme: string): CellStyle[] {
  const listed = (name: string) => firstElement(styles, name)?.children;
  const scheme = firstElement(theme, "clrScheme");
  const themed = THEME_ORDER.map((name) => {
    const { lastClr, val } = child(scheme, name)?.children[0]?.attributes ?? {};
    return lastClr ?? val;
  });
  const indexed = listed("indexedColors")?.map(({ attributes }) => attributes.rgb) ?? INDEXED_COLOURS;

  function colourValue(element: XmlNode | undefined): string | null {
    const { rgb, theme: inTheme, indexed: inPalette, tint } = element?.attributes ?? {};
    const digits = (rgb ?? (inTheme ? themed[Number(inTheme)] : indexed[Number(inPalette)]))?.slice(-6) ?? "";
    return /^[\da-f]{6}$/i.test(digits) ? `#${tinted(digits, Number(tint)).toUpperCase()}` : null;
  }

  const fonts = listed("fonts")?.map((font) => colourValue(child(font, "color"))) ?? [];
  const patterns = listed("fills")?.map((fill) => child(fill, "patternFill")) ?? [];
  const fills = patterns.map((pattern) =>
    pattern?.attributes.patternType === "solid" ? colourValue(child(pattern, "fgColor")) : null,
  );
  return (listed("cellXfs") ?? []).map(({ attributes: { fillId = 0, fontId = 0 } }) => {
    const background = fills[Number(fillId)] ?? null;
    const color = fonts[Number(fontId)] ?? null;
    // Black on nothing is every plain cell, which should follow the app's theme and not turn white in a dark one.
    return { background, color: !background && color === "#000000" ? null : color };
  });
}

/** Changes the lightness, and keeps hue and saturation. */
function tinted(digits: string, tint: number): string {
  if (!tint || Math.abs(tint) > 1) return digits;
  const channels = [...Buffer.from(digits, "hex")].map((channel) => channel / 255);
  const [most, least] = [Math.max(...channels), Math.min(...channels)];
  const before = (most + least) / 2;
  const after = tint < 0 ? before * (1 + tint) : before * (1 - tint) + tint;
  const scale = most === least ? 0 : (1 - Math.abs(2 * after - 1)) / (1 - Math.abs(2 * before - 1));
  return Buffer.from(
    channels.map((channel) => Math.round(255 * ((channel - before) * scale + after))),
  ).toString("hex");
}
