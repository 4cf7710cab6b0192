import { fenceAfter, fenceRun } from "../../../../rules/code-fences.ts";
import { type Block, endOfRun } from "./block.ts";
import { codeBlockNode } from "./code-block.ts";
import { indentOf, outdent } from "./line-tests.ts";

export function readFence(lines: string[], at: number): Block {
  const { language, body, end } = scanFence(lines[at]!, lines, at + 1);
  return { node: codeBlockNode(body.join("\n"), language), end };
}

/** The block that `opener` begins, with its body from `start` on. One that is never closed runs to the end. */
export function scanFence(opener: string, lines: string[], start: number) {
  const indent = indentOf(opener);
  const fence = fenceRun(opener.slice(indent));
  const closer = endOfRun(lines, start, (line) => fenceAfter(fence, outdent(line, indent)) !== "");
  const body = lines.slice(start, closer).map((line) => outdent(line, indent));
  // A closing fence that is half written would add a row, only to take it away again.
  if (closer === lines.length && /^\s*`*$/.test(body.at(-1) ?? "")) body.pop();
  return {
    language: opener.slice(indent + fence.length).trim(),
    body,
    end: Math.min(closer + 1, lines.length),
  };
}
