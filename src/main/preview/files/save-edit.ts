/** Saves an edit over the file that it was made on. A request can neither create a file nor write another kind. */
import { isUtf8 } from "node:buffer";
import { access, chmod, constants, readFile, realpath, rename, rm, stat, writeFile } from "node:fs/promises";
import { basename, dirname, isAbsolute, join } from "node:path";
import type { PreviewEdit, PreviewSaveAnswer } from "../../../common/contract/records/preview.ts";
import { textOf } from "../../../common/rules/loose-json.ts";
import { kindForPath } from "../../../common/rules/preview/file-kinds.ts";
import { NOT_UTF8 } from "../../../common/rules/preview/text-form.ts";
import { codeOf, whenFreeAside } from "../../base/files/whole-file.ts";

const MAX_BYTES = 8 * 1024 * 1024;
const TIME_TOLERANCE_MS = 1;
/** How much of a file's name is used for its temporary file, whose name must not get too long. */
const KEPT_NAME_CHARS = 60;
const WRONG_KIND = {
  csv: "Only CSV files can be saved from the table.",
  markdown: "Only Markdown files can be saved here.",
};

export async function saveEdit(kind: keyof typeof WRONG_KIND, edit: PreviewEdit): Promise<PreviewSaveAnswer> {
  const { text, base, force } = edit;
  const path = textOf(edit.path);
  if (!isAbsolute(path)) return { ok: false, error: "A full file path is required." };
  if (kindForPath(path) !== kind) return { ok: false, error: WRONG_KIND[kind] };
  if (typeof text !== "string") return { ok: false, error: "Nothing to save." };
  if (Buffer.byteLength(text) > MAX_BYTES)
    return { ok: false, error: "The edited file is over the 8 MB limit." };
  // A link is followed, never replaced.
  const real = await realpath(path).catch(() => "");
  const facts = await stat(real).catch(() => null);
  if (!facts) return { ok: false, code: "missing", error: "That file no longer exists." };
  if (!facts.isFile()) return { ok: false, error: "That path is not a file." };
  const isSame = base?.size === facts.size && Math.abs(base.mtimeMs - facts.mtimeMs) <= TIME_TOLERANCE_MS;
  if (!isSame && !force)
    return { ok: false, code: "changed", error: "The file changed on disk after you started editing." };

  const name = basename(real).slice(0, KEPT_NAME_CHARS);
  const temporary = join(dirname(real), `.${name}.tamsel-${process.pid}-${Date.now()}.tmp`);
  try {
    if (!force && !isUtf8(await readFile(real))) return { ok: false, error: NOT_UTF8 };
    // The rename would replace a file that is read-only, too.
    await access(real, constants.W_OK);
    await writeFile(temporary, text, { flag: "wx", mode: facts.mode, flush: true });
    await chmod(temporary, facts.mode);
    await whenFreeAside(() => rename(temporary, real));
    const { size, mtimeMs } = await stat(real);
    return { ok: true, size, mtimeMs };
  } catch (error) {
    await rm(temporary, { force: true }).catch(() => {});
    const isDenied = ["EACCES", "EPERM"].includes(codeOf(error));
    return {
      ok: false,
      error: isDenied ? "You do not have permission to change this file." : "The file could not be saved.",
    };
  }
}
