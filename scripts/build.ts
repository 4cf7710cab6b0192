/**
 * Bundles the app into `build/`: the main process, the pages, and the scripts that run in pages before their own.
 * It takes well under a second, so every start and every test run does it anew.
 */
import { cpSync, existsSync, globSync } from "node:fs";
import { basename, dirname, join } from "node:path";
import { type BuildOptions, build as bundle, context } from "esbuild";

export const BUILD = join(import.meta.dirname, "..", "build");
const SOURCE = join(import.meta.dirname, "..", "src");

const shared: BuildOptions = {
  bundle: true,
  charset: "utf8",
  legalComments: "none",
  logLevel: "warning",
  sourcemap: "linked",
  target: "es2024",
};

const main: BuildOptions = {
  ...shared,
  entryPoints: { main: join(SOURCE, "core/main.ts") },
  outdir: BUILD,
  platform: "node",
  format: "esm",
};

/** Each becomes one variable holding the module, so that the host can put the text between its own lines. */
const script = (name: string, file: string, folder: string): BuildOptions => ({
  ...shared,
  entryPoints: [join(SOURCE, file)],
  outdir: join(BUILD, folder),
  format: "iife",
  globalName: name,
  sourcemap: false,
});

function pages(): BuildOptions {
  const folders = globSync("pages/*/start.ts", { cwd: SOURCE }).map(dirname);
  const sheets = folders
    .map((folder) => `${folder}/${basename(folder)}.css`)
    .filter((sheet) => existsSync(join(SOURCE, sheet)));
  return {
    ...shared,
    entryPoints: [...folders.map((folder) => `${folder}/start.ts`), ...sheets].map((file) =>
      join(SOURCE, file),
    ),
    outdir: join(BUILD, "pages"),
    outbase: join(SOURCE, "pages"),
    format: "esm",
    assetNames: "assets/[name]-[hash]",
    loader: { ".png": "file", ".svg": "file", ".ttf": "file", ".woff2": "file" },
  };
}

function everything(): BuildOptions[] {
  const bridges = globSync("pages/bridge/*-bridge.ts", { cwd: SOURCE });
  return [
    main,
    pages(),
    script("script", "platform/chromium/page/transport.ts", "host"),
    script("script", "platform/chromium/page/window.ts", "host"),
    ...bridges.map((file) => script("bridge", file, "bridges")),
  ];
}

function copyPages(): void {
  for (const file of globSync("pages/**/*.html", { cwd: SOURCE }))
    cpSync(join(SOURCE, file), join(BUILD, file));
}

export async function build(): Promise<void> {
  copyPages();
  await Promise.all(everything().map((options) => bundle(options)));
}

/** Builds again after every change and tells each time. */
export async function watch(built: () => void): Promise<void> {
  copyPages();
  const told = { name: "told", setup: (task: { onEnd(run: () => void): void }) => task.onEnd(built) };
  for (const options of everything()) await (await context({ ...options, plugins: [told] })).watch();
}
