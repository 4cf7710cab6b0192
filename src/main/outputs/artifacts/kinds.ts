/** Which files are made for a person to read. Code is never an artifact. */
import type { ArtifactGroup, ArtifactIcon } from "../../../common/contract/records/outputs.ts";
import { extension } from "../../../common/rules/preview/file-kinds.ts";

const KINDS: [extensions: string, group: ArtifactGroup, type: string, icon: ArtifactIcon][] = [
  ["pdf", "documents", "PDF", "pdf"],
  ["doc docx", "documents", "Word", "file"],
  ["rtf", "documents", "Rich text", "file"],
  ["odt", "documents", "Document", "file"],
  ["pages", "documents", "Pages", "file"],
  ["md markdown", "documents", "Markdown", "markdown"],
  ["html htm", "documents", "Web page", "browser"],
  ["ppt pptx", "slides", "PowerPoint", "slides"],
  ["key", "slides", "Keynote", "slides"],
  ["odp", "slides", "Slides", "slides"],
  ["xls xlsx xlsm", "sheets", "Excel", "spreadsheet"],
  ["csv", "sheets", "CSV", "csv"],
  ["tsv", "sheets", "TSV", "csv"],
  ["numbers", "sheets", "Numbers", "spreadsheet"],
  ["ods", "sheets", "Sheet", "spreadsheet"],
  ["png", "images", "PNG", "image"],
  ["jpg jpeg", "images", "JPEG", "image"],
  ["gif", "images", "GIF", "image"],
  ["webp", "images", "WebP", "image"],
  ["heic", "images", "HEIC", "image"],
  ["svg", "images", "SVG", "image"],
];

const BY_EXTENSION = new Map(
  KINDS.flatMap(([endings, group, type, icon]) =>
    endings.split(" ").map((ending) => [ending, { group, type, icon }] as const),
  ),
);

export const kindOf = (path: string) => BY_EXTENSION.get(extension(path));

/** In a folder of code, a page or an icon is usually source. It counts only when this chat made it. */
export const isCreatedOnly = (path: string) => ["html", "htm", "svg"].includes(extension(path));
