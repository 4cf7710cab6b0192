/** A PDF, in the page that the main process holds for its tab. */
import type { PreviewFile } from "../../../../common/contract/records/preview.ts";
import { sizeLabel } from "../../../shared/formats.ts";
import { failure } from "../model/preview/controls.ts";
import type { PreviewTab, TabKind } from "../model/preview/tabs.ts";
import { fileKind, metaLine } from "./file-tab.ts";

/** What each tab's page has loaded. A file that is as it was stays open where the reader left it. */
const loaded = new WeakMap<PreviewTab, string>();
const versionOf = ({ size, mtimeMs }: PreviewFile) => `${size}:${mtimeMs}`;

export const pdfTab = tellingFailure(
  "PDF could not be loaded",
  fileKind({
    draw({ tab, file }) {
      if (file.missing)
        return { body: failure(tab, "File is missing", "It may have been moved or deleted.") };
      if (tab.hasPage && loaded.get(tab) !== versionOf(file)) tab.retry = true;
      loaded.set(tab, versionOf(file));
      return { body: "page", meta: metaLine(sizeLabel(file.size), "PDF") };
    },
  }),
);

/** Has a kind of tab say so when its page could not be loaded. */
export function tellingFailure(title: string, kind: TabKind): TabKind {
  return {
    ...kind,
    view: (tab) => (tab.error ? { body: failure(tab, title, tab.error) } : kind.view(tab)),
  };
}
