/**
 * Proves the project: format, lint and types, while the tests run. `npm test -- some/path` runs only the tests
 * whose file name holds that text.
 */
import { globSync } from "node:fs";
import { join, relative } from "node:path";
import { run } from "node:test";
import { inspect } from "node:util";
import { provideBrowser } from "./browser.ts";
import { build } from "./build.ts";
import { check } from "./check.ts";

const LONGEST_TEST_MS = 600_000;

const root = join(import.meta.dirname, "..");
const wanted = process.argv[2] ?? "";
const files = chooseFiles();
if (files.length === 0) {
  console.error(`No test file has "${wanted}" in its name.`);
  process.exit(1);
}

const checked = wanted ? true : check();
// Most tests need no bundle, so they have their say even when the bundler fails.
const built = build().catch((error: Error) => fail(error.message));
await Promise.all([provideBrowser(), built]);
process.env.TAMSEL_BUILT = "1";

const events = run({
  files,
  cwd: root,
  concurrency: true,
  timeout: LONGEST_TEST_MS,
  // Something left open by a test would hold up the run for ever.
  execArgv: ["--test-force-exit"],
});
const names: string[] = [];
const summary: string[] = [];
for await (const { type, data } of events) {
  if (type === "test:stdout" || type === "test:stderr") process.stdout.write(data.message);
  if (type === "test:start") names.splice(data.nesting, Infinity, data.name);
  if (type === "test:fail" && !data.todo && data.details.error.failureType !== "subtestsFailed") {
    const place = `${relative(root, data.file ?? "")}:${data.line}`;
    fail(
      `${names.slice(0, data.nesting + 1).join(" > ")}  (${place})\n${describe(data.details.error.cause)}`,
    );
  }
  if (type === "test:diagnostic") summary.push(`ℹ ${data.message}`);
}
if (!(await checked)) process.exitCode = 1;
console.log(summary.join("\n"));

function fail(what: string): void {
  console.log(`✖ ${what}\n`);
  process.exitCode = 1;
}

/** The test runner's own lines in a stack help nobody, and an assertion's message has its values already. */
function describe(error: unknown): string {
  const isAssertion = error instanceof Error && "code" in error && error.code === "ERR_ASSERTION";
  const text = isAssertion ? error.stack! : inspect(error, { colors: process.stdout.isTTY });
  return text.replaceAll(/^ +at .*node:internal\/.*\n?/gm, "").trimEnd();
}

function chooseFiles(): string[] {
  // The longest come first, so that none of them runs on alone at the end.
  const all = ["test", "{src,stand-ins,scripts}"].flatMap((top) =>
    globSync(`${top}/**/*.test.ts`, { cwd: root }),
  );
  // These run in the pages of a browser, which one of the others opens.
  const isPageTest = (file: string) => file.endsWith(".page.test.ts");
  const hasPageTest = all.some((file) => isPageTest(file) && file.includes(wanted));
  if (hasPageTest) process.env.TAMSEL_PAGE_TESTS = wanted;
  return all
    .filter((file) => !isPageTest(file))
    .filter((file) => file.includes(wanted) || (hasPageTest && file.endsWith("pages.test.ts")))
    .map((file) => join(root, file));
}
