/**
 * Bundles the app into `build/`: the main process, the pages, and the scripts that run in pages before their own.
 * It takes well under a second, so every test run does it anew.
 */
import { existsSync, globSync, readdirSync, readFileSync, statSync, writeFileSync } from "node:fs";
import { basename, dirname, join } from "node:path";
import { type BuildOptions, build as bundle, context, type Plugin } from "esbuild";
import { agentToolsDir, TOOL_SCRIPT_SUFFIX, TOOL_SOURCE_SUFFIX } from "../src/main/base/tool-scripts.ts";
import { OWN_PLUGINS_FOLDER } from "../src/main/skills/skill-folders.ts";
import { CHUNK_NAMES, useBuild, writeOutput } from "./build-output.ts";
import { sheetsInScripts, startInOneChunk } from "./build-pages.ts";

/** A run of tests has a build of its own, see `own-folders.ts`. */
export const BUILD = process.env.TAMSEL_TEST_BUILD ?? join(import.meta.dirname, "..", "build");
const SOURCE = join(import.meta.dirname, "..", "src");
const MAIN = join(SOURCE, "main");
const PAGES = join(SOURCE, "pages");

const shared: BuildOptions = {
  bundle: true,
  charset: "utf8",
  legalComments: "none",
  logLevel: "warning",
  sourcemap: "linked",
  target: "es2024",
  write: false,
};

/** All code is kept in memory as text, and one letter beyond these doubles its size there. */
const onlyAscii: BuildOptions = { charset: "ascii" };

/** What is reached only through `import()` becomes a chunk, which is read on first use. */
const split: BuildOptions = { format: "esm", splitting: true, chunkNames: CHUNK_NAMES };

/** Node loads packages from where they are installed: bundled, they would not find their binaries and other files. */
const inNode: BuildOptions = {
  ...shared,
  ...onlyAscii,
  platform: "node",
  format: "esm",
  packages: "external",
};

export const mainProcess = (entry: string, outdir: string): BuildOptions => ({
  ...inNode,
  ...split,
  entryPoints: [entry],
  outdir,
});

const main = mainProcess(join(MAIN, "app/main.ts"), BUILD);

/** Every `<name>-worker.ts` of the main process lands beside its chunks, where `workerFile` looks for it. */
export function workers(source: string, buildFolder: string): BuildOptions {
  const files = globSync("**/*-worker.ts", { cwd: source });
  const entryPoints = files.map((file) => join(source, file));
  return { ...inNode, entryPoints, entryNames: "[name]", outdir: buildFolder };
}

/** A tool script is one file, packages included: an agent may run it when the app has long ended. */
export function toolScripts(source: string, buildFolder: string): BuildOptions {
  const entryPoints = globSync(`**/*${TOOL_SOURCE_SUFFIX}`, { cwd: source }).map((file) => ({
    in: join(source, file),
    out: basename(file, TOOL_SOURCE_SUFFIX),
  }));
  return {
    ...inNode,
    entryPoints,
    outdir: agentToolsDir(buildFolder),
    outExtension: { ".js": TOOL_SCRIPT_SUFFIX },
    packages: "bundle",
    // A bundled CommonJS package still calls `require` for Node's own modules.
    banner: { js: 'const require = process.getBuiltinModule("module").createRequire(import.meta.url);' },
  };
}

/**
 * Each script becomes one variable that holds its module. So the host can put the text between lines of its
 * own.
 */
const script = (name: string, file: string, folder: string): BuildOptions => ({
  ...shared,
  ...onlyAscii,
  minifyWhitespace: true,
  entryPoints: [join(SOURCE, file)],
  outdir: join(BUILD, folder),
  format: "iife",
  globalName: name,
  sourcemap: false,
});

const hostScripts = [
  script("script", "platform/page/transport.ts", "host"),
  script("script", "platform/page/window.ts", "host"),
  script("script", "platform/page/web-frame.ts", "host"),
  script("script", "pages/other-sites/agent-browser/in-page.ts", "host"),
  script("script", "pages/other-sites/podcast/video-page.ts", "host"),
  script("script", "pages/other-sites/english/video-overlay.ts", "host"),
];

/** A site's page can't load our fonts, so their addresses are left as they stand. */
const overlaySheet: BuildOptions = {
  ...shared,
  entryPoints: [join(PAGES, "other-sites/english/video-overlay.css")],
  outdir: join(BUILD, "host"),
  external: ["*.woff2"],
  sourcemap: false,
};

/** What a window shows outside its pages: its icon, and the theme of the host's dialogs and menus. */
const hostFiles: BuildOptions = {
  ...shared,
  entryPoints: [join(PAGES, "design/icon.svg"), join(PAGES, "design/host.css")],
  outdir: join(BUILD, "pages"),
  assetNames: "assets/[name]-[hash]",
  loader: { ".svg": "copy", ".woff2": "file" },
};

/** The faces that a diagram carries along when it is copied as a picture, and the licence of every face we ship. */
const fonts: BuildOptions = {
  ...shared,
  absWorkingDir: join(SOURCE, "..", "node_modules"),
  entryPoints: {
    "Ubuntu-Regular": "@fontsource/ubuntu/files/ubuntu-latin-400-normal.woff2",
    "Ubuntu-Medium": "@fontsource/ubuntu/files/ubuntu-latin-500-normal.woff2",
    "Ubuntu-Bold": "@fontsource/ubuntu/files/ubuntu-latin-700-normal.woff2",
    "UbuntuMono-Regular": "@fontsource/ubuntu-mono/files/ubuntu-mono-latin-400-normal.woff2",
    "UbuntuMono-Bold": "@fontsource/ubuntu-mono/files/ubuntu-mono-latin-700-normal.woff2",
    "LICENSE-Geist": "./@fontsource-variable/geist/LICENSE",
    "LICENSE-GeistMono": "./@fontsource-variable/geist-mono/LICENSE",
    "LICENSE-Ubuntu": "./@fontsource/ubuntu/LICENSE",
    "LICENSE-UbuntuMono": "./@fontsource/ubuntu-mono/LICENSE",
  },
  outdir: join(BUILD, "fonts"),
  loader: { ".woff2": "copy", "": "copy" },
};

