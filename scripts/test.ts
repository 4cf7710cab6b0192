/**
 * Proves the project: format, lint, types and all tests. `npm test -- queue journeys/` runs only the test files that
 * have one of those words in their path.
 */
import { execFile } from "node:child_process";
import { globSync, mkdirSync, readFileSync, writeFileSync } from "node:fs";
import { availableParallelism } from "node:os";
import { dirname, join, relative } from "node:path";
import { run } from "node:test";
import { pathToFileURL } from "node:url";
import { inspect, promisify } from "node:util";
import { findBrowser } from "../src/platform/chromium/find-browser.ts";
import { leaveSession } from "../test/leave-session.ts";
import { provideBrowser } from "./browser.ts";
import { check } from "./check.ts";
import { useOwnFolders } from "./own-folders.ts";
import { provideTestPrograms } from "./test-programs.ts";

const SLOWEST_SHOWN = 3;
/** If more files fail than a busy computer can explain, none of them gets a second try. */
const MOST_TRIED_AGAIN = 5;
/**
 * The patience of a run with only a few files: their developer waits for it, and most likely one of the files
 * fails.
 */
const FEW_FILES_PATIENCE_MS = 15_000;
const REST_OF_LINE = "\x1b[K";

const root = join(import.meta.dirname, "..");
/** How long each file took in its last run here. */
const TIMES = join(root, "build", "test-seconds.json");
const JOURNEYS = join("test", "journeys");
/**
 * How many journeys run at once for each core. The programs of one journey can keep about three cores busy.
 */
const CORES_FOR_JOURNEYS = 3 / 8;
/**
 * The language of the computer in journeys. All other tests run in English. Where this one isn't installed,
 * programs complain about it.
 */
const ANOTHER_LANGUAGE = { LANG: "de_DE.UTF-8", LC_ALL: "de_DE.UTF-8" };
const words = process.argv.slice(2);
const files = chooseFiles();
/** What became of each test. What fails outside of a test file has no name. */
let results: { file: string; outcome: "passed" | "failed" | "skipped" }[] = [];
const secondsOf = new Map<string, number>();

const cores = availableParallelism();
const isTerminal = process.stdout.isTTY === true;

useOwnFolders();
leaveSession();
if (files.length <= cores) process.env.TAMSEL_PATIENCE_MS ??= `${FEW_FILES_PATIENCE_MS}`;
// These modules read the variables above as they load.
const { build } = await import("./build.ts");
const { openPageRunner } = await import("../test/page-runner.ts");
const { LONGEST_TEST_MS, PATIENCE_MS } = await import("../test/patience.ts");

const checked = words.length > 0 || check();
// Most tests need no bundle, so they run even when the bundler fails.
await Promise.all([
  provideBrowser().then(nameBrowser).then(provideTestPrograms),
  build().catch((error: Error) => fail(error.message)),
  words.length === 0 && stripTypes(),
]);

/** Tests look for the browser on the PATH, where no Mac has it. */
function nameBrowser(): void {
  if (process.platform === "darwin")
    process.env.TAMSEL_BROWSER ??= findBrowser({ os: "darwin", env: process.env })!;
}

let pageRunner: ReturnType<typeof openPageRunner> | undefined;
// More journeys at once, or anything beside them, would take longer than one after the other.
await inPool(files.filter(isJourney), Math.ceil(cores * CORES_FOR_JOURNEYS));
await inPool(
  files.filter((file) => !isJourney(file)),
  cores,
);
if (words.length === 0) await tryAgain();
await pageRunner?.then(
  (runner) => runner.close(),
  () => {},
);
if (!(await checked)) fail("format, lint or types, as told above");
keepSeconds();
printSummary();

/**
 * The test files to run. Those that took longest in their last run here come first, so that none of them runs
 * on alone at the end. A file without a time may be long too, so such files come before all others, the
 * journeys first.
 */
function chooseFiles(): string[] {
  const before = earlierSeconds();
  const seconds = (file: string) => before[file] ?? Number.MAX_VALUE;
  const all = ["test", "{src,stand-ins,scripts}"].flatMap((top) =>
    globSync(`${top}/**/*.test.ts`, { cwd: root }).sort(),
  );
  const unknown = words.find((word) => !all.some((file) => file.includes(word)));
  if (unknown !== undefined) {
    console.error(`No test file has "${unknown}" in its path.`);
    process.exit(1);
  }
  const chosen = words.length === 0 ? all : all.filter((file) => words.some((word) => file.includes(word)));
  return chosen.sort((one, other) => seconds(other) - seconds(one));
}

function earlierSeconds(): Record<string, number> {
  try {
    return JSON.parse(readFileSync(TIMES, "utf8"));
  } catch {
    return {};
  }
}

function keepSeconds(): void {
  mkdirSync(dirname(TIMES), { recursive: true });
  writeFileSync(TIMES, JSON.stringify({ ...earlierSeconds(), ...Object.fromEntries(secondsOf) }));
}

/** Removes the types for `preload.mjs`. A run of only a few files is quicker without this. */
async function stripTypes(): Promise<void> {
  const folder = join(dirname(process.env.TAMSEL_TEST_BUILD!), "plain");
  const script = join(root, "test", "strip-types.mjs");
  await promisify(execFile)(process.execPath, ["--disable-warning=ExperimentalWarning", script, folder]);
}

/**
 * Runs the files with so many at a time. Each file takes one place, whether it gets a process or a browser's
 * window.
 */
async function inPool(all: string[], places: number): Promise<void> {
  const waiting = all.values();
  await Promise.all(
    Array.from({ length: places }, async () => {
      for (const file of waiting) await runFile(file);
    }),
  );
}

