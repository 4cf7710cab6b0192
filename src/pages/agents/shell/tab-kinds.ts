/** The kinds of tabs that the preview column shows. The code of each is read when its first tab is drawn. */
import type { TabKindRow } from "../model/preview/tabs.ts";

const plain = () => import("../preview/tabs/plain-kinds.ts");

export const TAB_KINDS: Record<string, TabKindRow> = {
  browser: {
    icon: "globe",
    files: ["html"],
    load: async () => (await import("../preview/web/web-tab.ts")).createWebKind(),
  },
  pdf: { icon: "file", files: ["pdf"], load: async () => (await plain()).pdfTab },
  file: { icon: "file", load: async () => (await plain()).fileWithoutViewer },
  custom: { icon: "file", load: async () => (await plain()).customTab },
};
