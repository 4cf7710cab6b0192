import assert from "node:assert/strict";
import { spawn, spawnSync } from "node:child_process";
import { once } from "node:events";
import { copyFileSync, cpSync, mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { after, beforeEach, test } from "node:test";
import { shellQuote } from "../src/main/clis/launch/posix-line.ts";

const folder = mkdtempSync(join(tmpdir(), "tamsel-setup-"));
const nodeFolder = `node_modules/node-${process.platform}-${process.arch}/bin`;
const write = (file: string, text: string) => writeFileSync(join(folder, file), text, { mode: 0o755 });
after(() => rmSync(folder, { recursive: true, force: true }));

/** A project whose `npm` only writes down that it was called, and brings this Node. */
beforeEach(() => {
  rmSync(folder, { recursive: true, force: true });
  for (const name of ["scripts", "bin"]) mkdirSync(join(folder, name), { recursive: true });
  cpSync(join(import.meta.dirname, "setup.mjs"), join(folder, "scripts/setup.mjs"));
  write("package-lock.json", "one");
  write("scripts/hello.ts", 'console.log("hello", ...process.argv.slice(2)); process.exitCode = 7;');
  write(
    "scripts/stay.ts",
    'process.on("SIGTERM", () => process.exit(5)); setInterval(() => {}, 1000); console.log("up");',
  );
  write(
    "bin/npm",
    `#!/bin/sh
echo "$@" >> npm-calls
[ -e offline ] && exit 1
# With the variables below, npm leaves out packages for development and optional ones, unless it is told otherwise.
case "$*" in *--include=dev*--include=optional*) ;; *) exit 0 ;; esac
[ -e no-links ] || mkdir -p node_modules/.bin
mkdir -p ${nodeFolder} && ln -sf ${shellQuote(process.execPath)} ${nodeFolder}/node`,
  );
});

const env = {
  ...process.env,
  // Some users set these in their profile.
  NODE_ENV: "production",
  npm_config_omit: "optional",
  PATH: `${folder}/node_modules/.bin:/npm/node-gyp-bin:${folder}/bin:${process.env.PATH}`,
};

function setUp(...words: string[]) {
  const { status, stdout, stderr } = spawnSync(
    process.execPath,
    [join(folder, "scripts/setup.mjs"), ...words],
    {
      env,
      encoding: "utf8",
    },
  );
  return { status, output: stdout, errors: stderr };
}

const installs = () => readFileSync(join(folder, "npm-calls"), "utf8").trim().split("\n").length;

test("packages are installed only when the lock file changed, and then the script runs", () => {
  assert.deepEqual(setUp("hello"), { status: 7, output: "Installing packages ...\nhello\n", errors: "" });
  assert.deepEqual(setUp("hello", "a b", "c"), { status: 7, output: "hello a b c\n", errors: "" });
  assert.equal(installs(), 1);
  write("package-lock.json", "two");
  setUp("hello");
  setUp("hello");
  assert.equal(installs(), 2);
});

test("the script has the user's editor, and not the one that npm names without any", () => {
  write("scripts/hello.ts", "console.log(process.env.EDITOR)");
  setUp("hello");
  const run = (own: object) =>
    spawnSync(process.execPath, [join(folder, "scripts/setup.mjs"), "hello"], {
      env: { ...env, npm_execpath: "npm-cli.js", ...own },
      encoding: "utf8",
    }).stdout;
  assert.equal(run({ EDITOR: "vi" }), "undefined\n");
  assert.equal(run({ EDITOR: "nano" }), "nano\n");
  assert.equal(run({ EDITOR: "vi", npm_execpath: "" }), "vi\n");
});

test("packages stay as they are while an app runs on them", () => {
  setUp("hello");
  write("package-lock.json", "two");
  write("scripts/start.ts", 'console.log("opened");');
  write("scripts/give-way.ts", 'console.log("It runs.");');
  assert.deepEqual(setUp("start"), { status: 0, output: "It runs.\n", errors: "" });
  assert.equal(installs(), 1);
  write("scripts/give-way.ts", "");
  assert.equal(setUp("start").output, "Installing packages ...\nopened\n");
});

test("npm starts the app with the Node that the packages brought", () => {
  setUp("hello");
  const node = join(folder, nodeFolder, "node");
  rmSync(node);
  copyFileSync(process.execPath, node);
  cpSync(join(folder, "scripts/hello.ts"), join(folder, "scripts/start.ts"));
  const words = [join(folder, "scripts/setup.mjs"), "start", "a b"];
  const { status, stdout } = spawnSync(join(folder, "node_modules/.bin/node"), words, {
    env,
    encoding: "utf8",
  });
  assert.deepEqual([status, stdout], [7, "hello a b\n"]);
});

test("what the system was told to start at login still finds Node in its earlier place", () => {
  setUp("hello");
  const { stdout } = spawnSync(join(folder, "node_modules/node/bin/node"), ["scripts/hello.ts"], {
    cwd: folder,
    encoding: "utf8",
  });
  assert.equal(stdout, "hello\n");
});

test("packages can be used where npm may make no links", () => {
  write("no-links", "");
  assert.deepEqual(setUp("hello"), { status: 7, output: "Installing packages ...\nhello\n", errors: "" });
});

test("a failed install is said, and tried again the next time", () => {
  write("offline", "");
  const { status, errors } = setUp("hello");
  assert.equal(status, 1);
  assert.match(errors, /^Installing packages failed: .*\n$/);
  rmSync(join(folder, "offline"));
  assert.equal(setUp("hello").status, 7);
});

test("a request to end reaches the script, and its answer comes back", async () => {
  const setup = spawn(process.execPath, [join(folder, "scripts/setup.mjs"), "stay"], { env, stdio: "pipe" });
  while (!String((await once(setup.stdout, "data"))[0]).includes("up"));
  setup.kill("SIGTERM");
  assert.deepEqual(await once(setup, "exit"), [5, null]);
});
