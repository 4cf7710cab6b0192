/**
 * An agent's Markdown as elements. Its characters only ever become text, so nothing in it can run.
 *
 * An answer that still arrives is patched in place: a node stays while its tag and attributes do. So no handler in this
 * folder may remember the text or a neighbouring node. It reads them from the page when it is called.
 */

import { sanitizeText } from "../../../../../common/rules/answers/agent-output.ts";
import { readSourceBlock } from "../../../../../common/rules/answers/sources.ts";
import { isTableStart } from "../../../../../common/rules/answers/table-cells.ts";
import { h } from "../../../../design/elements.ts";
import { lightenText } from "../heavy-text.ts";
import { type Block, type DrawNested, endOfRun, plainBlock } from "./block.ts";
import { codeIn, colourCode } from "./code-block.ts";
import { isUnfinishedData, readFence } from "./fences.ts";
import { filePlaces, linkFileNames } from "./file-links.ts";
import { inlineMarkdown } from "./inline.ts";
import {
  isBlank,
  isFence,
  isHeadingLine,
  isListItem,
  isQuote,
  isRule,
  LEAD_LABEL,
  looksLikeArt,
  startsBlock,
} from "./line-kinds.ts";
import { readList } from "./lists.ts";
import { readQuote } from "./quotes.ts";
import { riskBox } from "./risk-box.ts";
import { sourcesRow } from "./sources-row.ts";
import { readTable } from "./tables.ts";

/** Beyond these limits text is shown as it was typed, so that no answer can stall the page. No real one comes near. */
const DEEPEST_NESTING = 12;
const MOST_CHARACTERS = 200_000;
const MOST_MARKS = 20_000;

/** Characters that may each cost an element. */
const MARK = /[\n*`~[<>|]|:\/\/|www\./gi;

const HEADINGS = ["h1", "h2", "h3"] as const;

export interface PlacedBlock {
  node: HTMLElement;
  /** The index of its first line. */
  start: number;
}

/**
 * What an agent said in a chat that works in `cwd`, with its sources in one line and links to the files that it names.
 * `streaming` says that more of the text is on its way.
 */
export function renderMarkdown(written: string, cwd: string, streaming = false): DocumentFragment {
  const text = sanitizeText(written, { streaming });
  const { body, sources } = liftSources(text, streaming);
  const nodes = [...readBlocks(body, streaming).map(({ node }) => node), ...sources];
  linkFileNames(nodes, filePlaces(cwd, text));
  const answer = document.createDocumentFragment();
  for (const node of nodes) answer.append(node);
  for (const pre of codeIn(answer)) colourCode(pre);
  return answer;
}

/** `sources` is the row, or nothing. */
export function liftSources(text: string, streaming: boolean): { body: string; sources: HTMLElement[] } {
  const block = text.length <= MOST_CHARACTERS ? readSourceBlock(text, streaming) : null;
  const row = block && sourcesRow(block.sources);
  return block && row ? { body: block.body, sources: [row] } : { body: text, sources: [] };
}

/** The blocks of a text that has been cleaned, with their code not coloured yet. */
export function readBlocks(text: string, streaming: boolean): PlacedBlock[] {
  const formatted = formattedLength(text);
  const lines = text.slice(0, formatted).split(/\r?\n/);
  const blocks = scanBlocks(lines, 0, streaming);
  if (formatted < text.length)
    blocks.push({ node: plainBlock(text.slice(formatted)), start: lines.length - 1 });
  for (const { node } of blocks) if (!node.dataset.source) lightenText(node);
  return blocks;
}

/** How much of the text, in whole lines, is within the limits. */
function formattedLength(text: string): number {
  const excess = text.length > MOST_MARKS ? text.matchAll(MARK).drop(MOST_MARKS).next().value : undefined;
  const limit = Math.min(excess?.index ?? text.length, MOST_CHARACTERS);
  return limit === text.length ? limit : text.lastIndexOf("\n", limit) + 1;
}

function scanBlocks(lines: string[], depth: number, streaming = false): PlacedBlock[] {
  const drawNested: DrawNested = (inner) =>
    depth < DEEPEST_NESTING ? fragmentOf(scanBlocks(inner, depth + 1)) : plainBlock(inner.join("\n"));
  const blocks: PlacedBlock[] = [];
  for (let start = endOfRun(lines, 0, isBlank); start < lines.length; ) {
    if (streaming && isUnfinishedData(lines, start)) break;
    const { node, end } = readBlock(lines, start, drawNested, streaming);
    blocks.push({ node, start });
    start = endOfRun(lines, end, isBlank);
  }
  return blocks;
}

function fragmentOf(blocks: PlacedBlock[]): DocumentFragment {
  const fragment = document.createDocumentFragment();
  for (const { node } of blocks) fragment.append(node);
  return fragment;
}

/** The order of these checks matters, since a line may look like the start of two kinds of block. */
function readBlock(lines: string[], at: number, drawNested: DrawNested, streaming: boolean): Block {
  const line = lines[at]!;
  if (isFence(line)) return readFence(lines, at, streaming);
  if (isTableStart(lines, at)) return readTable(lines, at);
  if (isRule(line)) return { node: h("hr"), end: at + 1 };
  if (isQuote(line)) return readQuote(lines, at, drawNested);
  if (isHeadingLine(line)) return readHeading(lines, at, drawNested);
  if (isListItem(line)) return readList(lines, at, drawNested);
  return readLeadLabel(lines, at, drawNested) ?? readParagraph(lines, at);
}

function readHeading(lines: string[], at: number, drawNested: DrawNested): Block {
  const line = lines[at]!.trim();
  const level = line.search(/[^#]|$/);
  const title = line.slice(level).replace(/\s#+$/, "").trim();
  const label = title.replaceAll(/[*_]/g, "").replace(/:\s*$/, "");
  const box = riskBox(label, lines, at + 1, drawNested);
  // A heading without words would stand as an empty entry in a screen reader's outline.
  const tag = title.trim() ? (HEADINGS[level - 1] ?? "h4") : "div";
  return box ?? { node: h(tag, {}, inlineMarkdown(title)), end: at + 1 };
}

/** A bold label on a line of its own heads a section. With words right under it, it is only a sentence's beginning. */
function readLeadLabel(lines: string[], at: number, drawNested: DrawNested): Block | null {
  const label = LEAD_LABEL.exec(lines[at]!)?.[1];
  const end = at + 1;
  if (!label || !endsParagraph(lines, end)) return null;
  const box = riskBox(label, lines, end, drawNested);
  return box ?? { node: h("h4", { class: "agent-md-lead" }, inlineMarkdown(label)), end };
}

function readParagraph(lines: string[], at: number): Block {
  const end = endOfRun(lines, at + 1, (_, index) => !endsParagraph(lines, index));
  const own = lines.slice(at, end);
  const text = own.join("\n");
  const node = looksLikeArt(own)
    ? h("pre", { class: "agent-md-art" }, text)
    : h("p", {}, inlineMarkdown(text.trim()));
  return { node, end };
}

function endsParagraph(lines: string[], index: number): boolean {
  return isBlank(lines[index] ?? "") || startsBlock(lines, index);
}
