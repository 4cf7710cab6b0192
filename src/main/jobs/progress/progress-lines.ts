/** How a job's output becomes one line that says how far it has got. */

import { stripVTControlCharacters } from "node:util";
import { oneLine } from "../../../common/rules/one-line.ts";

const MAX_LINE_CHARS = 160;
const PROMPT_TAIL_CHARS = 4096;
const PROMPT_COMMAND_CHARS = 500;
/** A number that goes on like this is a count, and no identifier. */
const NOT_A_COUNT = String.raw`(?!\s*(?:/|of\b|out of\b))`;
const RECORD_ID = new RegExp(
  String.raw`\b((?:merchant|customer|account|user|transaction|record|order)(?: id| number)?) *[:#=]? *\d[\w-]*\b${NOT_A_COUNT}`,
  "gi",
);
const GROUP_NUMBER = new RegExp(String.raw`\bgroup *\d+\b${NOT_A_COUNT}`, "gi");

/** A progress bar that is redrawn gives its last frame. */
export function outputLines(output: string): string[] {
  return stripVTControlCharacters(output)
    .split("\n")
    .flatMap(
      (line) =>
        line
          .split("\r")
          .findLast((frame) => frame.trim())
          ?.trim() ?? [],
    );
}

export function readsAsProgress(line: string): boolean {
  const counts = [...line.matchAll(/(?<![\d,/])(\d[\d,]*) *(?:\/|out of|of) *(\d[\d,]*)(?![\d/])/gi)];
  const shares = [...line.matchAll(/(?<![\d.])(\d{1,3}(?:\.\d+)?) ?%/g)];
  return (
    counts.some(([, done, total]) => plain(total!) > 0 && plain(done!) <= plain(total!)) ||
    shares.some(([, percent]) => Number(percent) <= 100)
  );
}

export function clipped(text: string, limit = MAX_LINE_CHARS): string {
  const line = oneLine(text);
  return line.length > limit ? `${line.slice(0, limit - 1).trimEnd()}…` : line;
}

export function summaryPrompt(command: string, tail: string): string {
  return `A command is running in the background. Say in one short line how far it has got, for someone glancing at it.

Rules:
- One line of at most 15 words, no quotes, and no lead-in such as "The job is".
- Copy numbers only from the output below. You see only its end, so never count lines, items or batches, and never work out percentages, totals or finish times. Wrong: "4 batches fetched", from counting four lines. Right: "Latest batch: 250 rows", when the output printed 250.
- Prefer the latest explicit overall completed/total count over a single batch result.
- Leave out record IDs, cursor values, job keys and other internal identifiers, unless they identify an error.
- A batch count is not an overall count: call it "latest batch", never "so far".
- If the output shows an error, a failure or a retry, say that first.
- If you cannot tell how far it has got, say what it is doing now in plain words, implying no total and no time of arrival.
- Do not run any tools.

Command:
${clipped(summaryInput(command), PROMPT_COMMAND_CHARS)}

Last output:
${summaryInput(tail.slice(-PROMPT_TAIL_CHARS))}`;
}

/**
 * The output for a summary, without identifiers, which a model would repeat as if they were progress. Output
 * with an error keeps them, since they tell the errors apart.
 */
export function summaryInput(text: string): string {
  if (/\b(error|failed|failure|retrying)\b/i.test(text.replace(/no errors?/gi, ""))) return text;
  return text
    .replace(RECORD_ID, "$1")
    .replace(/\b(cursor|offset|after) *[:#=]? *\d{5,}\b/gi, "")
    .replace(GROUP_NUMBER, "")
    .replace(/[ \t]+/g, " ");
}

export function cleanSummary(answer: string): string {
  const line = answer.trim().split("\n")[0]!.trim();
  return clipped(
    line
      .replace(/^[-*•]\s*/, "")
      .replace(/^(progress|status|summary)\s*:\s*/i, "")
      .replace(/^["'`]+|["'`]+$/g, "")
      .replace(/\s*[–—]\s*/g, ", "),
  );
}

/** Whether the output has all numbers of a summary. The user would take a made-up one for the job's. */
export function groundedIn(summary: string, source: string): boolean {
  const numbersIn = (text: string) => (text.match(/\d[\d,]*(?:\.\d+)?/g) ?? []).map(plain);
  const printed = new Set(numbersIn(source));
  return numbersIn(summary).every((number) => printed.has(number));
}

function plain(number: string): number {
  return Number(number.replaceAll(",", ""));
}
