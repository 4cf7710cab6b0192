import { fenceAfter } from "../../../../rules/answers/code-fences.ts";
import { type Block, endOfRun } from "./block.ts";
import { choicesNode } from "./choices.ts";
import { codeBlockNode } from "./code-block.ts";
import type { DrawFence } from "./lazy-fence.ts";
import { indentOf, isFence, outdent } from "./line-kinds.ts";

/**
 * The fences that hold the data for something other than code, by their word in lower case. One whose drawing is large
 * loads on first use: `["chart", lazyFence("chart", async () => (await import("./chart.ts")).chartNode)]`.
 */
const FENCES = new Map<string, DrawFence>([["choices", choicesNode]]);

export function readFence(lines: string[], at: number): Block {
  const { language, body, end } = scanFence(lines, at);
  const code = body.join("\n");
  return { node: FENCES.get(language.toLowerCase())?.(code) ?? codeBlockNode(code, language), end };
}

/** Half of the data behind a drawing is nothing to show, so such a fence waits until it is closed. */
export function isUnfinishedData(lines: string[], at: number): boolean {
  if (!isFence(lines[at]!)) return false;
  const { language, closed } = scanFence(lines, at);
  return !closed && FENCES.has(language.toLowerCase());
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
