/** A `.cmd` file can't be started without a shell, so it is read to learn which program it would start. */
import { win32 } from "node:path";
import { envValue, expandEnvRefs, type WindowsComputer } from "./windows-path.ts";

export type WrapperTarget =
  /** `localNode` may not exist. */
  | { kind: "node"; script: string; localNode: string }
  /** `script` is for a program that runs one. */
  | { kind: "exe"; exe: string; script?: string }
  | { kind: "powershell"; exe: string; script: string };

/** The line of a wrapper by npm or pnpm that starts a script with Node. */
const NODE_SCRIPT = /(?:"%_prog%"|^\s*node)\s+"(?:%dp0%|%~dp0)([^"]+)"\s+%\*/im;
/** The line of our own launchers. */
const PROGRAM_AND_SCRIPT = /^@"([a-z]:[^"]+\.exe)"\s+"([a-z]:[^"]+)"\s+%\*/im;
const NPM_ITSELF = /SET\s+"NP[MX]_CLI_JS=(?:%dp0%|%~dp0)([^"]+)"/i;
const POWERSHELL_SCRIPT = /"([^"\r\n]*\\powershell\.exe)".*-File\s+"(?:%dp0%|%~dp0)([^"]+\.ps1)"\s+%\*/i;
const CURSOR_SCRIPT =
  /^%SystemRoot%\\System32\\WindowsPowerShell\\v1\.0\\powershell\.exe.*-File\s+"%SCRIPT_DIR%\\cursor-agent\.ps1"\s+%\*\s*$/im;
const CURSOR_FOLDER = /set "SCRIPT_DIR=%~dp0"/i;
const NATIVE_PROGRAM = /"(?:%dp0%|%~dp0)([^"]+\.exe)"\s+%\*/i;

/** Null for a wrapper that is written in none of the known ways. */
export function readCmdShim(wrapper: string, { env, readText }: WindowsComputer): WrapperTarget | null {
  const text = readText(wrapper);
  const beside = (file: string) => win32.join(win32.dirname(wrapper), file);

  const script = (NODE_SCRIPT.exec(text) ?? NPM_ITSELF.exec(text))?.[1];
  if (script) return { kind: "node", script: beside(script), localNode: beside("node.exe") };

  const [, program, itsScript] = PROGRAM_AND_SCRIPT.exec(text) ?? [];
  if (program && itsScript) return { kind: "exe", exe: program, script: itsScript };

  const [, powershell, powershellScript] = POWERSHELL_SCRIPT.exec(text) ?? [];
  if (powershell && powershellScript) {
    return { kind: "powershell", exe: expandEnvRefs(powershell, env), script: beside(powershellScript) };
  }

  if (CURSOR_SCRIPT.test(text) && CURSOR_FOLDER.test(text)) {
    const systemRoot = envValue(env, "SystemRoot") || "C:\\Windows";
    const exe = win32.join(systemRoot, "System32/WindowsPowerShell/v1.0/powershell.exe");
    return { kind: "powershell", exe, script: beside("cursor-agent.ps1") };
  }

  const exe = NATIVE_PROGRAM.exec(text)?.[1];
  return exe ? { kind: "exe", exe: beside(exe) } : null;
}
