/** Keeps a run of tests or benches apart from other runs, and from an app that was started from the same checkout. */
import { copyFileSync, existsSync, mkdirSync, readdirSync, rmSync } from "node:fs";
import { constants, tmpdir } from "node:os";
import { join } from "node:path";
import { isAlive } from "./build-output.ts";

const root = join(import.meta.dirname, "..");
/**
 * The folders of a run. Each has the id of the run's process in its name, so that the next run knows which
 * ones a killed run has left behind.
 */
const OWN = {
  /** The builds stay inside the checkout, where they find its packages. */
  build: [join(root, "build", "runs"), ""],
  /** The name is short, since the paths of sockets begin with it. */
  temporary: [tmpdir(), "tt-"],
  /** Homes on another disk than the temporary folder, as many computers have them. */
  homes: ["/dev/shm", "tamsel-homes-"],
} as const;

/**
 * Gives this process and its children a folder to build in and a folder for temporary files. Both go when the process
 * ends. Call it before `build.ts` is loaded.
 */
export function useOwnFolders(): void {
  mkdirSync(OWN.build[0], { recursive: true });
  removeKilledRuns();
  const build = makeOwn("build");
  // The app reads its version from beside its build.
  copyFileSync(join(root, "package.json"), join(build, "package.json"));
  const temporary = makeOwn("temporary");
  Object.assign(process.env, { TAMSEL_TEST_BUILD: join(build, "build"), TMPDIR: temporary, TEMP: temporary });
  if (existsSync(OWN.homes[0])) process.env.TAMSEL_TEST_HOMES = makeOwn("homes");

  // Node skips the listeners of "exit" when a signal ends it.
  for (const signal of ["SIGINT", "SIGTERM", "SIGHUP"] as const)
    process.on(signal, () => process.exit(128 + constants.signals[signal]));
}

function makeOwn(kind: keyof typeof OWN): string {
  const [parent, prefix] = OWN[kind];
  const folder = join(parent, `${prefix}${process.pid}`);
  // An earlier process may have had the same id.
  remove(folder);
  mkdirSync(folder, { mode: 0o700 });
  process.on("exit", () => remove(folder));
  return folder;
}

function removeKilledRuns(): void {
  for (const [parent, prefix] of Object.values(OWN)) {
    for (const name of existsSync(parent) ? readdirSync(parent) : []) {
      const pid = name.startsWith(prefix) ? Number(name.slice(prefix.length)) : Number.NaN;
      if (pid && !isAlive(pid)) remove(join(parent, name));
    }
  }
}

function remove(folder: string): void {
  try {
    rmSync(folder, { recursive: true, force: true, maxRetries: 3 });
  } catch (error) {
    console.error(`${folder} could not be removed: ${(error as Error).message}`);
  }
}
