/**
 * Runs the cases of `test/real/` against the real agent CLIs. `npm run test:real -- word` runs only those whose name
 * holds that text.
 *
 * The CLIs get no network, no login and no variable of this computer: they run in namespaces of their own, as an
 * ordinary user, and see the checkout read-only.
 */
import { spawnSync } from "node:child_process";
import {
  chmodSync,
  existsSync,
  mkdirSync,
  mkdtempSync,
  renameSync,
  rmdirSync,
  rmSync,
  writeFileSync,
} from "node:fs";
import { homedir, tmpdir } from "node:os";
import { join, relative } from "node:path";
import { installName, REAL_CLIS, type RealCli, versionVariable } from "../test/real/real-clis.ts";

const NOBODY = 65534;

const root = join(import.meta.dirname, "..");
/** All checkouts share this folder: one CLI is hundreds of megabytes. */
const cache = join(process.env.XDG_CACHE_HOME || join(homedir(), ".cache"), "tamsel", "real-clis");
const isRoot = process.getuid?.() === 0;

mkdirSync(cache, { recursive: true });
const trial = isolated(["true"], "pipe");
if (trial.status !== 0) {
  const reason = trial.error?.message ?? trial.stderr.trim();
  console.error(
    `Nothing was run. The real CLIs run only in a network namespace, which takes Linux with unshare, mount, ip and setpriv, and either root or user namespaces.\n${reason}`,
  );
  process.exit(1);
}
for (const cli of REAL_CLIS) {
  settleVersion(cli);
  install(cli);
}
const cases = [relative(root, process.execPath), "test/real/run.ts", process.argv[2] ?? ""];
process.exit(isolated(cases, "inherit").status ?? 1);

/** Replaces a tag, such as "latest", by the version that it stands for today. */
function settleVersion(cli: RealCli): void {
  const asked = process.env[versionVariable(cli)];
  if (!asked) return;
  const words = ["view", `${cli.npmPackage}@${asked}`, "version"];
  const { stdout } = spawnSync("npm", words, { stdio: ["ignore", "pipe", "inherit"], encoding: "utf8" });
  const version = stdout?.trim();
  if (!version) {
    console.error(`npm knows no ${cli.npmPackage} ${asked}.`);
    process.exit(1);
  }
  console.log(`Trying ${cli.npmPackage} ${version}.`);
  process.env[versionVariable(cli)] = version;
}

/** An install gets its name only when it is whole, so one that was cut short is never used. */
function install(cli: RealCli): void {
  const folder = join(cache, installName(cli));
  if (existsSync(folder)) return;
  const version = process.env[versionVariable(cli)] || cli.version;
  console.log(`Installing ${cli.npmPackage} ${version} in ${cache} ...`);
  const partial = mkdtempSync(`${folder}.partial-`);
  const words = ["install", "--ignore-scripts", "--loglevel=error"];
  // With `--prefix`, npm would pass over the computer's own settings, such as its registry and certificates.
  writeFileSync(join(partial, "package.json"), "{}");
  const { status } = spawnSync("npm", [...words, `${cli.npmPackage}@${version}`], {
    cwd: partial,
    stdio: ["ignore", "ignore", "inherit"],
  });
  chmodSync(partial, 0o755);
  if (status === 0 && !existsSync(folder)) renameSync(partial, folder);
  rmSync(partial, { recursive: true, force: true });
  if (existsSync(folder)) return;
  console.error(`Installing ${cli.npmPackage} failed: npm must reach its registry.`);
  process.exit(1);
}

/**
 * Runs a command in namespaces of its own. Its /tmp is a new one, with the checkout and the cache in it,
 * because these may lie where only root can look. The CLIs also keep folders under /tmp that a later run
 * under another account may not enter. The other places that the cases write to are new too, so nothing of it
 * stays, however they end.
 */
function isolated(command: string[], stdio: "pipe" | "inherit") {
  const place = mkdtempSync(join(tmpdir(), "tamsel-real-"));
  const prepare = `set -e
    ip link set lo up
    mount -t tmpfs tmpfs "$PWD"
    cd "$PWD"
    mkdir checkout clis
    mount --bind -o ro "$1" checkout
    mount --bind -o ro "$2" clis
    cd /
    mount --no-mtab --move "$OLDPWD" /tmp
    mount -t tmpfs tmpfs /dev/shm
    mount -t tmpfs tmpfs /var/tmp
    cd /tmp/checkout
    shift 2
    exec "$@"`;
  // Changing the user undoes `--kill-child`, so the same is asked for again.
  const asUser = isRoot
    ? ["setpriv", `--reuid=${NOBODY}`, `--regid=${NOBODY}`, "--clear-groups", "--pdeathsig=KILL"]
    : ["unshare", `--map-user=${NOBODY}`, `--map-group=${NOBODY}`];
  const namespaces = ["--net", "--pid", "--fork", "--mount-proc", "--kill-child"];
  if (!isRoot) namespaces.push("--map-root-user");
  const env = {
    PATH: "/usr/sbin:/usr/bin:/sbin:/bin",
    HOME: "/tmp",
    TMPDIR: "/tmp",
    TAMSEL_REAL_CLIS: "/tmp/clis",
    TAMSEL_REAL_TRAFFIC: process.env.TAMSEL_REAL_TRAFFIC,
    ...Object.fromEntries(REAL_CLIS.map(versionVariable).map((name) => [name, process.env[name]])),
  };
  const words = [...namespaces, "sh", "-c", prepare, "sh", root, cache, ...asUser, ...command];
  const outcome = spawnSync("unshare", words, { cwd: place, env, stdio, encoding: "utf8" });
  // Removed only when empty, so that nothing can be deleted through a mount.
  rmdirSync(place);
  return outcome;
}
