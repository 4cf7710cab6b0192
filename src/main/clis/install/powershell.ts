/** Windows PowerShell 5.1, which every Windows has and the makers' scripts are written for. */
import { win32 } from "node:path";
import type { Program } from "../../base/programs/run-program.ts";
import type { Environment } from "../../base/system.ts";
import { envValue } from "../launch/index.ts";

const FLAGS = ["-NoProfile", "-NonInteractive", "-ExecutionPolicy", "Bypass", "-Command"];

/** PowerShell on older systems connects with TLS 1.0 unless told otherwise. The makers' servers refuse it. */
const ALLOW_TLS_12 =
  "[Net.ServicePointManager]::SecurityProtocol = [Net.ServicePointManager]::SecurityProtocol -bor [Net.SecurityProtocolType]::Tls12";

export function runScriptFile(file: string, env: Environment): Program {
  return powershell(
    `${ALLOW_TLS_12}; Get-Content -Raw -Encoding UTF8 -LiteralPath ${quote(file)} | iex`,
    env,
  );
}

/** Adds a folder for the terminals that the user opens later: some installers leave the Path alone. */
export function addToUserPath(folder: string, env: Environment): Program {
  const statements = [
    `$dir = ${quote(folder)}`,
    "$key = [Microsoft.Win32.Registry]::CurrentUser.CreateSubKey('Environment')",
    // Unexpanded, so that an entry such as %USERPROFILE%\bin is written back as it was.
    "$old = [string]$key.GetValue('Path', '', [Microsoft.Win32.RegistryValueOptions]::DoNotExpandEnvironmentNames)",
    "$entries = @($old -split ';' | Where-Object { $_ } | ForEach-Object { [Environment]::ExpandEnvironmentVariables($_).TrimEnd('\\') })",
    "if ($entries -contains $dir.TrimEnd('\\')) { 'present'; exit }",
    "$key.SetValue('Path', ($old.TrimEnd(';') + ';' + $dir).TrimStart(';'), [Microsoft.Win32.RegistryValueKind]::ExpandString)",
    // Clearing any variable makes Windows tell running programs that the environment has changed.
    "[Environment]::SetEnvironmentVariable('TAMSEL_PATH_REFRESH', $null, 'User')",
    "'added'",
  ];
  return powershell(statements.join("; "), env);
}

function powershell(script: string, env: Environment): Program {
  const root = envValue(env, "SystemRoot") || "C:\\Windows";
  // With the module path of PowerShell 7, this one can't load commands that the installers use.
  const own = Object.entries(env).filter(([name]) => name.toLowerCase() !== "psmodulepath");
  return {
    command: win32.join(root, "System32/WindowsPowerShell/v1.0/powershell.exe"),
    args: [...FLAGS, script],
    env: Object.fromEntries(own),
  };
}

/** PowerShell takes the typographic apostrophes for quotes too. */
function quote(text: string): string {
  return `'${text.replaceAll(/['‘’‚‛]/g, "$&$&")}'`;
}
