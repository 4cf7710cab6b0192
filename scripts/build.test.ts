import assert from "node:assert/strict";
import { spawn } from "node:child_process";
import { once } from "node:events";
import { mkdirSync, readdirSync, readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { createInterface } from "node:readline";
import { type TestContext, test } from "node:test";
import { systemClock } from "../src/base/clock.ts";
import { runProgram } from "../src/base/run-program.ts";
import { createSocketServer } from "../src/base/socket-server.ts";
import { hostOs } from "../src/base/system.ts";
import { agentToolsDir, toolScript } from "../src/base/tool-scripts.ts";
import { scratchFolder } from "../test/folders.ts";
import { buildAll, mainProcess, page, toolScripts } from "./build.ts";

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

test("a command is found by its file's name, and asks the app through a real socket", async (t) => {
  const [source, output, dataDir] = [scratchFolder(t), scratchFolder(t), scratchFolder(t)];
  mkdirSync(join(source, "greetings"));
  writeFileSync(
    join(source, "greetings/tamsel-greet-cli.tool.ts"),
    `import { askApp } from ${JSON.stringify(join(import.meta.dirname, "../src/base/socket-client.ts"))};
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
  // The command's own limit is longer than this, so a timer or a socket that it left open would show.
  const greet = () => runProgram(program, { timeoutMs: 60_000 }).then(({ code, stdout }) => [code, stdout]);

  assert.deepEqual(await greet(), [0, "Hello, Zoë\n"]);
  server.close();
  assert.deepEqual(await greet(), [1, "unreachable\n"]);
});
