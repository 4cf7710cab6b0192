import path from "node:path";
import type { Os } from "../../platform/desktop.ts";

export type Environment = Readonly<Record<string, string | undefined>>;

/** The system this process runs on. For defaults and the program's start; a rule is given its `Os`. */
export function hostOs(): Os {
  if (process.platform === "darwin" || process.platform === "win32") return process.platform;
  return "linux";
}

export function pathsOf(os: Os): path.PlatformPath {
  return os === "win32" ? path.win32 : path.posix;
}

/**
 * The variables of a program that starts in this folder. Some programs know it only by `PWD`, which a shell
 * would set.
 */
export function envIn<Variables extends Environment | undefined>(env: Variables, cwd?: string): Variables {
  return env && cwd && hostOs() !== "win32" ? { ...env, PWD: cwd } : env;
}
