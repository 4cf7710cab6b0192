import { asksOnceForEachSite, booksAndReads, fillsInForm } from "../browsing.ts";

const TOOL = "mcp__tamsel_browser.browser";

export const CASES = {
  "browser: fills in a form on a web page": fillsInForm(TOOL),
  "browser: at Ask a card says what is pressed, and one yes holds on its site": asksOnceForEachSite(TOOL),
  "browser: books a date on a long form, and reads the end of an article": booksAndReads(TOOL),
};
