/**
 * Gets a fresh computer ready, then runs one of the scripts beside this file: `node scripts/setup.mjs start`.
 * Any Node from 18 on can run this one; the scripts themselves run with the Node that the packages bring.
 */
import { spawn, spawnSync } from "node:child_process";
import { copyFileSync, existsSync, mkdirSync, readFileSync, renameSync, symlinkSync } from "node:fs";
import nodeModule from "node:module";
import { constants } from "node:os";
import { delimiter, dirname, join } from "node:path";
import { fileURLToPath, pathToFileURL } from "node:url";

const root = dirname(dirname(fileURLToPath(import.meta.url)));
const isWindows = process.platform === "win32";
const packages = join(root, "node_modules");
const nodePackage = `node-${process.platform}-${process.arch}`;
const node = join(packages, nodePackage, "bin", isWindows ? "node.exe" : "node");
/** The packages' own Node runs this file too, once npm finds it there. After an update, that may be another one. */
const isOwnNode = process.execPath.startsWith(packages);
const lock = join(root, "package-lock.json");
const installedLock = join(packages, ".installed-lock.json");

// npm puts its own folders before the user's on the PATH, and "node-gyp-bin" is the last of its own. They are
// taken out: the app shall find what a terminal finds, and `npm ci` mustn't run with a Node that it is about
// to delete.
const folders = (process.env.PATH ?? "").split(delimiter);
const lastOfNpm = folders.findLastIndex((folder) => folder.endsWith("node-gyp-bin"));
process.env.PATH = folders.slice(lastOfNpm + 1).join(delimiter);
// npm names "vi" to its scripts if the user has chosen no editor. In the app's terminals, Git would open it in the
// place of the system's own choice.
if (process.env.npm_execpath && process.env.EDITOR === "vi") delete process.env.EDITOR;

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
  const { stdout } = spawnSync(isOwnNode ? process.execPath : node, [join(root, "scripts", "give-way.ts")], {
    encoding: "utf8",
  });
  if (!stdout) return;
  process.stdout.write(stdout);
  process.exit();
}

function installPackages() {
  console.log("Installing packages ...");
  if (isWindows && isOwnNode) {
    // Windows doesn't delete a program that runs, but lets it move.
    mkdirSync(join(root, "build"), { recursive: true });
    renameSync(process.execPath, join(root, "build", "replaced-node.exe"));
  }
  // There is an optional package with Node for each system. Some users' settings leave out all optional ones.
  const { status } = spawnSync("npm ci --include=dev --include=optional --ignore-scripts --loglevel=error", {
    cwd: root,
    shell: true,
    stdio: ["ignore", "ignore", "inherit"],
  });
  if (status !== 0 || !existsSync(node)) {
    const system = `${process.platform}-${process.arch}`;
    const reason =
      status === 0
        ? `there is no Node for ${system}, or npm could not get it`
        : "npm must reach its registry";
    console.error(`Installing packages failed: ${reason}.`);
    process.exit(1);
  }
  try {
    // Node lay here before. A user's list of what opens at login, and hooks for Claude, still name that place.
    symlinkSync(nodePackage, join(packages, "node"), "junction");
    // With this link npm runs this file in the packages' own Node. Up to version 10, npm leaves it out.
    if (!isWindows) symlinkSync(join("..", nodePackage, "bin", "node"), join(packages, ".bin", "node"));
  } catch {
    // It is there already, or the user has told npm to make no links.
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
