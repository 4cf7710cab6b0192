/** Runs every `*.page.test.ts` inside a real page: one browser, one window a file, several at a time. */
import assert from "node:assert/strict";
import { globSync, mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { availableParallelism, tmpdir } from "node:os";
import { join } from "node:path";
import { after, before, test } from "node:test";
import { build } from "esbuild";
import type { ChromiumDesktop } from "../../src/platform/chromium/desktop.ts";
import type { AppWindow, Page } from "../../src/platform/desktop.ts";
import { openTestDesktop } from "../desktop.ts";
import { type Person, personAt } from "../person.ts";

const root = join(import.meta.dirname, "../..");
const wanted = process.env.TAMSEL_PAGE_TESTS ?? "";
const files = globSync("{src,test}/**/*.page.test.ts", { cwd: root }).filter((file) => file.includes(wanted));
const folder = mkdtempSync(join(tmpdir(), "tamsel-page-tests-"));
const nameOf = (file: string) => file.replaceAll(/[^a-z0-9]+/gi, "-");

interface Outcome {
  tests: { name: string; error: string | null }[];
  done: Promise<void>;
}

const runs = new Map<
  Page,
  { window: AppWindow; outcome: Outcome["tests"]; person: Promise<Person>; end(): void }
>();
let desktop: ChromiumDesktop;

before(async () => {
  [desktop] = await Promise.all([
    openTestDesktop(folder),
    build({
      entryPoints: files.map((file) => ({ in: join(root, file), out: nameOf(file) })),
      outdir: folder,
      bundle: true,
      format: "esm",
      sourcemap: "inline",
      target: "es2024",
      loader: { ".css": "text", ".svg": "text" },
    }),
  ]);
  for (const file of files) {
    const name = nameOf(file);
    writeFileSync(
      join(folder, `${name}.html`),
      `<!doctype html><html><head><meta charset="utf-8"><title>${file}</title></head><body><script type="module" src="${name}.js"></script></body></html>`,
    );
  }
  desktop.bridge.setReceiver({
    async request({ page }, name, values) {
      const run = runs.get(page)!;
      if (name === "resize")
        return run.window.setBounds({ width: values[0] as number, height: values[1] as number });
      const [action, gesture] = values as [keyof Person, never[]];
      const act = (await run.person)[action] as (...values: never[]) => Promise<void>;
      await act(...gesture);
    },
    notice({ page }, name, values) {
      const run = runs.get(page)!;
      if (name === "report")
        run.outcome.push({ name: values[0] as string, error: values[1] as string | null });
      if (name === "done") run.end();
    },
  });
});

after(async () => {
  await desktop.close();
  rmSync(folder, { recursive: true, force: true });
});

const HOST_SCRIPT = `var bridge = { install(transport) {
  transport.expose("testHost", {
    hand: (action, values) => transport.request("hand", [action, values]),
    async resize(width, height) {
      await transport.request("resize", [width, height]);
      while (innerWidth !== width || innerHeight !== height) await new Promise(requestAnimationFrame);
    },
    report: (name, error) => transport.notice("report", [name, error]),
    done: () => transport.notice("done", []),
  });
} }`;

const LONGEST_FILE_MS = 60_000;

async function runFile(file: string): Promise<Outcome["tests"]> {
  const outcome: Outcome["tests"] = [];
  const window = desktop.windows.create({ width: 1000, height: 700, title: file });
  const page = desktop.windows.createPage({
    kind: "test",
    file: `${nameOf(file)}.html`,
    bridgeScript: HOST_SCRIPT,
  });
  page.onConsole(({ level, message }) => {
    if (level === "error") console.error(`${file}: ${message}`);
  });
  await new Promise<void>((end) => {
    const late = setTimeout(() => {
      outcome.push({ name: "the whole file", error: `not done after ${LONGEST_FILE_MS} ms` });
      end();
    }, LONGEST_FILE_MS);
    runs.set(page, { window, outcome, person: personAt(page), end });
    page.onGone(({ reason }) => {
      outcome.push({ name: "the whole file", error: `the page ended: ${reason}` });
      end();
    });
    window.addView(page);
    void Promise.resolve().then(() => late.unref());
  });
  page.close();
  window.destroy();
  return outcome;
}

test("pages", { concurrency: availableParallelism() }, async (t) => {
  await Promise.all(
    files.map((file) =>
      t.test(file, async (t) => {
        const outcome = await runFile(file);
        assert.ok(outcome.length > 0, "the file has no test");
        for (const { name, error } of outcome) {
          await t.test(name, () => {
            if (error) throw Object.assign(new Error(error.split("\n")[0]), { stack: error });
          });
        }
      }),
    ),
  );
});
