/** One install. It counts only when the program is found and tells its version: an exit code of 0 proves nothing. */
import { spawn } from "node:child_process";
import { rm, writeFile } from "node:fs/promises";
import { dirname, join } from "node:path";
import { stripVTControlCharacters } from "node:util";
import type { InstallFailure } from "../../../common/contract/records/clis.ts";
import { type AgentCli, CLI_FACTS } from "../../../common/rules/clis/agent-clis.ts";
import type { Analytics } from "../../base/analytics.ts";
import type { Clock } from "../../base/clock.ts";
import { temporaryIn } from "../../base/files/scratch.ts";
import { messageOf } from "../../base/page-registry.ts";
import { runGuarded } from "../../base/programs/orphan-guard.ts";
import { stopChild } from "../../base/programs/process-group.ts";
import { type Program, runProgram } from "../../base/programs/run-program.ts";
import { type AgentShell, preserveAliasLine, quoteLine, verifyLauncher } from "../launch/index.ts";
import { downloadScript } from "./download-script.ts";
import { classifyFailure, type Progress, readProgress, tail } from "./installer-output.ts";
import { addToUserPath, runScriptFile } from "./powershell.ts";
import { type InstallComputer, installFolder, manualCommand, RECIPES, scriptAddress } from "./recipes.ts";
import { parseVersion } from "./shell-runner.ts";

export interface InstallParts extends InstallComputer {
  shell: AgentShell;
  clock: Clock;
  analytics: Analytics;
}

export interface InstallWatcher {
  cancelled: AbortSignal;
  onProgress(progress: Progress): void;
  onChecking(): void;
}

export type InstallResult =
  | { status: "installed"; version: string; path: string }
  | { status: "failed"; kind: InstallFailure; detail: string }
  | { status: "cancelled" };

const INSTALL_LIMIT_MS = 20 * 60_000;
const TOOK_TOO_LONG = `Stopped after ${INSTALL_LIMIT_MS / 60_000} minutes with no result.`;
const GRACE_MS = 2_000;
/** A helper that the installer left running may keep its outputs open. */
const DRAIN_MS = 500;
const KEPT_OUTPUT_CHARS = 256 * 1024;
const PROOF_LIMITS = { timeoutMs: 60_000, maxBytes: 1024 * 1024 };

const failure = (kind: InstallFailure, detail: string): InstallResult => ({ status: "failed", kind, detail });

/** Never rejects. */
export async function installOne(
  cli: AgentCli,
  parts: InstallParts,
  watcher: InstallWatcher,
): Promise<InstallResult> {
  const { os, clock, shell } = parts;
  if (!scriptAddress(cli, parts)) {
    const where = `Download it from ${manualCommand(cli, parts)} and put it on your PATH.`;
    return cli === "opencode" && os === "win32"
      ? failure(
          "unsupported",
          `OpenCode for Windows is a downloadable binary, not an installer script. ${where}`,
        )
      : failure("failed", `No installer is known for ${cli}.`);
  }

  const tooLong = new AbortController();
  const cancelLimit = clock.after(INSTALL_LIMIT_MS, () => tooLong.abort());
  const stop = AbortSignal.any([watcher.cancelled, tooLong.signal]);
  const { code, output, kind } = await fetchAndRun(cli, parts, stop, watcher.onProgress);
  cancelLimit();
  if (watcher.cancelled.aborted) return { status: "cancelled" };
  if (tooLong.signal.aborted) return failure("network", `${tail(output)}\n${TOOK_TOO_LONG}`.trim());
  if (code !== 0) return failure(kind ?? classifyFailure(output, code), tail(output));

  watcher.onChecking();
  // The PATH as it is known may lack the program's folder. This check needs it, and the next turn too.
  await shell.warmLoginPath({ fresh: true });
  const { version, path, detail } = await verifyInstalled(cli, parts);
  if (!version) return failure(classifyFailure(output, code), tail(`${output}\n${detail}`));
  if (os === "win32")
    await runProgram(addToUserPath(installFolder(cli, parts), shell.runEnv()), { timeoutMs: 30_000 });
  return { status: "installed", version, path };
}

interface Ran {
  code: number;
  output: string;
  /** Set when the installer never ran. */
  kind?: InstallFailure;
}

