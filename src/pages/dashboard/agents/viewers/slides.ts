/** A deck, shown as the PDF that a slide program makes of it. */
import type { SlidesPdfAnswer } from "../../../../common/contract/records/preview.ts";
import { sizeLabel } from "../../../shared/formats.ts";
import { failure } from "../model/preview/controls.ts";
import type { TabView } from "../model/preview/tabs.ts";
import { fileKind, metaLine, type OpenFile } from "./file-tab.ts";
import { tellingFailure } from "./pdf.ts";

const DRAWING = {
  keynote:
    "Keynote is turning the deck into pages. The first time, macOS asks whether Tamsel may use Keynote.",
  libreoffice: "LibreOffice is turning the deck into pages.",
  "": "Turning the deck into pages.",
};
const NOT_SHOWN = "Slides could not be shown";
const FAILURE_TITLES: Record<string, string> = {
  no_converter: "Slides need Keynote or LibreOffice",
  not_allowed: "Tamsel needs to use Keynote",
  timeout: "Drawing the slides took too long",
  not_a_deck: "Not a complete deck",
};

export const slidesTab = tellingFailure(
  NOT_SHOWN,
  fileKind({
    async draw(open) {
      const asked = window.zpAgent.previewSlidesPdf({ path: open.file.path });
      const answer = await asked.catch(
        () => ({ ok: false, code: "failed", error: "The slides could not be drawn." }) as const,
      );
      return slidesView(open, answer);
    },
    drawing: ({ file }) => ({ title: "Drawing slides", text: DRAWING[file.slidesConverter ?? ""] }),
  }),
);

function slidesView({ tab, file }: OpenFile, answer: SlidesPdfAnswer): TabView {
  if (answer.ok) {
    if (tab.hasPage && tab.pdfPath !== answer.pdfPath) tab.retry = true;
    tab.pdfPath = answer.pdfPath;
    return { body: "page", meta: metaLine(sizeLabel(file.size), "SLIDES") };
  }
  const body = failure(tab, FAILURE_TITLES[answer.code] ?? NOT_SHOWN, answer.error);
  if (answer.code === "not_allowed")
    body.action = {
      label: "Open Automation settings",
      run: () => void window.zpAgent.previewAutomationSettings(),
    };
  return { body };
}
