/**
 * Bundles the app into `build/`: the main process, the pages, and the scripts that run in pages before their own.
 * It takes well under a second, so every test run does it anew.
 */
import {
  existsSync,
  globSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  renameSync,
  statSync,
  writeFileSync,
} from "node:fs";
import { basename, dirname, join } from "node:path";
import { type BuildOptions, build as bundle, context, type OutputFile, type Plugin } from "esbuild";

export const BUILD = join(import.meta.dirname, "..", "build");
const SOURCE = join(import.meta.dirname, "..", "src");

const shared: BuildOptions = {
  bundle: true,
  charset: "utf8",
  legalComments: "none",
  logLevel: "warning",
  sourcemap: "linked",
  target: "es2024",
  write: false,
};

const main: BuildOptions = {
  ...shared,
  entryPoints: {
    main: join(SOURCE, "core/main.ts"),
    app: join(SOURCE, "core/app.ts"),
    "agent-chat-write-worker": join(SOURCE, "agents/chats/agent-chat-write-worker.ts"),
  },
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

const hostScripts = [
  script("script", "platform/chromium/page/transport.ts", "host"),
  script("script", "platform/chromium/page/window.ts", "host"),
];

/** The window's icon, which the host shows before any page is there. */
const icon: BuildOptions = {
  ...shared,
  entryPoints: [join(SOURCE, "design/icon.svg")],
  outdir: join(BUILD, "pages"),
  loader: { ".svg": "copy" },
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

/** Each folder with a `start.ts` is a page: that script, the sheet of the folder's name, and its HTML as it stands. */
function pages(): BuildOptions {
  const folders = globSync("pages/*/start.ts", { cwd: SOURCE }).map(dirname);
  const sheets = folders.map((folder) => `${folder}/${basename(folder)}.css`);
  const documents = globSync("pages/*/*.html", { cwd: SOURCE });
  const files = [...folders.map((folder) => `${folder}/start.ts`), ...sheets, ...documents];
  return {
    ...shared,
    entryPoints: files.map((file) => join(SOURCE, file)).filter(existsSync),
    outdir: join(BUILD, "pages"),
    outbase: join(SOURCE, "pages"),
    format: "esm",
    assetNames: "assets/[name]-[hash]",
    loader: { ".html": "copy", ".png": "file", ".svg": "file", ".ttf": "file", ".woff2": "file" },
  };
}

function everything(): BuildOptions[] {
  const bridges = globSync("pages/bridge/*-bridge.ts", { cwd: SOURCE });
  return [
    main,
    icon,
    fonts,
    pages(),
    ...hostScripts,
    ...bridges.map((file) => script("bridge", file, "bridges")),
  ];
}

export async function build(): Promise<void> {
  await buildAll(everything());
}

/** For a start, which a person waits for. */
export async function buildWhenChanged(): Promise<void> {
  const stamp = join(BUILD, "sources-changed-at");
  // Read before the build, so that a change during it counts as a later one.
  const changedAt = String(lastChange());
  if (existsSync(stamp) && readFileSync(stamp, "utf8") === changedAt) return;
  await build();
  writeFileSync(stamp, changedAt);
}

/** Folders count too, since a file that is gone shows only there. No copy or checkout sets this time back. */
function lastChange(): number {
  const sources = readdirSync(SOURCE, { recursive: true, encoding: "utf8" }).map((file) =>
    join(SOURCE, file),
  );
  const inputs = [...sources, import.meta.filename, join(SOURCE, "..", "package-lock.json")];
  return Math.max(...inputs.map((path) => statSync(path, { throwIfNoEntry: false })?.ctimeMs ?? 0));
}

/** The design library is no part of the app, so it is built only for who asks. It lands among the pages. */
export async function buildLibrary(): Promise<void> {
  const entryPoints = ["start.ts", "library.css", "library.html"].map((file) =>
    join(SOURCE, "design/library", file),
  );
  await buildAll([{ ...pages(), entryPoints, outbase: join(SOURCE, "design") }, icon, ...hostScripts]);
}

/** Builds again after every change, and tells when that made a difference. */
export async function watch(changed: () => void): Promise<void> {
  for (const options of everything())
    await (await context({ ...options, plugins: [place(changed)] })).watch();
}

async function buildAll(tasks: BuildOptions[]): Promise<void> {
  await Promise.all(tasks.map((options) => bundle({ ...options, plugins: [place()] })));
}

function place(changed = () => {}): Plugin {
  return {
    name: "place",
    setup(task) {
      task.onEnd(({ outputFiles = [] }) => {
        if (outputFiles.filter(replace).length > 0) changed();
      });
    },
  };
}

/** An app that runs from this folder must find every file whole, so one that stays the same is left alone. */
function replace({ path, contents }: OutputFile): boolean {
  if (existsSync(path) && readFileSync(path).equals(contents)) return false;
  mkdirSync(dirname(path), { recursive: true });
  const whole = `${path}.${process.pid}`;
  writeFileSync(whole, contents);
  renameSync(whole, path);
  return true;
}
