/**
 * The small PowerShell scripts that do what only Windows' own calls can: watch a key, and press some. Each runs beside
 * the app and talks to it in lines of JSON.
 */
import { spawn } from "node:child_process";
import { createInterface } from "node:readline";
import { type Fields, isFields, parseJson } from "../../../../common/rules/loose-json.ts";
import { messageOf } from "../../../base/page-registry.ts";
import { type Program, powerShell } from "../../../base/programs/run-program.ts";
import type { Environment } from "../../../base/system.ts";

export interface ScriptEvents {
  heard(record: Fields): void;
  /** Called once when the script ends, unless it was stopped. The reason is empty if it ended by itself. */
  ended(reason: string): void;
}

export interface ScriptRun {
  send(record: object): void;
  /** Ends the script. What it still says is ignored. */
  stop(): void;
}

export type StartScript = (script: string, events: ScriptEvents) => ScriptRun;

export const powerShellScripts =
  (env: Environment): StartScript =>
  (script, events) =>
    startScript(scriptProgram(env, script), events);

function scriptProgram(env: Environment, script: string): Program {
  // The module path of a newer PowerShell hides the compiler from the one that comes with Windows.
  const own = Object.entries(env).filter(([name]) => name.toUpperCase() !== "PSMODULEPATH");
  const encoded = Buffer.from(script, "utf16le").toString("base64");
  return {
    command: powerShell(env, "").command,
    args: ["-NoProfile", "-NonInteractive", "-EncodedCommand", encoded],
    env: Object.fromEntries(own),
  };
}

export function startScript({ command, args, env }: Program, { heard, ended }: ScriptEvents): ScriptRun {
  const child = spawn(command, args, { env, windowsHide: true, stdio: ["pipe", "pipe", "ignore"] });
  let isOver = false;

  function end(reason: string): void {
    if (isOver) return;
    isOver = true;
    child.kill();
    ended(reason);
  }

  createInterface({ input: child.stdout }).on("line", (line) => {
    const record = parseJson(line);
    if (!isOver && isFields(record)) heard(record);
  });
  child.on("error", (error) => end(messageOf(error)));
  child.on("exit", () => end(""));
  child.stdin.on("error", (error) => end(messageOf(error)));

  return {
    send: (record) => void (isOver || child.stdin.write(`${JSON.stringify(record)}\n`)),
    stop() {
      isOver = true;
      // The script ends by itself when its input does.
      child.stdin.end();
      child.kill();
    },
  };
}
