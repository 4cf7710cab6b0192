import { h } from "../../../../design/elements.ts";
import { type ChoiceOption, parseChoices } from "../../../../rules/answers/agent-choices.ts";
import { fenceAfter } from "../../../../rules/answers/code-fences.ts";
import { type Block, endOfRun } from "./block.ts";
import { codeBlockNode } from "./code-block.ts";
import { indentOf, isFence, outdent } from "./line-tests.ts";

const CHOICES = /^choices$/i;

export function readFence(lines: string[], at: number): Block {
  const { language, body, end } = scanFence(lines, at);
  const code = body.join("\n");
  const options = CHOICES.test(language) && parseChoices(code);
  return { node: options ? choicesNode(options) : codeBlockNode(code, language), end };
}

/** Until it is closed, such a block is only the data behind the options. */
export function isUnfinishedChoices(lines: string[], at: number): boolean {
  if (!isFence(lines[at]!)) return false;
  const { language, closed } = scanFence(lines, at);
  return !closed && CHOICES.test(language);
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

/** The replies an agent offers, numbered so that the person can answer with one. */
function choicesNode(options: ChoiceOption[]): HTMLElement {
  const items = options.map(({ title, detail, recommended }) =>
    h(
      "li",
      {},
      h("strong", {}, title),
      `${recommended ? " (recommended)" : ""}${detail && `: ${detail}`}` || null,
    ),
  );
  return h("ol", { class: "agent-choices" }, ...items);
}
