/** The variables by which the browser can read every file name. */
import { spawnSync } from "node:child_process";

const ASCII = "ANSI_X3.4-1968";

/**
 * On Linux the browser reads file names by its locale. Where the user's is plain C, or isn't installed, one with "ü" is
 * lost to it, and a profile below such a folder has no page store. It then gets a locale that every Linux has, and is told
 * the user's language apart from it.
 */
export function localeVariables(
  profile: string,
  env: Record<string, string | undefined> = process.env,
): Record<string, string> {
  if (process.platform !== "linux") return {};
  const named = env.LC_ALL || env.LC_CTYPE || env.LANG || "C";
  const isPlain = named === "C" || named === "POSIX";
  // Asking costs a program's start, and only a profile that can't be read is worth that.
  if (!isPlain && (!/[^\0-\x7f]/.test(profile) || charmapOf(env) !== ASCII)) return {};
  const language = env.LANGUAGE || env.LC_ALL || env.LC_MESSAGES || env.LANG;
  return { LC_ALL: "C.UTF-8", ...(language && { LANGUAGE: language }) };
}

function charmapOf(env: Record<string, string | undefined>): string {
  return (spawnSync("locale", ["charmap"], { env, encoding: "utf8" }).stdout ?? "").trim();
}
