import { fenceAfter } from "../../../../../common/rules/answers/code-fences.ts";
import { looksLikePath } from "../../../../../common/rules/answers/file-names.ts";
import { diagramDrawingNode } from "../drawings/diagram-placeholder.ts";
import { type Block, endOfRun } from "./block.ts";
import { choicesNode } from "./choices.ts";
import { codeBlockNode } from "./code-block.ts";
import { pathBlock } from "./file-links.ts";
import { type DrawFence, lazyFence } from "./lazy-fence.ts";
import { indentOf, isFence, outdent } from "./line-kinds.ts";

interface Fence {
  draw: DrawFence;
  /** Draws the fence while it isn't closed. If this is missing or returns null, its code is shown. */
  open?(data: string, streaming: boolean): HTMLElement | null;
}

const chart = lazyFence("chart", async () => (await import("../drawings/chart-card.ts")).chartBlockNode);
const diagram = lazyFence(
  "diagram",
  async () => (await import("../drawings/diagram-card.ts")).diagramBlockNode,
);

/**
 * The fences that hold the data for something other than code, by their word in lower case. A drawing that changes by
 * itself has its data in `data-source`, and an answer that still arrives then leaves its inside alone.
 */
const FENCES = new Map<string, Fence>([
  ["choices", { draw: choicesNode, open: choicesNode }],
  [
    "chart",
    {
      draw: chart,
      open() {
        chart.prepare();
        return null;
      },
    },
  ],
  [
    "diagram",
    {
      draw: diagram,
      open(data, streaming) {
        diagram.prepare();
        return streaming ? diagramDrawingNode(data) : null;
      },
    },
  ],
]);

export function readFence(lines: string[], at: number, streaming: boolean): Block {
  const { language, body, closed, end } = scanFence(lines, at);
  const code = body.join("\n");
  if (closed) return { node: fenceNode(code, language), end };
  const drawn = FENCES.get(language.toLowerCase())?.open?.(code, streaming);
  return { node: drawn ?? codeBlockNode(code, language, streaming), end };
}

/** A whole fence: what its data stands for, a file's path, or code. */
export function fenceNode(code: string, language: string): HTMLElement {
  const drawn = FENCES.get(language.toLowerCase())?.draw(code);
  const isPath = !code.includes("\n") && looksLikePath(code);
  return drawn ?? (isPath ? pathBlock(code.trim()) : codeBlockNode(code, language));
}

/** Half a list of replies is nothing to choose from, so it waits until it is closed. */
export function isUnfinishedData(lines: string[], at: number): boolean {
  if (!isFence(lines[at]!)) return false;
  const { language, closed } = scanFence(lines, at);
  return !closed && language.toLowerCase() === "choices";
}

/** The block that the line at `at` opens. One that is never closed runs to the end. */
export function scanFence(lines: string[], at: number) {
  const opener = lines[at]!;
  const fence = fenceAfter("", opener);
  const closer = endOfRun(lines, at + 1, (line) => fenceAfter(fence, line) !== "");
  const closed = closer < lines.length;
  const body = lines.slice(at + 1, closer).map((line) => outdent(line, indentOf(fence)));
  // A closing fence that is half written would add a row, only to take it away again.
  if (!closed && /^\s*`*$/.test(body.at(-1) ?? "")) body.pop();
  return { language: opener.slice(fence.length).trim(), body, closed, end: closed ? closer + 1 : closer };
}
