import { fillsInForm } from "../browsing.ts";

export const CASES = { "browser: fills in a form on a web page": fillsInForm("mcp__tamsel_browser.browser") };
