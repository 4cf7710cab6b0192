import { existsSync, renameSync } from "node:fs";
import path from "node:path";
import type { Os } from "../../../platform/desktop.ts";
import { type Environment, hostOs, pathsOf } from "../../base/system.ts";

/** The computer a folder rule works for; whatever is left out is this process's own. */
export interface Surroundings {
  os?: Os;
  env?: Environment;
}

interface FolderMoves {
  existsSync(path: string): boolean;
  renameSync(from: string, to: string): void;
}

const PRODUCT = "Tamsel";
const EARLIER_PRODUCTS = ["ZenPod", "Quenbar"];

/**
 * The folder that holds everything the app keeps for the user. Call it once per launch, before anything reads app
 * data: a folder left by an earlier name of the product is renamed on the way. Nothing is created.
 */
export function resolveUserDataDir(
  home: string,
  {
    fs = { existsSync, renameSync },
    log = () => {},
    os = hostOs(),
    env = process.env,
  }: Surroundings & { fs?: FolderMoves; log?: (line: string) => void } = {},
): string {
  if (env.ZP_USER_DATA_DIR) {
    log(`data dir from ZP_USER_DATA_DIR: ${env.ZP_USER_DATA_DIR}`);
    return env.ZP_USER_DATA_DIR;
  }

  const { join } = pathsOf(os);
  const base = appSupportDir(home, { os, env });
  const current = join(base, PRODUCT);
  if (fs.existsSync(current)) return current;

  const earlierName = EARLIER_PRODUCTS.find((name) => fs.existsSync(join(base, name)));
  if (!earlierName) return current;

  const earlier = join(base, earlierName);
  try {
    // Never copy and delete instead: that could leave gigabytes of speech models half moved.
    fs.renameSync(earlier, current);
  } catch (error) {
    // A second launch at the same moment may have moved it; the earlier path would then be a new, empty folder.
    if (fs.existsSync(current)) return current;
    log(`data dir migration deferred, using ${earlierName}: ${(error as Error).message}`);
    return earlier;
  }
  log(`migrated data dir ${earlierName} to ${PRODUCT}`);
  return current;
}

/** Where this system's apps keep their data folders. */
export function appSupportDir(home: string, { os = hostOs(), env = process.env }: Surroundings = {}): string {
  const { join } = pathsOf(os);
  if (os === "darwin") return join(home, "Library", "Application Support");
  if (os === "win32") return env.APPDATA || join(home, "AppData", "Roaming");
  return xdgDir(env.XDG_DATA_HOME) ?? join(home, ".local", "share");
}

/** The value of an XDG folder variable. A relative one counts as unset, as every program on Linux treats it. */
export function xdgDir(value: string | undefined): string | undefined {
  return value && path.posix.isAbsolute(value) ? value : undefined;
}
