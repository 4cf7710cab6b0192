/** An editor's box holds only line feeds and no byte order mark. Both come off for editing and go back on for saving. */

const BOM = "\uFEFF";
export const NOT_UTF8 =
  "This file is not in UTF-8, so saving it here would damage its letters. Open it in its usual app instead.";

export function editableText(fileText: string): string {
  return withoutBom(fileText).replaceAll(/\r\n?/g, "\n");
}

/** A line that is still there keeps its own break, also in a file that mixes them. */
export function restoreEditedText(edited: string, fileText: string): string {
  const pieces = withoutBom(fileText).split(/(\r\n?|\n)/);
  const old = pieces.filter((_, at) => at % 2 === 0);
  const breaks = pieces.filter((_, at) => at % 2 === 1);
  const lines = edited.split("\n");
  const shift = old.length - lines.length;
  const lastChanged = lines.findLastIndex((line, at) => line !== old[at + shift]);
  const places = Map.groupBy(old.keys(), (at) => old[at]);
  const usual = lineBreakOf(fileText);

  const restored = lines.map((line, at) => {
    if (at === lines.length - 1) return line;
    // The line's old place: counted from the end after the last change, else from the start or by its words.
    const isInPlace = shift === 0 || line === old[at];
    const was = at > lastChanged ? at + shift : isInPlace ? at : places.get(line)?.[0];
    return line + (breaks[was ?? -1] ?? usual);
  });
  return bomOf(fileText) + restored.join("");
}

/** For a line that is added to the text. */
export function lineBreakOf(text: string): string {
  if (text.includes("\r\n")) return "\r\n";
  return text.includes("\r") && !text.includes("\n") ? "\r" : "\n";
}

export const bomOf = (text: string) => (text.startsWith(BOM) ? BOM : "");

const withoutBom = (text: string) => text.slice(bomOf(text).length);
