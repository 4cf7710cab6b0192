import { randomUUID } from "node:crypto";
import nodeFs from "node:fs";
import { homedir } from "node:os";
import type { Os } from "../../../platform/desktop.ts";
import { hostOs, pathsOf } from "../../base/system.ts";
import { attempt } from "../../base/thrown.ts";
import { type Surroundings, xdgDir } from "./data-dir.ts";

export const BACKEND_LOG_NAME = "backend.log";
export const BACKEND_LOG_MAX_BYTES = 1024 * 1024;

/** Files that other programs append to; a folder where one of them is stuck is no place for logs. */
const SHARED_LOGS = [BACKEND_LOG_NAME, "timing.log", "dev-launcher.log"];

export interface LogSurroundings extends Surroundings {
  homeDir?: string;
}

type LogFolderFs = Pick<
  typeof nodeFs,
  "accessSync" | "closeSync" | "mkdirSync" | "openSync" | "statSync" | "unlinkSync" | "writeSync"
>;

/** The first folder that takes logs, created when missing; "" when there is none or a parent process found none. */
export function chooseLogDirectory({
  fs = nodeFs,
  os = hostOs(),
  ...surroundings
}: LogSurroundings & { fs?: LogFolderFs } = {}): string {
  const candidates = logDirectoryCandidates({ os, ...surroundings });
  return candidates.find((dir) => takesLogs(dir, os, fs)) ?? "";
}

export function logDirectoryCandidates({
  env = process.env,
  homeDir = homedir(),
  os = hostOs(),
}: LogSurroundings = {}): string[] {
  const explicit = env.TAMSEL_LOG_DIR ?? env.QUENBAR_LOG_DIR;
  // Set but empty is how a parent process passes on that it found no usable folder.
  if (explicit === "") return [];

  const logsOf = (product: string) => productLogs(product, { env, homeDir, os });
  const isDevelopment = Boolean(env.ZP_USER_DATA_DIR) || env.ZP_MOCK_KEYCHAIN === "1";
  const preferred = explicit ?? logsOf(isDevelopment ? "Tamsel Dev" : "Tamsel");
  // A development run never writes among the user's real logs; Windows has no folders of earlier products.
  if (isDevelopment || os === "win32") return [preferred];
  return [...new Set([preferred, logsOf("Tamsel"), logsOf("Quenbar"), logsOf("ZenPod")])];
}

function productLogs(product: string, { env, homeDir, os }: Required<LogSurroundings>): string {
  const { join } = pathsOf(os);
  if (os === "darwin") return join(homeDir, "Library", "Logs", product);
  if (os === "win32") return join(env.LOCALAPPDATA || join(homeDir, "AppData", "Local"), product, "Logs");
  return join(xdgDir(env.XDG_STATE_HOME) ?? join(homeDir, ".local", "state"), product, "Logs");
}

function takesLogs(dir: string, os: Os, fs: LogFolderFs): boolean {
  const { join } = pathsOf(os);
  try {
    fs.mkdirSync(dir, { recursive: true, mode: 0o700 });
    if (!SHARED_LOGS.every((name) => isMissingOrWritable(join(dir, name), fs))) return false;

    // A file of its own, so that the test changes no log.
    const probe = join(dir, `.tamsel-log-probe-${randomUUID()}`);
    const descriptor = fs.openSync(probe, "wx", 0o600);
    try {
      fs.writeSync(descriptor, "1");
    } finally {
      attempt(() => fs.closeSync(descriptor));
      attempt(() => fs.unlinkSync(probe));
    }
    return true;
  } catch {
    return false;
  }
}

function isMissingOrWritable(file: string, fs: LogFolderFs): boolean {
  try {
    if (!fs.statSync(file).isFile()) return false;
    fs.accessSync(file, nodeFs.constants.W_OK);
    return true;
  } catch (error) {
    return (error as NodeJS.ErrnoException).code === "ENOENT";
  }
}
