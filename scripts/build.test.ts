import assert from "node:assert/strict";
import { spawn } from "node:child_process";
import { once } from "node:events";
import { mkdirSync, readdirSync, readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { createInterface } from "node:readline";
import { type TestContext, test } from "node:test";
import { scratchFolder } from "../test/folders.ts";
import { buildAll, mainProcess, page } from "./build.ts";

/** A program that uses its build as the app does, and loads its other half when a line arrives. */
function smallProgram(t: TestContext) {
  const folder = scratchFolder(t);
  const output = join(folder, "build");
  mkdirSync(output);
  writeFileSync(join(folder, "package.json"), '{"type": "module"}');
  writeFileSync(
    join(folder, "main.ts"),
    `import { useBuild } from ${JSON.stringify(join(import.meta.dirname, "build-output.ts"))};
    useBuild(import.meta.dirname);
    console.log("started");
    process.stdin.once("data", () => import("./later.ts").catch(({ code }) => console.log(code)));`,
  );
  return {
    build(laterCode: string) {
      writeFileSync(join(folder, "later.ts"), laterCode);
      const task = mainProcess(join(folder, "main.ts"), output);
      return buildAll([{ ...task, logLevel: "silent" }], output);
    },
    chunks: () => readdirSync(output).filter((name) => name.startsWith("later-")),
    async start() {
      const child = spawn(process.execPath, [join(output, "main.js")]);
      t.after(() => child.kill());
      const lines = createInterface(child.stdout)[Symbol.asyncIterator]();
      assert.equal((await lines.next()).value, "started");
      return {
        async loadLater() {
          child.stdin.write("\n");
          return (await lines.next()).value;
        },
        kill: () => child.kill("SIGKILL") && once(child, "exit"),
      };
    },
  };
}

test("a running app finds its own chunks after later builds, and they go once it has ended", async (t) => {
  const program = smallProgram(t);
  await program.build("console.log('first')");
  const running = await program.start();
  await program.build("console.log('second')");
  await program.build("console.log('third')");
  assert.equal(await running.loadLater(), "first");

  await running.kill();
  await program.build("console.log('fourth')");
  assert.equal(program.chunks().length, 2, "one chunk and its map");
  assert.equal(await (await program.start()).loadLater(), "fourth");
});

test("a build that fails leaves the last good one whole", async (t) => {
  const program = smallProgram(t);
  await program.build("console.log('good')");
  await assert.rejects(program.build("this is not code"));
  assert.equal(await (await program.start()).loadLater(), "good");
});

test("a page starts from one chunk that its HTML names, however its lazy parts share that code", async (t) => {
  const folder = scratchFolder(t);
  const output = join(folder, "build");
  const sources = {
    "page.html": '<head><script type="module" src="start.js"></script></head>',
    "start.ts": `import { a } from "./a.ts"; import { b } from "./b.ts";
      console.log(a, b, () => import("./uses-a.ts"), () => import("./uses-b.ts"));`,
    "a.ts": "export const a = ['eager a'];",
    "b.ts": "export const b = ['eager b'];",
    "uses-a.ts": "import { a } from './a.ts'; export const lazy = ['lazy a', a];",
    "uses-b.ts": "import { b } from './b.ts'; export const lazy = ['lazy b', b];",
  };
  for (const [name, text] of Object.entries(sources)) writeFileSync(join(folder, name), text);
  await buildAll([page(folder, output)], output);

  const read = (name: string) => readFileSync(join(output, name), "utf8");
  const preloaded = [...read("page.html").matchAll(/modulepreload" href="(.*?)"/g)].map(([, name]) => name!);
  assert.deepEqual(
    preloaded.map((name) => read(name).match(/(eager|lazy) [ab]/g)),
    [["eager a", "eager b"]],
  );
});
