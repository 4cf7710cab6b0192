import assert from "node:assert/strict";
import { spawn } from "node:child_process";
import { once } from "node:events";
import { mkdirSync, readdirSync, readFileSync, writeFileSync } from "node:fs";
import { dirname, join } from "node:path";
import { createInterface } from "node:readline";
import { type TestContext, test } from "node:test";
import { context, type Plugin } from "esbuild";
import { systemClock } from "../src/main/base/clock.ts";
import { runProgram } from "../src/main/base/programs/run-program.ts";
import { createSocketServer } from "../src/main/base/sockets/socket-server.ts";
import { hostOs } from "../src/main/base/system.ts";
import { agentToolsDir, toolScript } from "../src/main/base/tool-scripts.ts";
import { scratchFolder } from "../test/folders.ts";
import { PATIENCE_MS } from "../test/patience.ts";
import { until } from "../test/until.ts";
import { buildAll, mainProcess, page, toolScripts, workers } from "./build.ts";

/** A folder with these files, and the place of its build. */
function checkout(t: TestContext, files: Record<string, string>) {
  const folder = scratchFolder(t);
  for (const [name, text] of Object.entries({ "package.json": '{"type": "module"}', ...files })) {
    mkdirSync(dirname(join(folder, name)), { recursive: true });
    writeFileSync(join(folder, name), text);
  }
  return { folder, output: join(folder, "build") };
}

const fromSource = (file: string) => JSON.stringify(join(import.meta.dirname, "../src/main", file));

async function printedBy(script: string): Promise<string> {
  const program = { command: process.execPath, args: [script], env: {} };
  const { stdout, stderr } = await runProgram(program, { timeoutMs: PATIENCE_MS });
  return stdout + stderr;
}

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
  const { folder, output } = checkout(t, {
    "page.html": '<head><script type="module" src="start.js"></script></head>',
    "start.ts": `import { a } from "./a.ts"; import { b } from "./b.ts";
      console.log(a, b, () => import("./uses-a.ts"), () => import("./uses-b.ts"));`,
    "a.ts": "export const a = ['eager a'];",
    "b.ts": "export const b = ['eager b'];",
    "uses-a.ts": "import { a } from './a.ts'; export const lazy = ['lazy a', a];",
    "uses-b.ts": "import { b } from './b.ts'; export const lazy = ['lazy b', b];",
  });
  await buildAll([page(folder, output)], output);

  const read = (name: string) => readFileSync(join(output, name), "utf8");
  const preloaded = [...read("page.html").matchAll(/modulepreload" href="(.*?)"/g)].map(([, name]) => name!);
  assert.deepEqual(
    preloaded.map((name) => read(name).match(/(eager|lazy) [ab]/g)),
    [["eager a", "eager b"]],
  );
});

test("a page's library brings its style sheet with its font, and loads its own lazy parts", async (t) => {
  const { folder, output } = checkout(t, {
    "start.ts": `globalThis.document = { createElement: () => ({}), head: { appendChild: () => sheet } };
      const sheet = { textContent: "" };
      import("./chart.ts").then(async ({ draw }) => console.log(await draw(), sheet.textContent));`,
    "chart.ts": 'import "charts/charts.css"; export { draw } from "charts";',
    "node_modules/charts/index.js": 'export const draw = async () => (await import("./pie.js")).default;',
    "node_modules/charts/pie.js": 'export default "a pie";',
    "node_modules/charts/charts.css": "@font-face { src: url(labels.woff2) }",
    "node_modules/charts/labels.woff2": "glyphs",
  });
  await buildAll([page(folder, output)], output);
  assert.match(await printedBy(join(output, "start.js")), /^a pie .*@font-face.*data:font\/woff2/s);
});

