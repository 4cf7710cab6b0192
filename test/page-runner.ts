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
  person: Promise<Person>;
  /** A test has ended. */
  tell(told: Told): void;
  /** The page is there, and reads its script. */
  opened(): void;
  /** Gives the test of that name its time. */
  begin(name: string): void;
  end(): void;
}

/** Where the mouse is over nothing on the next file's page. */
const OUTSIDE = { x: -1, y: -1 };

/** The app's pages share one. These run side by side, each as busy as an app. */
const OWN_PROCESSES = ["--renderer-process-limit=100"];

const root = join(import.meta.dirname, "..");
const nameOf = (file: string) => file.replaceAll(/[^a-z0-9]+/gi, "-");

/** Nobody looks at a test's page, and what can't be seen is neither painted nor put together into a picture. */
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

/** The files are named from the project's top, and only these can be run. A bench measures pages that are `drawn`. */
export async function openPageRunner(
  files: readonly string[],
  { drawn = Boolean(process.env.TAMSEL_PICTURES) } = {},
) {
  const folder = mkdtempSync(join(tmpdir(), "tamsel-page-tests-"));
  const runs = new Map<Page, Run>();
  /** Opening one, with a process to draw it, costs more than most files do. */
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

  async function run(file: string, hear = (_told: Told) => {}): Promise<Outcome> {
    // One that can't be built fails alone, and says why.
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
    const run: Run = { window, isResized: false, outcome, person: personAt(page), tell, opened, begin, end };
    runs.set(page, run);
    page.onGone(({ reason }) => fail(`the page ended: ${reason}`));
    window.addView(page);
    await ended;
    clearTimeout(watchdog);
    const isAsNew = !run.isResized && outcome.tests.every(({ error }) => error === null);
    if (isAsNew) {
      await (await run.person).move(OUTSIDE);
      // With a page that has the keyboard, the whole window would lose it.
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

/** All at once, since most of them carry the same large part of the app. */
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
 * What the app loads on first use comes with the page, and still runs on first use. So no test has to wait for a file,
 * which takes long on a busy computer.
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
