/** Where fenced code begins and ends, for the drawing and for every rule that must leave code as it was written. */

/**
 * Backticks open a fence at any indent and behind a list's marker, since a list item can hold code. With more
 * of them further on in the line they are a code span, such as ```npm start```.
 */
const OPENER = /^\s*(?:(?:[-*+]|\d+[.)])\s+)?(`{3,})(?=[^`]*$)|^\s{0,3}(~{3,})/;

/**
 * A closing fence may be indented this much further than the opening one. Beyond that it is part of the code,
 * as in a documentation comment.
 */
const CLOSER_SLACK = 3;

/** The run of backticks or tildes with which a line could open a fence; empty for any other line. */
export function fenceRun(line: string): string {
  return fenceAfter("", line).trimStart();
}

/**
 * The fence that is open after a line, given the one open before it: its run, indented as far as it stood, or empty for
 * none. Only a run of the same character that is at least as long closes it, so a longer fence can show a shorter one.
 */
export function fenceAfter(open: string, line: string): string {
  if (!open) {
    const [whole = "", backticks, tildes = ""] = OPENER.exec(line) ?? [];
    return (backticks ?? tildes).padStart(whole.length);
  }
  const run = open.trimStart();
  const content = line.trimStart();
  const furtherIn = line.length - content.length - (open.length - run.length);
  return content.startsWith(run) && furtherIn <= CLOSER_SLACK ? "" : open;
}
