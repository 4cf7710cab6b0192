/** Keeps a run of tests or benches apart from other runs, and from an app that was started from the same checkout. */
import { copyFileSync, existsSync, mkdirSync, mkdtempSync, readdirSync, rmSync } from "node:fs";
import { constants, tmpdir } from "node:os";
import { join } from "node:path";
import { isAlive } from "./build-output.ts";

const root = join(import.meta.dirname, "..");
/** The builds stay inside the checkout, where they find its packages. */
const RUNS = join(root, "build", "runs");
const OTHER_DISK = "/dev/shm";
const HOMES = "tamsel-homes-";

/**
 * Gives this process and its children a folder to build in and a folder for temporary files. Both go when the process
 * ends. Call it before `build.ts` is loaded.
 */
export function useOwnFolders(): void {
  const run = join(RUNS, String(process.pid));
  mkdirSync(run, { recursive: true });
  removeKilledRuns();
  // The app reads its version from beside its build.
  copyFileSync(join(root, "package.json"), join(run, "package.json"));
  // The name is short, since the paths of sockets begin with it.
  const temporary = mkdtempSync(join(tmpdir(), "tt-"));
  Object.assign(process.env, { TAMSEL_TEST_BUILD: join(run, "build"), TMPDIR: temporary, TEMP: temporary });

  // Homes on another disk than the temporary folder, as many computers have them.
  const homes = join(OTHER_DISK, `${HOMES}${process.pid}`);
  if (existsSync(OTHER_DISK)) {
    mkdirSync(homes, { mode: 0o700 });
    process.env.TAMSEL_TEST_HOMES = homes;
  }

  process.on("exit", () => {
    for (const folder of [run, temporary, homes]) remove(folder);
  });
  // Node skips the listeners of "exit" when a signal ends it.
  for (const signal of ["SIGINT", "SIGTERM", "SIGHUP"] as const)
    process.on(signal, () => process.exit(128 + constants.signals[signal]));
}

function removeKilledRuns(): void {
  for (const name of readdirSync(RUNS)) if (!isAlive(Number(name))) remove(join(RUNS, name));
  for (const name of existsSync(OTHER_DISK) ? readdirSync(OTHER_DISK) : [])
    if (name.startsWith(HOMES) && !isAlive(Number(name.slice(HOMES.length)))) remove(join(OTHER_DISK, name));
}

function remove(folder: string): void {
  try {
    rmSync(folder, { recursive: true, force: true, maxRetries: 3 });
  } catch (error) {
    console.error(`${folder} could not be removed: ${(error as Error).message}`);
  }
}