/**
 * Runs the files that failed once more, one after the other. While all cores are busy, a test may wait in vain for what
 * comes at once on a computer at rest.
 */
async function tryAgain(): Promise<void> {
  const failed = files.filter((file) => hasFailed(file) && !drawsLots(file));
  if (failed.length > MOST_TRIED_AGAIN) return;
  process.env.TAMSEL_PATIENCE_MS ??= `${FEW_FILES_PATIENCE_MS}`;
  for (const file of failed) {
    console.log(`ℹ once more, alone: ${file}`);
    results = results.filter((result) => result.file !== file);
    await runFile(file);
    if (!hasFailed(file)) console.log("ℹ passed at its second try");
  }
}

function hasFailed(file: string): boolean {
  return results.some((result) => result.file === file && result.outcome === "failed");
}

/** Such a test takes another course at each try, so a second one could hide a fault that the first has found. */
function drawsLots(file: string): boolean {
  return /TAMSEL_SEED|seededRandom/.test(readFileSync(join(root, file), "utf8"));
}

function isJourney(file: string): boolean {
  return file.startsWith(JOURNEYS);
}

function isPageTest(file: string): boolean {
  return file.endsWith(".page.test.ts");
}

async function runFile(file: string): Promise<void> {
  const began = performance.now();
  try {
    await (isPageTest(file) ? runInPage(file) : runInNode(file));
  } catch (error) {
    fail(`${file}\n${describe(error)}`, file);
  }
  secondsOf.set(file, (performance.now() - began) / 1000);
  tellProgress();
}

/**
 * On a terminal the progress stands in a line that the next output replaces. In a log it is told now and
 * then.
 */
function tellProgress(): void {
  const done = `${secondsOf.size} of ${files.length} files, ${count("failed")} failed`;
  if (isTerminal) process.stdout.write(`${done}${REST_OF_LINE}\r`);
  else if (secondsOf.size % Math.max(20, Math.ceil(files.length / 20)) === 0) console.log(`ℹ ${done}`);
}

async function runInPage(file: string): Promise<void> {
  pageRunner ??= openPageRunner(files.filter(isPageTest));
  const runner = await pageRunner;
  const hear = ({ name, error }: { name: string; error: string | null }) => {
    if (error) fail(`${name}  (${file})\n${error}`, file);
    else results.push({ file, outcome: "passed" });
  };
  await Promise.all(dealSeeds(file).map((seeds) => runner.run(file, hear, seeds)));
}

/** The seeds that `TAMSEL_SEED` names, for as many windows as there are cores. One window goes by the file's own. */
function dealSeeds(file: string): number[][] {
  const { TAMSEL_SEED } = process.env;
  if (!TAMSEL_SEED || !drawsLots(file)) return [[]];
  const [first = 0, last = first] = TAMSEL_SEED.split("-").map(Number);
  const windows = Array.from({ length: Math.min(cores, last - first + 1) }, () => [] as number[]);
  for (let seed = first; seed <= last; seed++) windows[seed % windows.length]!.push(seed);
  return windows;
}

async function runInNode(file: string): Promise<void> {
  const events = run({
    files: [join(root, file)],
    cwd: root,
    env: isJourney(file) ? { ...process.env, ...ANOTHER_LANGUAGE } : process.env,
    timeout: LONGEST_TEST_MS,
    execArgv: [
      "--import",
      pathToFileURL(join(root, "test", "preload.mjs")).href,
      // After 250 ms, Node would give up the first address of "localhost". Without IPv6 there is no second one.
      `--network-family-autoselection-attempt-timeout=${PATIENCE_MS}`,
    ],
  });
  const names: string[] = [];
  for await (const { type, data } of events) {
    if (type === "test:stdout" || type === "test:stderr") process.stdout.write(data.message);
    if (type === "test:start") names.splice(data.nesting, Infinity, data.name);
    // The runner's own totals come without a file.
    if (type === "test:diagnostic" && data.file) console.log(`ℹ ${data.message}`);
    if (type === "test:pass" && data.details.type !== "suite")
      results.push({ file, outcome: data.skip ? "skipped" : "passed" });
    if (type === "test:fail" && !data.todo && data.details.error.failureType !== "subtestsFailed") {
      const { error } = data.details;
      const place = `${relative(root, data.file ?? "")}:${data.line}`;
      fail(
        `${names.slice(0, data.nesting + 1).join(" > ")}  (${place})\n${describe(error.cause ?? error)}`,
        file,
      );
    }
  }
}

function fail(what: string, file = ""): void {
  console.log(`✖ ${what}\n`);
  results.push({ file, outcome: "failed" });
}

function count(outcome: (typeof results)[number]["outcome"]): number {
  return results.filter((result) => result.outcome === outcome).length;
}

/** The test runner's own lines in a stack help nobody, and an assertion's message has its values already. */
function describe(error: unknown): string {
  const isAssertion = error instanceof Error && "code" in error && error.code === "ERR_ASSERTION";
  const text = isAssertion ? error.stack! : inspect(error, { colors: process.stdout.isTTY });
  return text.replaceAll(/^ +at .*node:internal\/.*\n?/gm, "").trimEnd();
}

function printSummary(): void {
  const slowest = [...secondsOf].sort(([, one], [, other]) => other - one).slice(0, SLOWEST_SHOWN);
  console.log(`ℹ slowest: ${slowest.map(([file, seconds]) => `${file} ${seconds.toFixed(1)} s`).join(", ")}`);
  console.log(`ℹ ${files.length} files in ${process.uptime().toFixed(0)} s`);
  console.log(`${count("passed")} passed, ${count("failed")} failed, ${count("skipped")} skipped`);
  if (count("failed") > 0) process.exitCode = 1;
}
