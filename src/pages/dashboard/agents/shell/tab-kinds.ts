/** The kinds of tabs that the preview column shows. The code of each is read when its first tab is drawn. */
import type { TabKindRow } from "../model/preview/tabs.ts";

/**
 * The last two kinds come from one module. A second import of it gives the module that is already
 * loaded.
 */
const plain = () => import("../preview/tabs/plain-kinds.ts");

/**
 * The key is the kind's name, and files lists the sorts of file that open in it. The kinds file
 * and custom list none, so they can't be found by a sort of file. Each import stands inside load,
 * so drawing an icon reads no viewer's code.
 */
export const TAB_KINDS: Record<string, TabKindRow> = {
  browser: {
    icon: "globe",
    files: ["html"],
    // The other rows hand out an object that their module holds. This one calls a function, which
    // runs again at each load.
    load: async () => (await import("../preview/web/web-tab.ts")).createWebKind(),
  },
  pdf: { icon: "file", files: ["pdf"], load: async () => (await import("../viewers/pdf.ts")).pdfTab },
  source: {
    icon: "file",
    files: ["code", "text"],
    load: async () => (await import("../viewers/source.ts")).sourceTab,
  },
  markdown: {
    icon: "note",
    files: ["markdown"],
    load: async () => (await import("../viewers/markdown.ts")).markdownTab,
  },
  image: {
    icon: "image",
    files: ["image"],
    load: async () => (await import("../viewers/image.ts")).imageTab,
  },
  csv: { icon: "table", files: ["csv"], load: async () => (await import("../viewers/csv.ts")).csvTab },
  workbook: {
    icon: "table",
    files: ["spreadsheet"],
    load: async () => (await import("../viewers/workbook.ts")).workbookTab,
  },
  document: {
    icon: "note",
    files: ["document"],
    load: async () => (await import("../viewers/document.ts")).documentTab,
  },
  slides: {
    icon: "window",
    files: ["slides"],
    load: async () => (await import("../viewers/slides.ts")).slidesTab,
  },
  file: { icon: "file", load: async () => (await plain()).fileWithoutViewer },
  custom: { icon: "file", load: async () => (await plain()).customTab },
};
