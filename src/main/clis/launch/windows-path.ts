/** The Path on Windows: names without letter case, programs found by their extension, the truth in the registry. */
import { readFileSync, statSync } from "node:fs";
import { win32 } from "node:path";
import { type RunProgram, runProgram } from "../../base/programs/run-program.ts";
import type { Environment } from "../../base/system.ts";
import { attempt } from "../../base/thrown.ts";
import { AGENT_BINARIES } from "./agent-binaries.ts";

/** All that the Windows rules ask of a computer, so that they can be tried on any. */
export interface WindowsComputer {
  env: Environment;
  home: string;
  isFile(file: string): boolean;
  /** Empty for a file that can't be read. */
  readText(file: string): string;
  run: RunProgram;
}

const DEFAULT_PATHEXT = ".COM;.EXE;.BAT;.CMD";
const REGISTRY_KEYS = [
  "HKCU\\Environment",
  "HKLM\\SYSTEM\\CurrentControlSet\\Control\\Session Manager\\Environment",
];
const REGISTRY_LIMIT_MS = 5_000;

export function realWindowsComputer(env: Environment, home: string): WindowsComputer {
  return {
    env,
    home,
    run: runProgram,
    isFile: (file) => attempt(() => statSync(file, { throwIfNoEntry: false })?.isFile()) ?? false,
    readText: (file) => attempt(() => readFileSync(file, "utf8")) ?? "",
  };
}

/** A CLI installed since the user signed in to Windows is on the registry's Path, not on the one the app got. */
export async function resolveLoginPath(computer: WindowsComputer): Promise<string> {
  const registered = await Promise.all(REGISTRY_KEYS.map((key) => registryPath(key, computer)));
  return withAgentDirs(mergePath(envValue(computer.env, "PATH"), registered.join(";")), computer);
}

export function withAgentDirs(pathValue: string, computer: WindowsComputer): string {
  const holding = agentInstallDirs(computer).filter((folder) =>
    AGENT_BINARIES.some((name) => resolveExecutable(name, folder, computer)),
  );
  return mergePath(pathValue, holding.join(";"));
}

/** Never a file without an extension: npm writes one beside each wrapper, and Windows can't run it. */
export function resolveExecutable(name: string, pathValue: string, { env, isFile }: WindowsComputer): string {
  if (!name) return "";
  const extensions = splitPath((envValue(env, "PATHEXT") || DEFAULT_PATHEXT).toLowerCase());
  const hasExtension = extensions.includes(win32.extname(name).toLowerCase());
  const names = hasExtension ? [name] : extensions.map((extension) => name + extension);
  const places = /[\\/]/.test(name)
    ? names.map((file) => win32.normalize(file))
    : splitPath(pathValue).flatMap((folder) => names.map((file) => win32.join(folder, file)));
  return places.find((file) => isFile(file)) ?? "";
}

export function mergePath(first: string, second: string): string {
  return splitPath(`${first};${second}`).join(";");
}

export function envValue(env: Environment, name: string): string {
  const sameName = ([key]: [string, unknown]) => key.toLowerCase() === name.toLowerCase();
  return env[name] ?? Object.entries(env).find(sameName)?.[1] ?? "";
}

/** A `%NAME%` without a value stays as it is written. */
export function expandEnvRefs(text: string, env: Environment): string {
  return text.replaceAll(/%([^%]+)%/g, (reference, name: string) => envValue(env, name) || reference);
}

function splitPath(pathValue: string): string[] {
  const entries = new Map<string, string>();
  for (const written of pathValue.split(";")) {
    const entry = written.trim().replace(/^"(.*)"$/, "$1");
    if (entry && !entries.has(entry.toLowerCase())) entries.set(entry.toLowerCase(), entry);
  }
  return [...entries.values()];
}

/** Empty when the query fails: many accounts have no Path of their own. */
async function registryPath(key: string, { env, run }: WindowsComputer): Promise<string> {
  const query = { command: "reg", args: ["query", key, "/v", "Path"] };
  const { ok, stdout } = await run(query, { timeoutMs: REGISTRY_LIMIT_MS });
  const value = /^\s*Path\s+REG_(?:EXPAND_)?SZ[ \t]+(.+)$/im.exec(stdout)?.[1];
  return ok && value ? expandEnvRefs(value.trim(), env) : "";
}

function agentInstallDirs({ env, home }: WindowsComputer): string[] {
  const roaming = envValue(env, "APPDATA") || win32.join(home, "AppData/Roaming");
  const local = envValue(env, "LOCALAPPDATA") || win32.join(home, "AppData/Local");
  return [
    win32.join(home, ".local/bin"),
    win32.join(roaming, "npm"),
    win32.join(local, "pnpm"),
    win32.join(home, ".bun/bin"),
    win32.join(local, "Volta/bin"),
    win32.join(home, ".grok/bin"),
    win32.join(local, "cursor-agent"),
    win32.join(home, ".kimi-code/bin"),
    win32.join(home, ".opencode/bin"),
    win32.join(local, "Programs/OpenAI/Codex/bin"),
    win32.join(local, "agy/bin"),
    win32.join(local, "Programs/muse"),
    win32.join(home, "scoop/shims"),
    envValue(env, "NVM_SYMLINK"),
  ].filter(Boolean);
}
