import { booksAndReads, fillsInForm } from "../browsing.ts";

const TOOL = "mcp__tamsel_browser__browser";

export const CASES = {
  "browser: fills in a form on a web page": fillsInForm(TOOL),
  "browser: books a date on a long form, and reads the end of an article": booksAndReads(TOOL),
};
