/** The box in which the page of a web or PDF tab is shown. The page itself lives in the main process. */
import type { NativeTab } from "../../../../../common/contract/records/preview.ts";
import { h } from "../../../../design/elements.ts";
import { answerOf } from "../../../../shared/main-answers.ts";
import { createWebView } from "../../../../shared/web-view/index.ts";
import { workFolder } from "../../model/chats/place-on-screen.ts";
import { redrawPreview } from "../../model/preview/column.ts";
import type { PreviewTab } from "../../model/preview/tabs.ts";
import { places } from "./places.ts";

export function createPageBox() {
  const view = createWebView();
  const element = h("div", { id: "agentPreviewNative", hidden: true }, view.element);
  let shown: PreviewTab | null = null;

  function show(tab: PreviewTab | null): void {
    const isNew = tab !== shown;
    shown = tab;
    element.hidden = !tab;
    if (isNew) view.show(tab?.id ?? null);
    if (tab && (isNew || tab.retry || tab.navigate)) void askForPage(tab);
  }

  return { element, show, focus: () => view.focus() };
}

/** Starts the browser for a tab's page while the user still types the address. */
export function expectPage(tab: PreviewTab): void {
  if (!tab.hasPage) window.zpAgent.previewExpectPage(tab.partition || places.onScreen?.partition);
}

async function askForPage(tab: PreviewTab): Promise<void> {
  tab.partition ||= places.onScreen?.partition;
  const { id, url, pdfPath, path = "", partition, retry: reload, navigate } = tab;
  const source =
    tab.type === "pdf" || pdfPath
      ? ({ kind: "pdf", path: pdfPath ?? path } as const)
      : ({ kind: "browser", url, partition, folder: workFolder()?.cwd } as const);
  const request: NativeTab = { id, ...source, ...(reload && { reload }), ...(navigate && { navigate }) };
  Object.assign(tab, { retry: false, navigate: false, hasPage: true });
  const answer = await answerOf(window.zpAgent.previewShowNative(request));
  if (answer.ok) return;
  Object.assign(tab, { error: answer.error || "This preview could not open.", loading: false });
  redrawPreview();
}
