/** Puts what the user selects in a tab's page on the clipboard, while the switch for that is on. */

import { zpAgent } from "../../../common/contract/agents.ts";
import type { Point } from "../../../common/contract/records/geometry.ts";
import type { ViewInput } from "../../../common/contract/records/web-view.ts";
import {
  copyableSelection,
  isSelectionKey,
  isSelectionMouseUp,
} from "../../../common/rules/preview/selection.ts";
import type { CancelTimer } from "../../base/clock.ts";
import type { Host } from "../../base/host.ts";
import type { Tab } from "./tab.ts";

/** The page needs a moment to finish the selection. */
const SETTLE_MS = 60;
const PDF_COPY_MS = 400;

export function createCopyOnSelect({ clock, settings, desktop, pages }: Host) {
  let pressedAt: Point | null = null;
  let cancel: CancelTimer | undefined;
  let pdfCopy: { tab: Tab; until: number } | null = null;

  const confirm = ({ id }: Tab) => pages.push(zpAgent.members.onPreviewCopied, { id });

  function endsSelection(tab: Tab, input: ViewInput): boolean {
    if (input.type === "mousedown") pressedAt = input;
    if (input.type === "keyup") return isSelectionKey(input);
    // A web page tells whether its selection is new. The PDF viewer can't be asked, so the gesture has to tell.
    return input.type === "mouseup" && (tab.kind === "browser" || isSelectionMouseUp(pressedAt, input));
  }

  async function copy(tab: Tab): Promise<void> {
    if (!settings.isOn("agentSelectionCopy")) return;
    if (tab.kind === "pdf") {
      pdfCopy = { tab, until: clock.now() + PDF_COPY_MS };
      return tab.view.input({ type: "command", command: "copy" });
    }
    const text = copyableSelection(await tab.view.takeSelection());
    if (!text) return;
    await desktop.clipboard.writeText(text);
    confirm(tab);
  }

  return {
    follow(tab: Tab, input: ViewInput): void {
      if (!endsSelection(tab, input)) return;
      cancel?.();
      cancel = clock.after(SETTLE_MS, () => copy(tab).catch(() => {}));
    },
    /** The PDF viewer copies nothing when nothing is selected, so only this shows that there was a selection. */
    pageCopied(tab: Tab): void {
      if (pdfCopy?.tab === tab && clock.now() <= pdfCopy.until) confirm(tab);
      pdfCopy = null;
    },
  };
}
