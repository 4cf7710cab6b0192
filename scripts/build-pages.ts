/** What the bundler lacks for pages that load parts of their code on first use. */
import { existsSync } from "node:fs";
import { basename, dirname, join, resolve } from "node:path";
import { type BuildFailure, build, type OnLoadResult, type Plugin } from "esbuild";

/**
 * The file of the typeface in which nearly all text is set. A page that requests it only with its first
 * layout is laid out a second time.
 */
const USUAL_FACE = /[^"(]*geist-latin-wght[^")]*/;

const SHEET_ASSETS = [".gif", ".png", ".svg", ".ttf", ".woff", ".woff2"];

/**
 * `import "./x.css"` or `import "library/x.css"` in a page's script adds that sheet to the page when the script runs.
 * The text travels inside the script, so code that is loaded on first use never shows without its styles.
 */
export const sheetsInScripts: Plugin = {
  name: "sheets-in-scripts",
  setup(task) {
    task.onResolve({ filter: /\.css$/ }, async ({ kind, path, resolveDir }) => {
      if (kind !== "import-statement" && kind !== "dynamic-import") return;
      // Resolved as a sheet's own import, the path doesn't come back to this function.
      const found = await task.resolve(path, { kind: "import-rule", resolveDir });
      return found.errors.length > 0 ? { errors: found.errors } : { path: found.path, namespace: "sheet" };
    });
    task.onLoad({ filter: /./, namespace: "sheet" }, ({ path }) =>
      sheetAsScript(path).catch(({ errors }: BuildFailure) => ({
        errors,
        // Without these, a watch would never notice that the fault was mended.
        watchFiles: [path, ...errors.flatMap(({ location }) => (location ? resolve(location.file) : []))],
      })),
    );
  },
};

async function sheetAsScript(path: string): Promise<OnLoadResult> {
  const { outputFiles, metafile, warnings } = await build({
    entryPoints: [path],
    bundle: true,
    charset: "utf8",
    loader: Object.fromEntries(SHEET_ASSETS.map((ending) => [ending, "dataurl"])),
    logLevel: "silent",
    metafile: true,
    write: false,
  });
  const text = JSON.stringify(outputFiles[0]!.text);
  return {
    contents: `document.head.appendChild(document.createElement("style")).textContent = ${text};`,
    warnings,
    watchFiles: Object.keys(metafile.inputs).map((file) => resolve(file)),
  };
}

/**
 * Keeps a page's start at one large request. The bundler makes a chunk for each set of importers, so every
 * lazy part would cut the code of the start into more pieces. Here each lazy part imports all of `start`,
 * which leaves one set, and the HTML asks for that chunk at once. Where the page has a `behind.ts`, the same
 * holds for that one.
 *
 * Two things follow: `start.ts` and `behind.ts` await no `import()` at their top level, and a lazy file has
 * no default export.
 */
export function startInOneChunk(start: string): Plugin {
  const behind = join(dirname(start), "behind.ts");
  const early = existsSync(behind) ? [start, behind] : [start];
  return {
    name: "start-in-one-chunk",
    setup(task) {
      task.initialOptions.metafile = true;
      // Only our own files: a library's lazy parts need nothing of `start`, and may have default exports.
      task.onResolve({ filter: /^\..*\.ts$/ }, ({ kind, path, resolveDir }) =>
        kind === "dynamic-import" ? { path: resolve(resolveDir, path), namespace: "lazy" } : undefined,
      );
      task.onLoad({ filter: /./, namespace: "lazy" }, ({ path }) => ({
        contents: [
          ...early.map((file) => `import ${JSON.stringify(file)};`),
          `export * from ${JSON.stringify(path)};`,
        ].join(""),
        resolveDir: dirname(path),
      }));
      task.onEnd(({ metafile, outputFiles = [] }) => {
        const [, entry] =
          Object.entries(metafile?.outputs ?? {}).find(([file]) => basename(file) === "start.js") ?? [];
        const links = (entry?.imports ?? [])
          .filter(({ kind }) => kind === "import-statement")
          .map(({ path }) => `<link rel="modulepreload" href="${basename(path)}" />`);
        const sheets = outputFiles.filter(({ path }) => path.endsWith(".css")).map(({ text }) => text);
        const [face] = USUAL_FACE.exec(sheets.join("")) ?? [];
        if (face) links.push(`<link rel="preload" href="${face}" as="font" crossorigin />`);
        for (const file of outputFiles.filter(({ path }) => path.endsWith(".html")))
          file.contents = Buffer.from(file.text.replace("</head>", `${links.join("")}</head>`));
      });
    },
  };
}
