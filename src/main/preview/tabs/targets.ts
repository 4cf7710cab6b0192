/** The checks of what the app itself loads into a tab. */
import { accessSync, constants, statSync } from "node:fs";
import { resolve } from "node:path";
import { fileURLToPath, pathToFileURL } from "node:url";
import type { NativeTab } from "../../../common/contract/records/preview.ts";
import { textOf } from "../../../common/rules/loose-json.ts";
import { type AddressCheck, normalizeBrowserAddress } from "../../../common/rules/preview/address.ts";
import { kindForPath } from "../../../common/rules/preview/file-kinds.ts";
import { mayLookUp, ON_OTHER_SHARE } from "../../base/files/network-paths.ts";

const LARGEST_LOCAL_PAGE = 6 * 1024 * 1024;

/** Null for an empty tab. */
export function checkTabTarget(asked: NativeTab): AddressCheck | null {
  if (asked.kind === "pdf") return checkPdfTarget(textOf(asked.path));
  return asked.url ? checkAgentBrowserTarget(asked.url) : null;
}

export function checkAgentBrowserTarget(raw: unknown): AddressCheck {
  const checked = normalizeBrowserAddress(raw);
  if (!checked.ok || !checked.url.startsWith("file:")) return checked;
  try {
    const file = fileURLToPath(checked.url);
    accessSync(file, constants.R_OK);
    const facts = statSync(file);
    if (!facts.isFile()) return { ok: false, error: "That local page is not a file." };
    if (facts.size > LARGEST_LOCAL_PAGE)
      return { ok: false, error: "That local page is over the 6 MB preview limit." };
    return checked;
  } catch {
    return { ok: false, error: "That local page no longer exists or cannot be read." };
  }
}

function checkPdfTarget(path: string): AddressCheck {
  const file = resolve(path);
  if (kindForPath(file) !== "pdf") return { ok: false, error: "That is not a PDF file." };
  if (!mayLookUp(path)) return { ok: false, error: ON_OTHER_SHARE };
  try {
    if (!statSync(file).isFile()) return { ok: false, error: "That PDF is not a file." };
    // The viewer's list of pages would take half of a column's width.
    return { ok: true, url: `${pathToFileURL(file)}#navpanes=0` };
  } catch {
    return { ok: false, error: "That PDF no longer exists." };
  }
}
