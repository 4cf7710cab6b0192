/** Which viewer a file gets, by its name alone. */
import type { PreviewFileKind } from "../../contract/records/preview.ts";

const EXTENSIONS: Record<Exclude<PreviewFileKind, "unsupported">, string> = {
  html: "html htm xhtml",
  markdown: "md markdown mdown mkd",
  csv: "csv tsv",
  spreadsheet: "xlsx xlsm",
  document: "docx",
  pdf: "pdf",
  slides: "pptx ppt",
  image: "png jpg jpeg gif webp bmp svg",
  code:
    "applescript astro bash c cc cjs cpp cs css cts go h hpp java js json jsx kt lua m mjs mts php plist py r rb rs " +
    "scss sh sql svelte swift toml ts tsx vue xml yaml yml zsh",
  text: "conf gitignore ini license log properties rst text txt",
};
const TEXT_NAMES = [".gitignore", "dockerfile", "gemfile", "license", "makefile", "procfile", "readme"];

export const DAMAGED_DOCUMENT =
  "This file could not be read as a Word document. It may be damaged, password-protected, or still being written.";

export function kindForPath(path: string): PreviewFileKind {
  const ending = extension(path);
  const found = Object.entries(EXTENSIONS).find(([, endings]) => endings.split(" ").includes(ending));
  if (found) return found[0] as PreviewFileKind;
  return TEXT_NAMES.includes(baseName(path).toLowerCase()) ? "text" : "unsupported";
}

/** Empty for a path that ends in a separator. */
export function baseName(path: string): string {
  return path.split(/[/\\]/).at(-1)!;
}

/** In lower case, without the dot. A dot that begins the name starts none. */
export function extension(path: string): string {
  const name = baseName(path);
  const dot = name.lastIndexOf(".");
  return dot > 0 ? name.slice(dot + 1).toLowerCase() : "";
}