async function fetchAndRun(
  cli: AgentCli,
  parts: InstallParts,
  stop: AbortSignal,
  onProgress: InstallWatcher["onProgress"],
): Promise<Ran> {
  const address = scriptAddress(cli, parts);
  const script = await downloadScript(address, stop).catch((error: Error) => messageOf(error.cause ?? error));
  if (typeof script === "string")
    return { code: 1, kind: "network", output: `Could not download ${address}: ${script}` };

  let folder = "";
  try {
    // Bash reads a script while it runs, so nobody else may write to it until the end.
    folder = parts.shell.newScratch("install");
    const file = join(folder, parts.os === "win32" ? "install.ps1" : "install.sh");
    await writeFile(file, script, { mode: 0o600 });
    await parts.shell.warmLoginPath();
    stop.throwIfAborted();
    return await run(installCommand(cli, file, parts), parts, stop, onProgress);
  } catch (error) {
    return { code: 1, output: `The installer could not start: ${messageOf(error)}` };
  } finally {
    if (folder) await rm(folder, { recursive: true, force: true }).catch(() => {});
  }
}

export function installCommand(cli: AgentCli, file: string, { os, shell, home }: InstallParts): Program {
  // Temporary files stay in this folder, where no agent's sandbox may write: what the installer unpacks
  // becomes the program.
  const env = shell.runEnv({ ...RECIPES[cli].env, ...temporaryIn(dirname(file)) });
  if (os === "win32") return runScriptFile(file, env);
  const args = cli === "cursor" ? ["-c", preserveAliasLine(quoteLine(["/bin/bash", file]))] : [file];
  return { command: "/bin/bash", args, env, cwd: home };
}

function run(
  { command, args, env, cwd }: Program,
  { os, clock }: InstallParts,
  stop: AbortSignal,
  onProgress: InstallWatcher["onProgress"],
): Promise<Ran> {
  const { promise, resolve, reject } = Promise.withResolvers<Ran>();
  const child = spawn(command, args, {
    env,
    cwd,
    detached: os !== "win32",
    stdio: ["ignore", "pipe", "pipe"],
    windowsHide: true,
  });
  child.on("error", reject);
  if (child.pid === undefined) return promise;
  let output = "";
  let cancelTimer = () => {};

  for (const stream of [child.stdout, child.stderr]) {
    let unfinished = "";
    stream.setEncoding("utf8").on("data", (piece: string) => {
      output = (output + piece).slice(-KEPT_OUTPUT_CHARS);
      const lines = (unfinished + piece).split(/[\r\n]+/);
      unfinished = lines.pop()!.slice(-1024);
      const read = (line: string) => readProgress(stripVTControlCharacters(line)) ?? [];
      // A download draws its one line over and over, and ends it only when it is done.
      const drawn = [unfinished].flatMap(read).filter((progress) => "p" in progress);
      for (const progress of [...lines.flatMap(read), ...drawn]) onProgress(progress);
    });
  }

  function askToEnd(): void {
    stopChild(child);
    cancelTimer = clock.after(GRACE_MS, () => stopChild(child, "SIGKILL"));
  }

  function finish(code: number | null): void {
    cancelTimer();
    child.stdout.destroy();
    child.stderr.destroy();
    resolve({ code: code ?? -1, output: stripVTControlCharacters(output) });
  }

  stop.addEventListener("abort", askToEnd);
  child.on("exit", (code) => {
    stop.removeEventListener("abort", askToEnd);
    cancelTimer();
    if (stop.aborted) stopChild(child, "SIGKILL");
    cancelTimer = clock.after(DRAIN_MS, () => setImmediate(finish, code));
  });
  child.on("close", finish);
  return promise;
}

/** The install folder is searched first, since an older program of that name may stand before it on the PATH. */
async function verifyInstalled(cli: AgentCli, parts: InstallParts) {
  const { shell } = parts;
  const place = { env: shell.runEnv({ PATH: installFolder(cli, parts) }), cwd: shell.home };
  const launcher = shell.launcherFor(CLI_FACTS[cli].command, place.env.PATH);
  const path = launcher.resolved;
  if (!path || launcher.error) return { version: "", path, detail: launcher.error ?? "" };
  if (cli === "cursor" && !(await verifyLauncher(launcher, place)).ok)
    return { version: "", path, detail: "The installed command did not identify itself as Cursor." };

  let detail = "";
  for (const query of cli === "grok" ? ["--version", "version"] : ["--version"]) {
    const program = { command: launcher.command, args: [...launcher.args, query], ...place };
    const { ok, stdout, stderr } = await runGuarded(program, PROOF_LIMITS);
    detail = `${stdout}\n${stderr}`;
    if (ok && parseVersion(detail)) return { version: parseVersion(detail), path, detail };
  }
  return { version: "", path, detail };
}
