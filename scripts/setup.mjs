/**
 * Gets a fresh computer ready, then runs one of the scripts beside this file: `node scripts/setup.mjs start`.
 * Any Node from 18 on can run this one; the scripts themselves run with the Node that the packages bring.
 */
import { spawn, spawnSync } from "node:child_process";
import { copyFileSync, existsSync, mkdirSync, readFileSync, renameSync } from "node:fs";
import nodeModule from "node:module";
import { constants } from "node:os";
import { delimiter, dirname, join } from "node:path";
import { fileURLToPath, pathToFileURL } from "node:url";

const root = dirname(dirname(fileURLToPath(import.meta.url)));
const isWindows = process.platform === "win32";
const node = join(root, "node_modules", "node", "bin", isWindows ? "node.exe" : "node");
const lock = join(root, "package-lock.json");
const installedLock = join(root, "node_modules", ".installed-lock.json");

// npm puts its own folders before the user's on the PATH, and "node-gyp-bin" is the last of its own. They are
// taken out: the app shall find what a terminal finds, and `npm ci` mustn't run with a Node that it is about
// to delete.
const folders = (process.env.PATH ?? "").split(delimiter);
const lastOfNpm = folders.findLastIndex((folder) => folder.endsWith("node-gyp-bin"));
process.env.PATH = folders.slice(lastOfNpm + 1).join(delimiter);

const [, , command, ...options] = process.argv;
const isInstalled = existsSync(installedLock) && readFileSync(lock).equals(readFileSync(installedLock));
if (!isInstalled) {
  if (["start", "watch"].includes(command)) giveWay();
  installPackages();
}
// The user waits for the app, and to start another Node would take longer than all that is done here. So this
// process becomes the app's.
if (command === "start" && isInstalled && process.execPath === node) await runHere();
else run();

/**
 * Ends this process if the app is running. The packages that are still there run the script. Without any, no
 * app can be running on them.
 */
function giveWay() {
  const { stdout } = spawnSync(node, [join(root, "scripts", "give-way.ts")], { encoding: "utf8" });
  if (!stdout) return;
  process.stdout.write(stdout);
  process.exit();
}

function installPackages() {
  console.log("Installing packages ...");
  if (isWindows && process.execPath === node) {
    // Windows doesn't delete a program that runs, but lets it move.
    mkdirSync(join(root, "build"), { recursive: true });
    renameSync(node, join(root, "build", "replaced-node.exe"));
  }
  const { status } = spawnSync("npm ci --include=dev --loglevel=error", {
    cwd: root,
    shell: true,
    stdio: ["ignore", "ignore", "inherit"],
  });
  if (status !== 0 || !existsSync(node)) {
    console.error(
      "Installing packages failed: npm must reach its registry and may not skip install scripts.",
    );
    process.exit(1);
  }
  copyFileSync(lock, installedLock);
}

async function runHere() {
  process.chdir(root);
  process.argv = [node, script(), ...options];
  // The cache also keeps the scripts without their types, which Node takes long to remove.
  nodeModule.enableCompileCache(join(root, "build", "compiled"));
  await import(pathToFileURL(script()).href);
}

function script() {
  return join(root, "scripts", `${command}.ts`);
}

function run() {
  if (process.execve && !isWindows) {
    // The script takes this process over, so that none stays behind only to wait. An old Node can't do that.
    // But once the packages are installed, npm starts this file with theirs, which can.
    process.chdir(root);
    process.execve(node, [node, script(), ...options], process.env);
  }
  const child = spawn(node, [script(), ...options], { cwd: root, stdio: "inherit" });
  for (const signal of ["SIGINT", "SIGTERM", "SIGHUP"]) {
    process.on(signal, () => {
      // A terminal sends Ctrl+C to the child as well, and a second one would cut its quit short.
      if (signal !== "SIGINT" || !process.stdin.isTTY) child.kill(signal);
    });
  }
  child.on("exit", (code, signal) => process.exit(code ?? 128 + constants.signals[signal]));
}
