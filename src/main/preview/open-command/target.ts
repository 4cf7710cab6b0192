/** What of a word in an agent's shell the preview can show: a web page, or a file of a kind that it reads. */
import { statSync } from "node:fs";
import { resolve } from "node:path";
import { fileURLToPath, pathToFileURL } from "node:url";
import { kindForPath } from "../../../common/rules/preview/file-kinds.ts";
import { isWebUrl, parseUrl } from "../../../common/rules/url.ts";

export type PreviewTarget = { url: string } | { path: string };

/** Undefined for whatever is the system's to open, such as a folder, an archive or a mistyped name. */
export function previewTarget(word: string, cwd: string): PreviewTarget | undefined {
  if (isWebUrl(parseUrl(word))) return { url: word };
  const file = localFile(word, cwd);
  if (!file) return undefined;
  const kind = kindForPath(file.path);
  if (kind === "html") return { url: pathToFileURL(file.path).href + file.suffix };
  return kind === "unsupported" ? undefined : { path: file.path };
}

/** `suffix` is what a file's address has behind its path. */
function localFile(word: string, cwd: string): { path: string; suffix: string } | undefined {
  if (!word) return undefined;
  const isAddress = /^file:/i.test(word);
  // "C:\" is what a shell on Windows writes.
  const hasScheme = /^[a-z][a-z\d+.-]*:/i.test(word) && !/^[a-z]:[\\/]/i.test(word);
  if (hasScheme && !isAddress) return undefined;
  try {
    const url = isAddress ? new URL(word) : undefined;
    if (url?.host) return undefined;
    const path = url ? fileURLToPath(url) : resolve(cwd, word);
    return statSync(path).isFile() ? { path, suffix: url ? url.search + url.hash : "" } : undefined;
  } catch {
    return undefined;
  }
}