/** The app's own skills, laid out as plugins. */
function skillPlugins(): BuildOptions {
  const folder = join(MAIN, "skills", "plugins");
  const files = globSync(["*/skills/*/*.md", "*/.claude-plugin/*.json"], { cwd: folder });
  return {
    ...shared,
    entryPoints: files.map((file) => join(folder, file)),
    outbase: folder,
    outdir: join(BUILD, OWN_PLUGINS_FOLDER),
    loader: { ".md": "copy", ".json": "copy" },
  };
}

const pageFiles: BuildOptions = {
  ...shared,
  ...onlyAscii,
  // The browser reads a page's code anew at every start.
  minifyWhitespace: true,
  assetNames: "../assets/[name]-[hash]",
  loader: { ".html": "copy", ".png": "file", ".svg": "file", ".ttf": "file", ".woff2": "file" },
};

/**
 * A page is a folder's `start.ts`, the sheet of the folder's name, and its HTML as it stands. Each page is a task of
 * its own: code shared between two pages would cost both a request at every start.
 */
export function page(folder: string, outdir: string): BuildOptions {
  const files = ["start.ts", `${basename(folder)}.css`, ...globSync("*.html", { cwd: folder })];
  const entryPoints = files.map((file) => join(folder, file)).filter(existsSync);
  const plugins = [sheetsInScripts, startInOneChunk(join(folder, "start.ts"))];
  return { ...pageFiles, ...split, entryPoints, outdir, plugins };
}

/** A page hands a worklet to the browser's audio thread by its address, `/worklets/<name>-worklet.js`. */
function worklets(): BuildOptions {
  const entryPoints = globSync("**/*-worklet.ts", { cwd: PAGES }).map((file) => join(PAGES, file));
  return {
    ...shared,
    entryPoints,
    entryNames: "[name]",
    outdir: join(BUILD, "pages/worklets"),
    sourcemap: false,
  };
}

function everything(): BuildOptions[] {
  const pages = globSync(["*/start.ts", "small-windows/*/start.ts"], { cwd: PAGES }).map(dirname);
  const bridges = globSync("pages/bridge/*-bridge.ts", { cwd: SOURCE });
  return [
    main,
    workers(MAIN, BUILD),
    workers(join(SOURCE, "platform"), BUILD),
    toolScripts(MAIN, BUILD),
    hostFiles,
    fonts,
    skillPlugins(),
    ...pages.map((folder) => page(join(PAGES, folder), join(BUILD, "pages", basename(folder)))),
    worklets(),
    ...hostScripts,
    overlaySheet,
    ...bridges.map((file) => script("bridge", file, "bridges")),
  ];
}

export async function build(): Promise<void> {
  await buildAll(everything(), BUILD);
}

/**
 * Builds the app for a start. A user waits for that, so nothing is built if no source has changed. `before`
 * is called just before a build.
 */
export async function buildWhenChanged(before: () => Promise<unknown>): Promise<void> {
  useBuild(BUILD);
  const stamp = join(BUILD, "sources-changed-at");
  // Read before the build, so that a change during it counts as a later one.
  const changedAt = String(lastChange());
  if (existsSync(stamp) && readFileSync(stamp, "utf8") === changedAt) return;
  await before();
  await build();
  writeFileSync(stamp, changedAt);
}

/**
 * When a source last changed. Folders count too, since only they show that a file is gone. No copy or
 * checkout sets this time back.
 */
function lastChange(): number {
  const buildScripts = globSync("build*.ts", { cwd: import.meta.dirname }).map((file) =>
    join(import.meta.dirname, file),
  );
  const inputs = [...below(SOURCE), ...buildScripts, join(SOURCE, "..", "package-lock.json")];
  return Math.max(...inputs.map((path) => statSync(path, { throwIfNoEntry: false })?.ctimeMs ?? 0));
}

/**
 * All that lies below a folder, and the folder itself. Every start waits for this, and Node's own way through
 * all folders takes twice as long.
 */
function* below(folder: string): Generator<string> {
  yield folder;
  for (const entry of readdirSync(folder, { withFileTypes: true })) {
    const path = `${folder}/${entry.name}`;
    if (entry.isDirectory()) yield* below(path);
    else yield path;
  }
}

/**
 * Builds the design library. It is no part of the app, so no other build has it. Its files lie among the
 * pages.
 */
export async function buildLibrary(): Promise<void> {
  const library = page(join(PAGES, "design/library"), join(BUILD, "pages/library"));
  await buildAll([library, hostFiles, ...hostScripts], BUILD);
}

/**
 * Builds again after every change, and tells when that made a difference. The main process is left as it is: it is
 * this very process, and may yet load the chunks that it started with.
 */
export async function watch(changed: () => void): Promise<void> {
  for (const task of everything().filter((task) => task !== main))
    await (await context(withPlugin(task, writeOutput(BUILD, changed)))).watch();
}

export async function buildAll(tasks: BuildOptions[], buildFolder: string): Promise<void> {
  useBuild(buildFolder);
  await Promise.all(tasks.map((task) => bundle(withPlugin(task, writeOutput(buildFolder)))));
}

function withPlugin(task: BuildOptions, plugin: Plugin): BuildOptions {
  return { ...task, plugins: [...(task.plugins ?? []), plugin] };
}
