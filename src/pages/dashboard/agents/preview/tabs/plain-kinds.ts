/** The kinds of tabs that have next to nothing of their own to draw. */

import { here } from "../../../../shared/platform-words.ts";
import { failure } from "../../model/preview/controls.ts";
import type { TabKind } from "../../model/preview/tabs.ts";

export const fileWithoutViewer: TabKind = {
  view: (tab) => ({
    body: tab.missing
      ? failure(tab, "File is missing", "It may have been moved or deleted.")
      : failure(tab, "No preview for this file type", here("Find the file in Finder instead.")),
  }),
};

export const customTab: TabKind = {
  view: (tab) => ({ body: tab.render!(), toolbar: tab.hideToolbar ? new Text() : undefined }),
};
