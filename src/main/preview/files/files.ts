/** Files for the preview's viewers. The page never touches the disk, and nothing is kept between two requests. */
import { readFile, stat } from "node:fs/promises";
import { basename, dirname, isAbsolute, join, resolve } from "node:path";
import { pathToFileURL } from "node:url";
import type {
  PreviewFile,
  PreviewFileAnswer,
  PreviewFileKind,
  SlidesPdfAnswer,
} from "../../../common/contract/records/preview.ts";
import { kindForPath } from "../../../common/rules/preview/file-kinds.ts";
import { mayLookUp, ON_OTHER_SHARE } from "../../base/files/network-paths.ts";
import type { Host } from "../../base/host.ts";
import type { AgentShell } from "../../clis/index.ts";
import { type Git, isFolder } from "../../projects/index.ts";
import { decodeText } from "./decode-text.ts";
import { readAside } from "./read-aside.ts";
import { saveEdit } from "./save-edit.ts";
import { versionOf } from "./shown-file.ts";
import { createSlidesConverter } from "./slides.ts";

const MIB = 1024 * 1024;
const LIMITS_MIB: Record<PreviewFileKind, number> = {
  image: 50,
  pdf: 100,
  slides: 100,
  document: 50,
  markdown: 8,
  csv: 8,
  spreadsheet: 8,
  html: 6,
  code: 6,
  text: 6,
  unsupported: 1,
};
/** Git would only say that two versions of these differ. */
const NEVER_COMPARED: PreviewFileKind[] = ["spreadsheet", "slides", "document"];
const DIFF_TIMEOUT_MS = 7000;
const MAX_DIFF_CHARS = 3 * MIB;

export type Files = ReturnType<typeof createFiles>;

export function createFiles(
  { clock, dataDir, desktop, home, env, os }: Host,
  { shell, git }: { shell: Pick<AgentShell, "resolveExecutable">; git: Git },
) {
  const slides = createSlidesConverter({
    clock,
    home,
    env,
    os,
    cacheDir: join(dataDir, "preview-slides"),
    findProgram: (name) => shell.resolveExecutable(name),
  });

  async function read(given: string): Promise<PreviewFileAnswer> {
    if (!given.trim()) return { ok: false, error: "A file path is required." };
    if (!mayLookUp(given)) return { ok: false, error: ON_OTHER_SHARE };
    const path = resolve(given);
    // The version is noted before the read, so that a write during it counts as a newer one.
    const version = versionOf(path);
    return { ...(await readWhole(path)), version };
  }

  async function readWhole(path: string): Promise<PreviewFileAnswer> {
    const kind = kindForPath(path);
    const diff = NEVER_COMPARED.includes(kind) ? "" : await fileDiff(git, path);
    const known = { ok: true as const, path, name: basename(path), kind, diff };
    const facts = await stat(path).catch(() => null);
    if (!facts && diff) return { ...known, missing: true, size: 0, content: "" };
    if (!facts) return { ok: false, code: "missing", error: "That file no longer exists." };
    if (!facts.isFile()) return { ok: false, code: "not_file", error: "That path is not a file." };
    const { size, mtimeMs } = facts;
    if (size > LIMITS_MIB[kind] * MIB) {
      const error = `This ${Math.ceil(size / MIB)} MB file is over the ${LIMITS_MIB[kind]} MB preview limit.`;
      return { ok: false, code: "too_large", error };
    }
    return withContent({ ...known, missing: false, size, mtimeMs, fileUrl: pathToFileURL(path).href });
  }

  async function withContent(file: PreviewFile & { ok: true }): Promise<PreviewFileAnswer> {
    const { kind, path } = file;
    if (kind === "pdf" || kind === "unsupported") return file;
    if (kind === "slides") return { ...file, slidesConverter: slides.preferred() };
    // The address has the file's time in it, so that the page never shows an older version from its cache.
    if (kind === "image") return { ...file, address: `${desktop.files.allow(path)}?${file.mtimeMs}` };
    const bytes = await readFile(path).catch(() => null);
    if (!bytes) return { ok: false, error: "The file could not be read." };
    if (kind === "document") {
      const checked = await readAside("document", bytes, clock);
      return checked.ok ? { ...file, content: "", bytes: checked.bytes } : checked;
    }
    if (kind === "spreadsheet") {
      const workbook = await readAside("workbook", bytes, clock);
      return workbook.ok ? { ...file, content: "", sheets: workbook.sheets } : workbook;
    }
    const decoded = decodeText(bytes);
    if (!decoded) return { ...file, kind: "unsupported", content: "" };
    return { ...file, content: decoded.text, ...(decoded.isForeign && { notUtf8: true }) };
  }

  async function slidesPdf(path: string): Promise<SlidesPdfAnswer> {
    if (!isAbsolute(path))
      return { ok: false, code: "failed", error: "A full path to the deck is required." };
    if (kindForPath(path) !== "slides")
      return { ok: false, code: "failed", error: "That is not a PowerPoint file." };
    return slides.toPdf(path);
  }

  return { read, slidesPdf, save: saveEdit, stop: slides.stop };
}

/** A file's changes since the last commit. Empty if git has no answer, or doesn't track the file. */
async function fileDiff(git: Git, path: string): Promise<string> {
  let folder = dirname(path);
  // A deleted file's folder may have gone with it.
  while (!isFolder(folder) && folder !== dirname(folder)) folder = dirname(folder);
  // Unlike `git diff`, this command never writes the index.
  const args = ["--literal-pathspecs", "diff-index", "--patch", "--unified=3", "HEAD", "--", path];
  const diff = await git
    .output(folder, args, { timeoutMs: DIFF_TIMEOUT_MS, onlyLooks: true })
    .catch(() => "");
  return diff.length > MAX_DIFF_CHARS ? "" : diff;
}
