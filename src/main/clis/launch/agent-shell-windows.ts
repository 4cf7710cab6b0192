/**
 * Windows: a `.cmd` is never started as one. `cmd.exe` acts on `%`, `&` and `^` even inside its own quotes, so text
 * from a chat must never reach it.
 */
import { win32 } from "node:path";
import type { Environment } from "../../base/system.ts";
import { readCmdShim } from "./cmd-wrapper.ts";
import { directLauncher, type Launcher, type LaunchRules } from "./launch-rules.ts";
import {
  envValue,
  mergePath,
  realWindowsComputer,
  resolveExecutable,
  resolveLoginPath,
  type WindowsComputer,
  withAgentDirs,
} from "./windows-path.ts";

/** What follows `-File` reaches the script as plain texts, and is never read as PowerShell. */
const POWERSHELL_FLAGS = ["-NoProfile", "-NonInteractive", "-ExecutionPolicy", "Bypass", "-File"];

export function windowsRules(computer: WindowsComputer): LaunchRules {
  return {
    pathOf: (env) => envValue(env, "PATH"),
    isPathName: (name) => name.toUpperCase() === "PATH",
    mergePath,
    readLogin: async () => ({ path: await resolveLoginPath(computer) }),
    withAgentDirs: (pathValue) => withAgentDirs(pathValue, computer),
    resolveExecutable: (name, pathValue) => resolveExecutable(name, pathValue, computer),

    launcherFor(name, pathValue) {
      const resolved = resolveExecutable(name, pathValue, computer);
      if (!/\.(cmd|bat)$/i.test(resolved)) return directLauncher(name, resolved);
      const error = `Tamsel could not read ${win32.basename(resolved)} to start it without a shell`;
      return unwrap(resolved, pathValue, computer) ?? { ...directLauncher(name, resolved), error };
    },
  };
}

export function gitBashOf(env: Environment, home: string): string {
  return findGitBash(realWindowsComputer(env, home));
}

/** Never a `bash.exe` from the Path: that one is WSL's, and would run a command inside Linux. */
export function findGitBash(computer: WindowsComputer, pathValue = envValue(computer.env, "PATH")): string {
  const { env, isFile } = computer;
  const git = resolveExecutable("git.exe", pathValue, computer);
  const under = (folder: string, file: string) => folder && win32.join(folder, file);
  const places = [
    envValue(env, "CLAUDE_CODE_GIT_BASH_PATH"),
    under(git, "../../bin/bash.exe"),
    under(envValue(env, "ProgramFiles"), "Git/bin/bash.exe"),
    under(envValue(env, "ProgramW6432"), "Git/bin/bash.exe"),
    under(envValue(env, "LOCALAPPDATA"), "Programs/Git/bin/bash.exe"),
    "C:\\Program Files\\Git\\bin\\bash.exe",
  ];
  return places.find((file) => file && isFile(file)) ?? "";
}

function unwrap(wrapper: string, pathValue: string, computer: WindowsComputer): Launcher | null {
  const target = readCmdShim(wrapper, computer);
  if (!target) return null;
  if (target.kind === "node") {
    const { localNode, script } = target;
    const runtime = computer.isFile(localNode)
      ? localNode
      : resolveExecutable("node.exe", pathValue, computer);
    return runtime ? { command: runtime, args: [script], resolved: wrapper } : null;
  }
  if (target.kind === "exe") {
    const { exe, script } = target;
    return { command: exe, args: script ? [script] : [], resolved: wrapper };
  }
  if (!win32.isAbsolute(target.exe)) return null;
  return { command: target.exe, args: [...POWERSHELL_FLAGS, target.script], resolved: wrapper };
}
