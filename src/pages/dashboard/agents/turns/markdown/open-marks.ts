import { fenceAfter } from "../../../../../common/rules/answers/code-fences.ts";

const CODE_SPAN = /`[^`]+`/g;
const BOLD = /\*\*.+?\*\*/g;

/** Only at the start of a word: within one, asterisks are a power or a pattern of files. Chinese has no blanks there. */
const OPEN_BOLD = /(?<![^\s([\u3000-\u9fff\uff00-\uffef])\*\*[^\s*]/;
const BARE_OPENER = /(?<![^\s([\u3000-\u9fff\uff00-\uffef])\*{1,2}$/;
const QUOTED_FENCE = /^ *>[ >]*```/m;

/**
 * A text that is still arriving, with the bold or the code span that its last line leaves open closed for now. Else
 * the opening mark would show, and go again a few words later.
 */
export function closeOpenMarks(text: string): string {
  const start = text.lastIndexOf("\n") + 1;
  const line = text.slice(start);
  if (!/[*`]/.test(line) || mayBeCode(text, line)) return text;
  return text.slice(0, start) + closeBold(closeCodeSpan(line));
}

function mayBeCode(text: string, lastLine: string): boolean {
  if (lastLine.includes("```") || (/^\s*>/.test(lastLine) && QUOTED_FENCE.test(text))) return true;
  return text.split("\n").reduce(fenceAfter, "") !== "";
}

function closeCodeSpan(line: string): string {
  if (!masked(line, CODE_SPAN).includes("`")) return line;
  return masked(line, CODE_SPAN).endsWith("`") ? line.replace(/`{1,2}$/, "") : `${line}\``;
}

function closeBold(line: string): string {
  const rest = masked(masked(line, CODE_SPAN), BOLD);
  // The first asterisk of the closing pair may be there already.
  if (OPEN_BOLD.test(rest)) return `${line.trimEnd().replace(/\*$/, "")}**`;
  return line.replace(BARE_OPENER, "");
}

function masked(line: string, closedForm: RegExp): string {
  return line.replaceAll(closedForm, (form) => "x".repeat(form.length));
}
