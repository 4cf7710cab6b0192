/** Reading agy's screen: its input line between two borders, and under them what it is doing. */

const PROMPT = /^\s*>\s?/;
const BORDER = /^\s*[\u2500-\u257f-]{10,}\s*$/;
/** What ends the input. A border may be broken by blanks. */
const STOP = /^[\s\u2500-\u257f-]{10,}$/;
const BUSY = /\b(Recording|Connecting|Transcribing|Finishing up)\b/;

/** What stands in the input: the words heard so far, and in the end all of them. */
export function promptText(screen: string): string {
  const lines = screen.split("\n");
  const first = lines.findIndex((line) => PROMPT.test(line));
  if (first < 0) return "";
  const rest = lines.slice(first + 1);
  const stop = rest.findIndex((line) => STOP.test(line));
  return [lines[first]!.replace(PROMPT, ""), ...(stop < 0 ? rest : rest.slice(0, stop))]
    .join(" ")
    .replace(/\s+/g, " ")
    .trim();
}

/** Only what stands under the input counts: the user may have said "recording". */
export function isIdle(screen: string): boolean {
  const lines = screen.split("\n");
  const prompt = lines.findIndex((line) => PROMPT.test(line));
  if (prompt < 1 || !BORDER.test(lines[prompt - 1]!)) return false;
  const border = lines.findIndex((line, at) => at > prompt && BORDER.test(line));
  const status =
    border < 0
      ? ""
      : lines
          .slice(border + 1)
          .join("\n")
          .trim();
  return status !== "" && !BUSY.test(status);
}
