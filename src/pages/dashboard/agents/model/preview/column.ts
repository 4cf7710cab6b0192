/** How any room shows something in the preview column, whose code is read only when it is first asked for. */
import { redraw } from "../redraw.ts";
import type { OpenSettings, PreviewTab } from "./tabs.ts";

export const PREVIEW = Symbol("preview");

/** If something can't be opened, the user is told, and the answer is null. */
interface PreviewController {
  /** Always in a new tab. */
  openUrl(address: string): PreviewTab | null;
  /** A path as an agent printed it. A folder is shown in the file manager. */
  openPath(path: string, settings?: OpenSettings): Promise<PreviewTab | null>;
  /** A tab that its opener draws. The same id again changes that tab and brings it in front. */
  openCustom(tab: CustomTab): PreviewTab;
  newBrowser(): PreviewTab;
  navigateTab(id: string, address: string): PreviewTab | null;
  selectTab(id: string): void;
  closeTab(id: string): void;
  isShowing(id: string): boolean;
}

export interface CustomTab
  extends Pick<PreviewTab, "id" | "label" | "title" | "icon" | "global" | "hideToolbar" | "onClose"> {
  /** Returns the same node each time. The opener changes it in place. */
  render(): Node;
  /** A column that is closed opens at this share of the view's width. */
  openShare?: number;
}

let load: () => Promise<PreviewController>;

/** Callers are answered in the order of asking. */
export function previewColumn(): Promise<PreviewController> {
  return load();
}

/** Called once at start-up, with the function that loads the column's code. */
export function providePreviewColumn(loader: typeof load): void {
  load = loader;
}

export function redrawPreview(): void {
  redraw.topic(PREVIEW);
}
