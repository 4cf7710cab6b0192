/**
 * The folder at the front of an agent's PATH. A wrapper in it only starts its script with the app's own Node, so the
 * user's computer needs none.
 */
import { chmodSync, readFileSync, statSync } from "node:fs";
import { join } from "node:path";
import type { Os } from "../../platform/desktop.ts";
import { writeWhole } from "../base/files/whole-file.ts";
import { toolScript } from "../base/tool-scripts.ts";
import { shellQuote } from "../clis/index.ts";
import type { AgentCommand, Shadow } from "./agent-command.ts";

export interface CommandsFolder {
  os: Os;
  folder: string;
  execPath: string;
  toolsDir: string;
  /** For agents that only read: Node itself keeps the scripts from writing files and from starting programs. */
  onlyReads: boolean;
}

const TO_PRINT = ["--permission", "--allow-fs-read=*"];

/** `cmd.exe` reads a wrapper in an old code page, so what a path has outside ASCII must come in these. */
export function pathVariables({ os, execPath, toolsDir }: CommandsFolder): Record<string, string> {
  return os === "win32" ? { TAMSEL_NODE: execPath, TAMSEL_TOOLS: toolsDir } : {};
}

/**
 * Writes the command's files where they are missing or name another copy of the app, so an agent that already runs
 * gets the new ones at its next call. Answers the wrapper that the system itself can start. Throws what the disk says.
 */
export function writeToolCommand(place: CommandsFolder, command: AgentCommand): string {
  const { os, folder, execPath, toolsDir, onlyReads } = place;
  const words = [execPath, ...(onlyReads ? TO_PRINT : []), toolScript(toolsDir, `${command.name}-cli`)];
  for (const name of [command.name, ...(command.olderNames ?? [])]) {
    // Windows gets both: Git Bash runs the first, PowerShell and cmd.exe the second.
    keepProgram(join(folder, name), shellWrapper(command.wrapperComment, words));
    if (os === "win32")
      keepProgram(join(folder, `${name}.cmd`), batchWrapper(place, command.wrapperComment, words));
  }
  const shadow = onlyReads ? undefined : command.shadow;
  for (const name of shadow?.names ?? [])
    keepProgram(join(folder, name), shadowWrapper(folder, words, shadow!));
  return join(folder, os === "win32" ? `${command.name}.cmd` : command.name);
}

function shellWrapper(wrapperComment: readonly string[], words: string[]): string {
  const run = `exec ${words.map(shellQuote).join(" ")} "$@"`;
  return ["#!/bin/sh", ...wrapperComment.map((line) => `# ${line}`), run, ""].join("\n");
}

/**
 * Runs the command's script only while the app listens. Otherwise, also after the app was removed, the
 * system's program runs.
 */
function shadowWrapper(
  folder: string,
  words: string[],
  { wrapperComment, flag, needs, system }: Shadow,
): string {
  const [program, script, here] = [...words, folder].map(shellQuote);
  return [
    "#!/bin/sh",
    ...wrapperComment.map((line) => `# ${line}`),
    "# The system's program may have this one's name, and must not be this one.",
    `here=${here} PATH=":$PATH:"`,
    `while [ "$PATH" != "\${PATH#*:"$here":}" ]; do PATH="\${PATH%%:"$here":*}:\${PATH#*:"$here":}"; done`,
    `PATH="\${PATH#:}" PATH="\${PATH%:}"`,
    `if [ -S "$${needs}" ] && [ -x ${program} ] && [ -f ${script} ]; then`,
    `  exec ${program} ${script} ${flag} "$@"`,
    "fi",
    `exec ${system} "$@"`,
    "",
  ].join("\n");
}

function batchWrapper(place: CommandsFolder, wrapperComment: readonly string[], words: string[]): string {
  const needed = Object.entries(pathVariables(place)).filter(([, path]) => /[^ -~]/.test(path));
  const inBatch = (word: string): string => {
    const [name, path] = needed.find(([, path]) => word.startsWith(path)) ?? [];
    return name && path ? `%${name}%${inBatch(word.slice(path.length))}` : word.replaceAll("%", "%%");
  };
  const run = `${words.map((word) => `"${inBatch(word)}"`).join(" ")} %*`;
  return ["@echo off", ...wrapperComment.map((line) => `rem ${line}`), "setlocal", run, ""].join("\r\n");
}

function keepProgram(file: string, text: string): void {
  const found = statSync(file, { throwIfNoEntry: false });
  if (!found || readFileSync(file, "utf8") !== text) writeWhole(file, text);
  else if (found.mode & 0o100) return;
  chmodSync(file, 0o755);
}
