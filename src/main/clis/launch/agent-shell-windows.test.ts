import assert from "node:assert/strict";
import test from "node:test";
import { batchLauncher } from "../../../../stand-ins/launchers.ts";
import { failedRun } from "../../base/programs/run-program.ts";
import type { Environment } from "../../base/system.ts";
import { createAgentShell } from "./agent-shell.ts";
import { findGitBash } from "./agent-shell-windows.ts";
import { readCmdShim } from "./cmd-wrapper.ts";
import type { WindowsComputer } from "./windows-path.ts";

const { raw } = String;
const POWERSHELL = raw`\System32\WindowsPowerShell\v1.0\powershell.exe`;
const NODE_WRAPPER = raw`endLocal & "%_prog%"  "%dp0%\node_modules\cli\cli.js" %*`;
const PNPM_WRAPPER = [
  "@SETLOCAL",
  raw`@IF EXIST "%~dp0\node.exe" (`,
  raw`  "%~dp0\node.exe"  "%~dp0\..\cli\cli.js" %*`,
  ") ELSE (",
  "  @SET PATHEXT=%PATHEXT:;.JS;=;%",
  raw`  node  "%~dp0\..\cli\cli.js" %*`,
  ")",
  "",
].join("\r\n");
const MUSE_WRAPPER = raw`"%SystemRoot%${POWERSHELL}" -NoProfile -File "%~dp0muse.ps1" %*`;

function windows(
  files: Record<string, string>,
  env: Environment,
  registry: Record<string, string> = {},
): WindowsComputer {
  return {
    env,
    home: raw`C:\Users\jo`,
    isFile: (file) => file in files,
    readText: (file) => files[file] ?? "",
    async run({ args: [, key = ""] }) {
      const value = registry[key.slice(0, 4)];
      if (!value) return failedRun("not found");
      return {
        ok: true,
        code: 0,
        stdout: `\r\n${key}\r\n    Path    REG_EXPAND_SZ    ${value}\r\n\r\n`,
        stderr: "",
      };
    },
  };
}

function shellOn(computer: WindowsComputer) {
  return createAgentShell({ os: "win32", env: computer.env, home: computer.home, windows: computer });
}

test("the Path is the app's, then the registry's, then the install folders that hold a CLI", async () => {
  const files = {
    "C:\\Users\\jo\\AppData\\Roaming\\npm\\codex.cmd": "",
    "C:\\Users\\jo\\.bun\\bin\\codex": "",
    "D:\\nvm\\agy.exe": "",
  };
  const env = { Path: raw`"C:\A";c:\a; ;C:\B`, UserProfile: raw`C:\Users\jo`, nvm_symlink: raw`D:\nvm` };
  const shell = shellOn(
    windows(files, env, { HKCU: raw`%USERPROFILE%\bin;%UNSET%\x`, HKLM: raw`c:\b;C:\Windows` }),
  );
  const expected = raw`C:\A;C:\B;C:\Users\jo\bin;%UNSET%\x;C:\Windows;C:\Users\jo\AppData\Roaming\npm;D:\nvm`;

  assert.equal(await shell.warmLoginPath(), expected);
  const variables = shell.runEnv({ path: raw`E:\own` });
  assert.deepEqual(Object.keys(variables), ["UserProfile", "nvm_symlink", "PATH"]);
  assert.equal(variables.PATH, raw`E:\own;${expected}`);
});

test("a program starts without a shell, however it was installed", () => {
  const words = ["-p", "100%PATH% & it's\n^", ""];
  const cases: [files: Record<string, string>, front: string[]][] = [
    [{ "C:\\a\\x": "", "C:\\b\\x.cmd": "", "C:\\b\\x.exe": "" }, [raw`C:\b\x.exe`]],
    [
      { "C:\\b\\x.cmd": NODE_WRAPPER, "C:\\a\\node.exe": "", "C:\\b\\node.exe": "" },
      [raw`C:\b\node.exe`, raw`C:\b\node_modules\cli\cli.js`],
    ],
    [
      { "C:\\b\\x.cmd": raw`SET "NPX_CLI_JS=%~dp0\npx-cli.js"`, "C:\\a\\node.exe": "" },
      [raw`C:\a\node.exe`, raw`C:\b\npx-cli.js`],
    ],
    [{ "C:\\a\\x.cmd": PNPM_WRAPPER, "C:\\b\\node.exe": "" }, [raw`C:\b\node.exe`, raw`C:\cli\cli.js`]],
    [
      { "C:\\a\\x.cmd": batchLauncher(raw`C:\Jürgen\node.exe`, raw`C:\our own\x.ts`) },
      [raw`C:\Jürgen\node.exe`, raw`C:\our own\x.ts`],
    ],
    [{ "C:\\a\\x.bat": raw`"%dp0%\bin\real.exe"   %*` }, [raw`C:\a\bin\real.exe`]],
    [
      { "C:\\a\\x.cmd": MUSE_WRAPPER },
      [
        raw`D:\Win${POWERSHELL}`,
        "-NoProfile",
        "-NonInteractive",
        "-ExecutionPolicy",
        "Bypass",
        "-File",
        raw`C:\a\muse.ps1`,
      ],
    ],
    [{}, ["x"]],
  ];
  for (const [files, front] of cases) {
    const launch = shellOn(windows(files, { Path: raw`C:\a;C:\b`, SYSTEMROOT: raw`D:\Win` })).launchFor(
      "x",
      words,
    );
    assert.ok(launch.ok);
    assert.deepEqual([launch.command, ...launch.args], [...front, ...words]);
  }
});

test("Cursor's wrapper, whose PowerShell is not in quotes, is read too", () => {
  const lines = [
    'set "SCRIPT_DIR=%~dp0"',
    raw`%SystemRoot%${POWERSHELL} -NoProfile -File "%SCRIPT_DIR%\cursor-agent.ps1" %*`,
    "",
  ];
  const wrapper = raw`C:\c\cursor-agent.cmd`;
  assert.deepEqual(readCmdShim(wrapper, windows({ [wrapper]: lines.join("\r\n") }, {})), {
    kind: "powershell",
    exe: raw`C:\Windows${POWERSHELL}`,
    script: raw`C:\c\cursor-agent.ps1`,
  });
});

test("a wrapper that is unknown, has no node or names no real PowerShell is refused", () => {
  for (const text of ["@call other %*", NODE_WRAPPER, MUSE_WRAPPER]) {
    assert.deepEqual(shellOn(windows({ "C:\\a\\x.cmd": text }, { Path: raw`C:\a` })).launchFor("x", []), {
      ok: false,
      error: "Tamsel could not read x.cmd to start it without a shell",
    });
  }
});

test("Git's bash is found by the user's setting, by git or where it is installed, never on the Path", () => {
  const env = {
    Path: raw`C:\Windows;D:\Git\cmd`,
    CLAUDE_CODE_GIT_BASH_PATH: raw`E:\own.exe`,
    LOCALAPPDATA: raw`C:\L`,
  };
  const places = [raw`E:\own.exe`, raw`D:\Git\bin\bash.exe`, raw`C:\L\Programs\Git\bin\bash.exe`];
  for (let first = 0; first <= places.length; first++) {
    const present = [raw`C:\Windows\bash.exe`, raw`D:\Git\cmd\git.exe`, ...places.slice(first)];
    const files = Object.fromEntries(present.map((file) => [file, ""]));
    assert.equal(findGitBash(windows(files, env)), places[first] ?? "");
  }
});
