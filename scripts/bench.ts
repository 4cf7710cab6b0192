/**
 * Measures what a user would feel, one thing after the other. `npm run bench -- chats` runs only the files
 * whose name holds that text. A `*.bench.ts` exports `measure`. A `*.page.bench.ts`, in `test/pages/bench/`, runs in a
 * page as a page test does, and calls `record`.
 */
import { globSync } from "node:fs";
import { basename, join } from "node:path";
import { pathToFileURL } from "node:url";
import type { Figure } from "../test/bench/figures.ts";
import { leaveSession } from "../test/leave-session.ts";
import { provideBrowser } from "./browser.ts";
import { useOwnFolders } from "./own-folders.ts";

const root = join(import.meta.dirname, "..");
const wanted = process.argv[2] ?? "";
const files = globSync("test/{bench,pages/bench}/*.bench.ts", { cwd: root }).filter((file) =>
  file.includes(wanted),
);

useOwnFolders();
leaveSession({ keepsDisplay: process.env.TAMSEL_HEADLESS === "0" });
// These two read the name of the build's folder as they load.
const { build } = await import("./build.ts");
const { openPageRunner } = await import("../test/page-runner.ts");
await Promise.all([provideBrowser(), build()]);

const figures: (Figure & { area: string })[] = [];
for (const file of files.sort()) {
  console.error(`Measuring ${file} ...`);
  const measured = file.endsWith(".page.bench.ts") ? await measureInPage(file) : await measureHere(file);
  figures.push(...measured.map((figure) => ({ ...figure, area: basename(file).split(".")[0]! })));
}
print(figures);
process.exit(figures.some(({ holds }) => holds === false) ? 1 : 0);

async function measureHere(file: string): Promise<Figure[]> {
  return (await import(pathToFileURL(join(root, file)).href)).measure();
}

async function measureInPage(file: string): Promise<Figure[]> {
  const runner = await openPageRunner([file], { drawn: true });
  const { tests, figures } = await runner.run(file);
  await runner.close();
  for (const { name, error } of tests) if (error) throw new Error(`${file}, ${name}: ${error}`);
  return figures;
}

function print(rows: typeof figures): void {
  const widest = (column: "what" | "measured") => Math.max(...rows.map((row) => row[column].length));
  for (const [area, ofArea] of Map.groupBy(rows, (row) => row.area)) {
    console.log(`\n${area}`);
    for (const { what, measured, against, holds } of ofArea) {
      const mark = holds === undefined ? " " : holds ? "✔" : "✖";
      const name = what.replace(/^./, (first) => first.toUpperCase());
      console.log(
        `${mark} ${name.padEnd(widest("what"))}  ${measured.padStart(widest("measured"))}  ${against}`,
      );
    }
  }
}
