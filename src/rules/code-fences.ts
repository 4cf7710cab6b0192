const FENCE_LINE = /^\s{0,3}(`{3,}|~{3,})/;

/** The run of backticks or tildes that makes a line a fence line; empty for any other line. */
export function fenceRun(line: string): string {
  return FENCE_LINE.exec(line)?.[1] ?? "";
}

/**
 * The fence that is open after a line, given the one open before it; empty for none. Only a run of the same character
 * that is at least as long closes a fence, so a longer fence can show a shorter one.
 */
export function fenceAfter(open: string, line: string): string {
  const run = fenceRun(line);
  if (!open) return run;
  return run.startsWith(open) ? "" : open;
}
