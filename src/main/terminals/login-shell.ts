import { win32 } from "node:path";
import type { Os } from "../../platform/desktop.ts";
import { isProgram } from "../../platform/is-program.ts";
import type { Program } from "../base/programs/run-program.ts";
import type { Environment } from "../base/system.ts";

const PLAIN_PATH = /^\/[\w./+-]+$/;
/** The shells to try. Many Linux systems have no zsh. */
const USUAL_SHELLS = ["/bin/zsh", "/bin/bash"];

/** The shell that a terminal runs. As a login shell it builds the user's PATH itself. */
export function loginShell(os: Os, env: Environment, canRun = isProgram): Pick<Program, "command" | "args"> {
  if (os === "win32") {
    const root = env.SystemRoot || env.SYSTEMROOT || "C:\\Windows";
    return { command: win32.join(root, "System32/WindowsPowerShell/v1.0/powershell.exe"), args: ["-NoLogo"] };
  }
  const usable = [env.SHELL ?? "", ...USUAL_SHELLS].find((shell) => PLAIN_PATH.test(shell) && canRun(shell));
  return { command: usable ?? "/bin/sh", args: ["-l"] };
}

/**
 * Variables that bring bash back to the folder before its first prompt, since the user's start-up files may
 * leave it in another one. What the user has set stays as it was.
 */
export function stayingIn(folder: string, shell: string): Environment {
  if (!shell.endsWith("/bash")) return {};
  const first = `eval "$TAMSEL_FIRST_PROMPT"`;
  const steps = [
    `cd -- "$TAMSEL_FIRST_FOLDER"`,
    `PROMPT_COMMAND=\${PROMPT_COMMAND/'${first}'/:}`,
    "export -n PROMPT_COMMAND",
    '[ "$PROMPT_COMMAND" != : ] || unset PROMPT_COMMAND',
    "unset TAMSEL_FIRST_PROMPT TAMSEL_FIRST_FOLDER",
  ];
  return { PROMPT_COMMAND: first, TAMSEL_FIRST_PROMPT: steps.join("; "), TAMSEL_FIRST_FOLDER: folder };
}
