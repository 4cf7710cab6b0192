/** A Word file, page by page, with its own styles kept apart from the app's. */

import { documentLinkTarget } from "../../../../common/rules/preview/address.ts";
import { DAMAGED_DOCUMENT } from "../../../../common/rules/preview/file-kinds.ts";
import { documentFitScale } from "../../../../common/rules/preview/sizes.ts";
import { h } from "../../../design/elements.ts";
import { sizeLabel } from "../../../shared/formats.ts";
import { answerOf } from "../../../shared/main-answers.ts";
import { flashNote } from "../model/notes.ts";
import { previewColumn } from "../model/preview/column.ts";
import { failure } from "../model/preview/controls.ts";
import type { TabView } from "../model/preview/tabs.ts";
import { fileKind, metaLine, type OpenFile, scrollArea } from "./file-tab.ts";

const GUTTER = 16;
/** An opening bracket, unless it belongs to a function of CSS that can fetch nothing. */
const UNKNOWN_BRACKET = /(?<!var|calc|counter|rgba?|rotate|scale|rect|:not|url(?=\("?data:))\(/g;
/** Word's bullets are signs of its own fonts, Symbol and Wingdings. Linux has none of these, and would draw boxes. */
const FONT_SIGNS = /[\uE000-\uF8FF]/g;
/**
 * They stand after the renderer's own rules, and so win over them. The page's size and margins are Word's own, for a file
 * that names none. Those of any other file stand in the page's element.
 */
const PAGE_RULES = `
  :host { all: initial; display: block; color-scheme: light; user-select: text; }
  .docx-wrapper { padding: ${GUTTER}px ${GUTTER}px 0; background: none; }
  .docx-wrapper > section.docx { margin-bottom: ${GUTTER}px; box-shadow: 0 1px 4px rgb(0 0 0 / 35%); }
  .docx-wrapper > section.docx { width: 8.5in; min-height: 11in; padding: 1in; }
  [role="link"] { cursor: pointer; }`;

export const documentTab = fileKind({
  draw: pagesOf,
  drawing: ({ tab }) => ({ title: "Drawing document", text: tab.label }),
});

async function pagesOf({ tab, file }: OpenFile): Promise<TabView> {
  const { bytes, size } = file;
  file.bytes = undefined;
  const failed = (text: string) => ({ body: failure(tab, "Document could not be shown", text) });
  const renderer = await import("docx-preview").catch(() => null);
  if (!renderer) return failed("The Word reader could not be loaded. Restart Tamsel and try again.");
  const [host, styles, pages] = [h("div"), h("div"), h("div")];
  try {
    // An embedded HTML part would be a page inside the page.
    const options = { ignoreFonts: true, renderAltChunks: false, renderComments: false, useBase64URL: true };
    await renderer.renderAsync(bytes, pages, styles, options);
  } catch {
    return failed(DAMAGED_DOCUMENT);
  }
  for (const drawn of [styles, pages]) tameStyles(drawn);
  for (const table of pages.querySelectorAll("table")) markParts(table);
  const root = host.attachShadow({ mode: "open" });
  root.append(styles, pages, h("style", {}, PAGE_RULES));
  for (const link of pages.querySelectorAll("a")) tameLink(link, root);

  const area = scrollArea(tab.label, h("div", { class: "agent-viewer-document" }, host));
  let pageWidth = 0;
  new ResizeObserver(() => {
    pageWidth ||= Math.max(0, ...[...pages.querySelectorAll("section")].map((page) => page.offsetWidth));
    if (pageWidth && area.clientWidth)
      pages.style.zoom = String(documentFitScale(pageWidth + 2 * GUTTER, area.clientWidth));
  }).observe(area);
  return { body: area, meta: metaLine(sizeLabel(size), "Word") };
}

/**
 * The renderer copies names and values from the file into CSS as they stand, so a file could have a picture fetched
 * from anywhere. An escaped bracket reads the same inside a string, and outside of one it calls nothing.
 */
function tameStyles(drawn: HTMLElement): void {
  const tame = (css: string) => css.replaceAll(UNKNOWN_BRACKET, "\\28 ").replaceAll(FONT_SIGNS, "•");
  for (const sheet of drawn.querySelectorAll("style")) sheet.textContent = tame(sheet.textContent);
  for (const name of ["style", "fill", "stroke"])
    for (const node of drawn.querySelectorAll(`[${name}*="("]`))
      node.setAttribute(name, tame(node.getAttribute(name)!));
}

/**
 * A table's style can set its first row, its first column and every second row apart. Word notes at each of them what it
 * is, and the renderer goes by these notes. Other programs leave them out.
 */
function markParts({ classList, rows }: HTMLTableElement): void {
  if ([...rows].some((row) => row.className)) return;
  const heads = Number(classList.contains("first-row"));
  for (const [at, row] of [...rows].entries()) {
    if (at < heads) row.className = "first-row";
    else if (!classList.contains("no-hband")) row.className = (at - heads) % 2 ? "even-row" : "odd-row";
    if (classList.contains("first-col")) row.cells[0]?.classList.add("first-col");
  }
}

/** Every link loses its address, which would lead the whole window away. Bookmarks, web pages and mail still work. */
function tameLink(link: HTMLAnchorElement, root: ShadowRoot): void {
  const target = documentLinkTarget(link.getAttribute("href"));
  link.removeAttribute("href");
  if (target.type === "none") return;
  Object.assign(link, { role: "link", tabIndex: 0, title: target.type === "bookmark" ? "" : target.url });
  link.addEventListener("click", follow);
  link.addEventListener("keydown", ({ key }) => key === "Enter" && follow());

  async function follow(): Promise<void> {
    if (target.type === "bookmark") root.getElementById(target.name)?.scrollIntoView();
    else if (target.type === "web") (await previewColumn()).openUrl(target.url);
    else if (target.type === "mail") {
      const answer = await answerOf(window.zpAgent.openUrl(target.url));
      if (!answer.ok) flashNote(answer.error || "Could not open that link", "error");
    }
  }
}
