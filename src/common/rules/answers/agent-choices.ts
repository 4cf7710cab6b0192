/** An answer may offer replies in a "choices" fence, which the chat draws as buttons. */

import { shortened } from "../chats/answer-lines.ts";
import { fieldsOf, listOf, parseJson, textOf } from "../loose-json.ts";
import { fenceAfter } from "./code-fences.ts";

export interface ChoiceOption {
  title: string;
  detail: string;
  recommended?: true;
}

export const CHOICES_INSTRUCTIONS = `

Tamsel choices:
When you end on a question with a few clear answers, put the question on its own last line, then a fenced code block with language choices: a JSON list of 2 to 4 options, each with "title" (under 8 words, the reply in the user's own words) and "detail" (one sentence). At most one has "recommended": true, and that one comes first. Tamsel draws them as buttons.
`;

const MAX_CHOICES = 6;
/** Each entry that is no JSON costs an exception, and a text of nothing but braces would stall the page. */
const MOST_ENTRIES_TRIED = 100;
const OPENER = /^\s*`{3,}\s*choices\s*$/i;

/** The options in a fence's body. Null when it has none, and is ordinary code. */
export function parseChoices(source: string): ChoiceOption[] | null {
  // Agents leave a comma after the last entry or forget the closing bracket, so then each entry is read alone.
  const raw =
    parseJson(source) ??
    source
      .match(/\{[^{}]*/g)
      ?.slice(0, MOST_ENTRIES_TRIED)
      .map((entry) => parseJson(`${entry.replace(/,\s*$/, "")}}`));
  return cleanChoices(raw);
}

/** The options of a list, however its writer worded them. Null when none is left. */
export function cleanChoices(raw: unknown): ChoiceOption[] | null {
  const entries = Array.isArray(raw) ? raw : listOf(fieldsOf(raw).choices ?? fieldsOf(raw).options);
  const options: ChoiceOption[] = [];
  for (const entry of entries) {
    if (options.length === MAX_CHOICES) break;
    const fields = typeof entry === "string" ? { title: entry } : fieldsOf(entry);
    const title = cleaned(fields.title || fields.label, 120);
    if (!title || options.some((taken) => taken.title.toLowerCase() === title.toLowerCase())) continue;
    const detail = cleaned(fields.detail || fields.description || fields.subtext || fields.sub, 240);
    const recommended = fields.recommended === true && !options.some((taken) => taken.recommended);
    options.push({ title, detail, ...(recommended && { recommended }) });
  }
  return options.length > 0 ? options : null;
}

export function choicesFence(options: ChoiceOption[]): string {
  return `\`\`\`choices\n${JSON.stringify(options)}\n\`\`\``;
}

/** For a text that is read and not clicked: each choices fence becomes a numbered list. */
export function rewriteChoices(text: string): string {
  return replaceChoices(text, (options) => options.map(listLine));
}

export function withoutChoices(text: string): string {
  return replaceChoices(text, () => []);
}

export function choicesIn(text: string): ChoiceOption[] {
  const found: ChoiceOption[] = [];
  replaceChoices(text, (options) => {
    found.push(...options);
    return [];
  });
  return found;
}

export function hasChoices(text: string): boolean {
  return withoutChoices(text) !== rewriteChoices(text);
}

/** Blank lines are squeezed only around a fence that was replaced, so that code stays as it was written. */
function replaceChoices(text: string, replace: (options: ChoiceOption[]) => string[]): string {
  if (!/```\s*choices/i.test(text)) return text;
  const lines = text.split("\n");
  const written: string[] = [];
  for (let at = 0; at < lines.length; at++) {
    const first = lines[at]!;
    const fence = fenceAfter("", first);
    let end = fence ? at + 1 : at;
    while (fence && end < lines.length && fenceAfter(fence, lines[end]!)) end++;
    const options = OPENER.test(first) ? parseChoices(lines.slice(at + 1, end).join("\n")) : null;
    if (options) {
      while (written.at(-1) === "" && written.at(-2) === "") written.pop();
      written.push(...replace(options));
      while (lines[end + 1] === "" && (written.at(-1) === "" || lines[end + 2] === "")) end++;
    } else written.push(lines.slice(at, end + 1).join("\n"));
    at = end;
  }
  return written.join("\n").trim();
}

function listLine({ title, detail, recommended }: ChoiceOption, index: number): string {
  return `${index + 1}. ${title}${recommended ? " (recommended)" : ""}${detail && `: ${detail}`}`;
}

function cleaned(value: unknown, limit: number): string {
  return shortened(
    textOf(value)
      .replaceAll(/\*\*|`/g, "")
      .replaceAll(/\s+/g, " ")
      .trim(),
    limit,
  );
}