test("a watched page is built again when a faulty sheet has been mended", async (t) => {
  const { folder, output } = checkout(t, {
    "start.ts": 'import "./x.css";',
    "x.css": '@import "./typo.css";',
  });
  const faults: number[] = [];
  const count: Plugin = {
    name: "count",
    setup: (task) => task.onEnd(({ errors }) => void faults.push(errors.length)),
  };
  const task = page(folder, output);
  const watched = await context({ ...task, logLevel: "silent", plugins: [...task.plugins!, count] });
  t.after(() => watched.dispose());
  await watched.watch();
  await until(() => faults.at(-1) === 1, "the fault");
  writeFileSync(join(folder, "x.css"), "p { color: red }");
  await until(() => faults.at(-1) === 0, "the next build");
});

test("the main process and a thread found by its name can use a package that reads its own folder", async (t) => {
  const { folder, output } = checkout(t, {
    "main.ts": 'await import("./sheets/reader.ts");',
    "sheets/reader.ts": `import { Worker } from "node:worker_threads";
      import { workerFile } from ${fromSource("base/programs/worker-file.ts")};
      console.log("main:", (await import("native")).default);
      new Worker(workerFile(import.meta, "sheet-worker"));`,
    "sheets/sheet-worker.ts": 'import binary from "native"; console.log("thread:", binary);',
    "node_modules/native/index.js":
      'module.exports = require("fs").readFileSync(__dirname + "/bin", "utf8");',
    "node_modules/native/package.json": "{}",
    "node_modules/native/bin": "found",
  });
  await buildAll([mainProcess(join(folder, "main.ts"), output), workers(folder, output)], output);
  for (const entry of [join(output, "main.js"), join(folder, "main.ts")])
    assert.equal(await printedBy(entry), "main: found\nthread: found\n", entry);
});

test("a command carries its packages along, also one that requires Node's own modules", async (t) => {
  const { folder } = checkout(t, {
    "name.tool.ts": 'import name from "old"; console.log(name);',
    "node_modules/old/package.json": "{}",
    "node_modules/old/index.js": 'module.exports = require("path").basename("/a/b");',
  });
  const elsewhere = scratchFolder(t);
  await buildAll([toolScripts(folder, elsewhere)], elsewhere);
  assert.equal(await printedBy(toolScript(agentToolsDir(elsewhere), "name")), "b\n");
});

test("a command is found by its file's name, and asks the app through a real socket", async (t) => {
  const [source, output, dataDir] = [scratchFolder(t), scratchFolder(t), scratchFolder(t)];
  mkdirSync(join(source, "greetings"));
  writeFileSync(
    join(source, "greetings/tamsel-greet-cli.tool.ts"),
    `import { askApp } from ${fromSource("base/sockets/socket-client.ts")};
    const limits = { timeoutMs: 600_000, maxAnswerChars: 1000 };
    const result = await askApp(process.env.GREET_SOCK!, { name: process.argv[2] }, limits);
    console.log(result.ok ? result.answer : result.problem);
    process.exitCode = result.ok ? 0 : 1;`,
  );
  await buildAll([toolScripts(source, output)], output);

  const server = createSocketServer(
    { os: hostOs(), dataDir, clock: systemClock, log: assert.fail },
    {
      name: "greet.sock",
      label: "greetings",
      maxRequestChars: 100,
      maxAnswerMs: 60_000,
      answer: (request) => `Hello, ${(request as { name: string }).name}`,
    },
  );
  t.after(server.close);
  await server.open();
  const args = [toolScript(agentToolsDir(output), "tamsel-greet-cli"), "Zoë"];
  const program = { command: process.execPath, args, env: { GREET_SOCK: server.path() } };
  // The command's own limit is longer than this one, so a timer or a socket that it left open would show.
  const greet = () => runProgram(program, { timeoutMs: 60_000 }).then(({ code, stdout }) => [code, stdout]);

  assert.deepEqual(await greet(), [0, "Hello, Zoë\n"]);
  server.close();
  assert.deepEqual(await greet(), [1, "unreachable\n"]);
});
