/** The kinds of tabs that have next to nothing of their own to draw. */
import { here } from "../../../shared/platform-words.ts";
import type { PreviewTab, TabKind, TabStatus } from "../../model/preview/tabs.ts";
import { reveal } from "./file-tabs.ts";

export const pdfTab: TabKind = {
  open(tab) {
    // `retry` copies `hasPage` each time the tab is opened.
    tab.retry = tab.hasPage;
  },
  // An error wins over the page: while `tab.error` is set, the card with its text is shown
  // instead.
  view: (tab) => ({
    body: tab.error ? failure(tab, "PDF could not be loaded", tab.error) : "page",
    meta: "PDF",
  }),
};

export const fileWithoutViewer: TabKind = {
  // Both cases end in an error card with the same button; `missing` only picks the wording.
  view: (tab) => ({
    body: tab.missing
      ? failure(tab, "File is missing", "It may have been moved or deleted.")
      : failure(tab, "No preview for this file type", here("Find the file in Finder instead.")),
  }),
};

export const customTab: TabKind = {
  // A tab of this kind must bring its own `render`, or drawing it throws.
  view: (tab) => ({ body: tab.render!(), toolbar: tab.hideToolbar ? new Text() : undefined }),
};

/**
 * The path is taken when the card is made, so the button keeps revealing that one.
 */
function failure({ path = "" }: PreviewTab, title: string, text: string): TabStatus {
  return {
    kind: "error",
    title,
    text,
    action: { label: here("Show in Finder"), run: () => void reveal(path) },
  };
}
