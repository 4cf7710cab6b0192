/** Runs files written for `harness.ts` inside real pages: one browser, a page for each file. */
import { existsSync, mkdirSync, mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { readFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { build, type Plugin } from "esbuild";
import type { AppWindow, Page } from "../src/platform/desktop.ts";
import type { Figure } from "./bench/figures.ts";
import { openTestDesktop } from "./desktop.ts";
import { LONGEST_TEST_MS, PATIENCE_MS, patienceNow } from "./patience.ts";
import { type Person, personAt } from "./person.ts";

interface Told {
  name: string;
  error: string | null;
}

export interface Outcome {
  tests: Told[];
  figures: Figure[];
}

interface Run {
  window: AppWindow;
  isResized: boolean;
  outcome: Outcome;
  seeds: readonly number[];
  person: Promise<Person>;
  /** A test has ended. */
  tell(told: Told): void;
  /** The page is there, and reads its script. */
  opened(): void;
  /** Gives the test of that name its time. */
  begin(name: string): void;
  end(): void;
}

/** A place outside the page, so that the mouse is over nothing when the next file begins. */
const OUTSIDE = { x: -1, y: -1 };

/**
 * The app's pages share one process. The tests' pages run side by side, each as busy as an app, so each gets
 * its own.
 */
const OWN_PROCESSES = ["--renderer-process-limit=100"];

const root = join(import.meta.dirname, "..");
const nameOf = (file: string) => file.replaceAll(/[^a-z0-9]+/gi, "-");

/** Makes a test's page invisible. The browser then neither paints it nor puts it together into a picture. */
const UNSEEN = 'frameElement.style.opacity = "0";';

const HOST_SCRIPT = `var bridge = { install(transport) {
  // Files run side by side and would clear each other's storage; a window's session storage is its own.
  sessionStorage.clear();
  Object.defineProperty(window, "localStorage", { value: sessionStorage });
  // A file that throws as it loads never begins a test, and nobody should have to wait for one.
  function failToLoad({ error, message }) {
    transport.notice("report", ["the whole file", error?.stack ?? message]);
    transport.notice("done", []);
  }
  addEventListener("error", failToLoad);
  transport.notice("opened", []);
  transport.expose("testHost", {
    patience: () => transport.request("patience", []),
    seeds: () => transport.request("seeds", []),
    begin(name) {
      removeEventListener("error", failToLoad);
      transport.notice("begin", [name]);
    },
    hand: (action, values) => transport.request("hand", [action, values]),
    async resize(width, height) {
      await transport.request("resize", [width, height]);
      while (innerWidth !== width || innerHeight !== height) await new Promise(requestAnimationFrame);
    },
    report: (name, error) => transport.notice("report", [name, error]),
    picture: (name) => transport.request("picture", [name]),
    record: (figure) => transport.notice("record", [figure]),
    done: () => transport.notice("done", []),
  });
} }`;

/**
 * Only these files can be run. They are named from the project's top. With `drawn` the pages are painted, as
 * a bench needs it.
 */
export async function openPageRunner(
  files: readonly string[],
  { drawn = Boolean(process.env.TAMSEL_PICTURES) } = {},
) {
  const folder = mkdtempSync(join(tmpdir(), "tamsel-page-tests-"));
  const runs = new Map<Page, Run>();
  /** Windows for the next files. To open one, with a process to draw it, costs more than most files do. */
  const freeWindows: AppWindow[] = [];
  const [desktop, isBuilt] = await Promise.all([
    openTestDesktop(folder, OWN_PROCESSES),
    makePages(files, folder).then(
      () => true,
      () => false,
    ),
  ]);

  desktop.bridge.setReceiver({
    async request({ page }, name, values) {
      if (name === "patience") return patienceNow();
      const run = runs.get(page)!;
      if (name === "seeds") return run.seeds;
      const person = await run.person;
      if (name === "resize") {
        run.isResized = true;
        return run.window.setBounds({ width: values[0] as number, height: values[1] as number });
      }
      if (name === "picture") return savePicture(page, values[0] as string);
      const [action, gesture] = values as [keyof Person, never[]];
      await (person[action] as (...values: never[]) => Promise<void>)(...gesture);
    },
    notice({ page }, name, values) {
      const { outcome, tell, opened, begin, end } = runs.get(page)!;
      if (name === "opened") opened();
      if (name === "begin") begin(values[0] as string);
      if (name === "report") tell({ name: values[0] as string, error: values[1] as string | null });
      if (name === "record") outcome.figures.push(values[0] as Figure);
      if (name === "done") end();
    },
  });

  /** A file that draws lots may be told which `seeds` to take, and run in several windows at once. */
  async function run(
    file: string,
    hear = (_told: Told) => {},
    seeds: readonly number[] = [],
  ): Promise<Outcome> {
    // After a failed build each file is built alone, so that only the faulty one fails, and says why.
    if (!isBuilt) await makePages([file], folder);
    const outcome: Outcome = { tests: [], figures: [] };
    const window = freeWindows.pop() ?? desktop.windows.create({ width: 1000, height: 700 });
    const page = desktop.windows.createPage({
      kind: "test",
      file: `${nameOf(file)}.html`,
      bridgeScript: drawn ? HOST_SCRIPT : UNSEEN + HOST_SCRIPT,
    });
    page.onConsole(({ level, message }) => {
      if (level === "error") console.error(`${file}: ${message}`);
    });
    const { promise: ended, resolve: end } = Promise.withResolvers<void>();
    const tell = (told: Told) => {
      outcome.tests.push(told);
      hear(told);
    };
    const fail = (error: string) => {
      tell({ name: "the whole file", error });
      end();
    };
    let watchdog: NodeJS.Timeout | undefined;
    const allow = (ms: number, otherwise: string) => {
      clearTimeout(watchdog);
      watchdog = setTimeout(fail, ms, otherwise);
    };
    // The first page also waits for the browser's own start.
    allow(PATIENCE_MS, "The page never opened.");
    const opened = () => allow(PATIENCE_MS, "No test began.");
    const begin = (name: string) => allow(LONGEST_TEST_MS, `"${name}" never ended.`);
    const person = personAt(page);
    const run: Run = { window, isResized: false, outcome, seeds, person, tell, opened, begin, end };
    runs.set(page, run);
    page.onGone(({ reason }) => fail(`the page ended: ${reason}`));
    window.addView(page);
    await ended;
    clearTimeout(watchdog);
    const isAsNew = !run.isResized && outcome.tests.every(({ error }) => error === null);
    if (isAsNew) {
      await (await run.person).move(OUTSIDE);
      // If the page kept the keyboard, the whole window would lose it with the page.
      await page.run("parent.focus()");
    }
    page.close();
    if (isAsNew) freeWindows.push(window);
    else window.destroy();
    return outcome;
  }

  return {
    run,
    async close() {
      await desktop.close();
      rmSync(folder, { recursive: true, force: true });
    },
  };
}

/** Builds all pages at once, since most of them carry the same large part of the app. */
async function makePages(files: readonly string[], folder: string): Promise<void> {
  await build({
    entryPoints: files.map((file) => ({ in: join(root, file), out: nameOf(file) })),
    outdir: folder,
    bundle: true,
    splitting: true,
    format: "esm",
    target: "es2024",
    loader: { ".html": "text", ".svg": "file", ".woff2": "file" },
    plugins: [lazyPartsInside],
    logLevel: "silent",
  });
  for (const file of files) {
    const name = nameOf(file);
    const sheet = existsSync(join(folder, `${name}.css`)) ? `<link rel="stylesheet" href="${name}.css">` : "";
    writeFileSync(
      join(folder, `${name}.html`),
      `<!doctype html><html lang="en"><head><meta charset="utf-8"><title>${file}</title>${sheet}</head><body><script type="module" src="${name}.js"></script></body></html>`,
    );
  }
}

/**
 * Puts the parts that the app loads on first use into the page. They still run only on first use, but no test
 * has to wait for a file, which takes long on a busy computer.
 */
const lazyPartsInside: Plugin = {
  name: "lazy-parts-inside",
  setup(task) {
    task.onLoad({ filter: /[\\/]pages[\\/].*\.ts$/ }, async ({ path }) => ({
      loader: "ts",
      contents: (await readFile(path, "utf8")).replaceAll(
        /(?<!typeof )\bimport\(\s*("\.[^"]*")\s*\)/g,
        "Promise.resolve().then(() => require($1))",
      ),
    }));
  },
};

/** Saves what the page shows, when TAMSEL_PICTURES names a folder for it. The page's debugger must be attached. */
export async function savePicture(page: Page, name: string): Promise<void> {
  const folder = process.env.TAMSEL_PICTURES;
  if (!folder) return;
  const { data } = (await page.debugger.send("Page.captureScreenshot")) as { data: Buffer };
  mkdirSync(folder, { recursive: true });
  writeFileSync(join(folder, `${name}.png`), data);
}
