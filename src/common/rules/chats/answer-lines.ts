/** How an answer begins and ends, for lists and notices. Fenced code never counts: there the agent only shows something. */

const MAX_LINE_CHARS = 160;
/** A longer line is data, and from each "when you" in it the rest would be read again. */
const LONGEST_REQUEST = 2000;
const LETTER = /\p{L}/u;
const LETTER_OR_DIGIT = /[\p{L}\d]/u;

/** The question an answer ends on, or empty. An earlier one was answered by the text under it. */
export function trailingQuestion(answer: string): string {
  const line = plainLine(spokenLines(answer).at(-1) ?? "");
  return /[?？؟]$/.test(line) && LETTER.test(line) ? shortened(line) : "";
}

/** The first readable line, as plain words. */
export function firstSpokenLine(answer: string): string {
  for (const line of spokenLines(answer)) {
    if (/^\s*#/.test(line)) continue;
    const words = withoutMarks(plainLine(line));
    if (LETTER_OR_DIGIT.test(words)) return shortened(words);
  }
  return "";
}

/** The lines outside fences that are not blank. */
export function spokenLines(answer: string): string[] {
  let fenced = false;
  return answer.split(/\r?\n/).filter((line) => {
    if (!/^\s*(?:```|~~~)/.test(line)) return !fenced && line.trim() !== "";
    fenced = !fenced;
    return false;
  });
}

/** A line without what makes it a list item, a quote or a heading, and without emphasis at its ends. */
export function plainLine(line: string): string {
  return line
    .replace(/^\s*(?:[-*+]|\d+[.)])\s+/, "")
    .replace(/^\s*>+\s*/, "")
    .replace(/^\s*#+\s*/, "")
    .replace(/(?<![*_`~\s])[*_`~\s]+$/, "")
    .replace(/^[*_`]+/, "")
    .trim();
}

export function withoutMarks(line: string): string {
  return line
    .replaceAll(/\[([^[\]]*)\]\([^()]*\)/g, "$1")
    .replaceAll(/\*\*|__|`/g, "")
    .trim();
}

/** A heading's text, or empty for any other line. A line that is bold as a whole is a heading too. */
export function headingText(line: string): string {
  const [, marked, , bold] = /^(?:#{1,6}\s(.+)|(\*\*|__)(.+)\2:?)$/.exec(line.trim()) ?? [];
  return withoutMarks((marked ?? bold ?? "").replace(/ #+$/, ""))
    .trim()
    .replace(/:$/, "");
}

export function shortened(text: string, limit = MAX_LINE_CHARS): string {
  return text.length > limit ? `${text.slice(0, limit - 1).trimEnd()}…` : text;
}

const REQUESTS = [
  /^waiting for you\b/i,
  /^(please|now|then|next)\s+(lock|unlock|unplug|plug|reboot|restart|run|open|click|press|try|confirm|reply|send|tell|message|ping|sign|log|approve|paste|share|upload|check)\b/i,
  // With an "if" it is only an offer.
  /^(reply|send me|tell me|message me|ping me|let me know|get back to me)\b(?!.*\bif\b)/i,
  /\b(when|once|after|as soon as)\s+(you|it's|that's|this|the)\b.*\b(send|reply|message|tell|ping|let me know|say|come back|report back)\b/i,
  /\b(then|and)\s+(send me|reply|message me|ping me|tell me|let me know)\b/i,
];

/** The closing line when it asks the user something, or to do something and come back. Otherwise empty. */
export function needsUser(answer: string): string {
  const line = plainLine(spokenLines(answer).at(-1) ?? "");
  const isRequest = line.length <= LONGEST_REQUEST && REQUESTS.some((request) => request.test(line));
  return trailingQuestion(answer) || (isRequest ? shortened(line) : "");
}

/** Why the user is called back after a turn. A chat whose turn failed is stuck, so it needs them too. */
export function chatTurnNudge(
  ok: boolean,
  answer: string,
): { reason: "finished" | "question"; question: string } {
  const question = ok ? trailingQuestion(answer) : "";
  return { reason: ok && !question ? "finished" : "question", question };
}

/** One short line of a task, without the paths of the attachments that a message may begin with. */
export function sanitizeAgentTaskPreview(text: string): string {
  return text
    .trim()
    .replace(/^[/\w.-]*[/\\](?:TemporaryItems|tmp)[/\\][^\r\n]*[\r\n]*/i, "")
    .replace(/^(?:\/\S+\.(?:png|jpe?g|gif|webp|pdf|txt|csv|json|md|py|[jt]sx?)(?:\s+|$))+/i, "")
    .replaceAll(/[\r\n]+/g, " ")
    .replaceAll(/[*`#_]/g, "")
    .trim()
    .slice(0, 120);
}
