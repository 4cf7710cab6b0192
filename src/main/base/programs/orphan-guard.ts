/**
 * An app that is killed can end nothing. Its agents see their input close, but a CLI finishes its turn first, waits
 * for its background work without limit, and in a one-shot run has no open input at all. It would go on changing files
 * with nobody watching, beside the process that the next start resumes its session in. One that hangs over a question,
 * such as for its models, would stay for good.
 */
import { type ChildProcess, spawn } from "node:child_process";
import type { Socket } from "node:net";
import type { Os } from "../../../platform/desktop.ts";
import { hostOs } from "../system.ts";
import { KILL_GRACE_MS } from "./process-group.ts";
import { LIST_PARENTS, type Program, powerShell, type RunProgram, runProgram } from "./run-program.ts";

/** The guard's script. It is told of each group that begins (+) and ends (-); when its input ends, the app has. */
const GUARD = `
groups=" "
while read -r change group; do
  case "$change$groups" in
    +*) groups="$groups$group " ;;
    -*" $group "*) groups="\${groups%% $group *} \${groups#* $group }" ;;
  esac
done
set -- $groups
[ $# = 0 ] && exit
for group; do kill -s TERM -- "-$group"; done
sleep ${KILL_GRACE_MS / 1000}
for group; do kill -s KILL -- "-$group"; done`;

/** The same for Windows, where the app's own children end with it, but not what those have started. */
const WINDOWS_GUARD = `
const { spawnSync } = require("node:child_process");
const run = (command, args) => spawnSync(command, args, { encoding: "utf8", windowsHide: true }).stdout;
const [lister, ...words] = process.argv.slice(1);
const guarded = new Set();
require("node:readline")
  .createInterface({ input: process.stdin })
  .on("line", (line) => guarded[line[0] === "+" ? "add" : "delete"](line.slice(2)))
  .on("close", () => {
    if (guarded.size === 0) return;
    for (const [, pid, parent] of run(lister, words).matchAll(/(\\d+) (\\d+)/g))
      if (guarded.has(parent)) run("taskkill", ["/pid", pid, "/T", "/F"]);
  });`;

const START_AFTER_MS = 5;
/** The app often asks several CLIs something in a row. */
const IDLE_MS = 5000;

const guarded = new Set<number>();
/** One for all agents, while there are any and shortly after. */
let guard: ChildProcess | null = null;
let idle: NodeJS.Timeout | undefined;

/** Ends what this child has started, and itself, if the app dies before it. */
export function killWhenAppDies(child: ChildProcess): void {
  const { pid, spawnfile } = child;
  // Windows does that by itself, unless the agent runs behind a PowerShell.
  if (pid === undefined || (hostOs() === "win32" && !/\bpowershell\.exe$/i.test(spawnfile))) return;
  guarded.add(pid);
  clearTimeout(idle);
  if (guard) tell("+", pid);
  // To start a process halts the app for a moment, and the agent's own start has just done that. What came in
  // meanwhile is answered in between.
  else setTimeout(startGuard, START_AFTER_MS);
  child.once("close", () => {
    guarded.delete(pid);
    tell("-", pid);
    if (guarded.size === 0) idle = setTimeout(endGuard, IDLE_MS).unref();
  });
}

/** For a program that may hang over what it is asked. */
export const runGuarded: RunProgram = (program, limits) =>
  runProgram(program, {
    ...limits,
    onStart(child) {
      limits.onStart?.(child);
      killWhenAppDies(child);
    },
  });

function endGuard(): void {
  guard?.stdin?.end();
  guard = null;
}

export function guardFor(os: Os, env = process.env): Pick<Program, "command" | "args"> {
  if (os !== "win32") return { command: "/bin/sh", args: ["-c", GUARD, "tamsel-orphan-guard"] };
  const { command, args } = powerShell(env, LIST_PARENTS);
  return { command: process.execPath, args: ["-e", WINDOWS_GUARD, "--", command, ...args] };
}

function startGuard(): void {
  if (guard || guarded.size === 0) return;
  try {
    // It gets a process group of its own, or a signal to the app's group would end it too.
    const { command, args } = guardFor(hostOs());
    const started = spawn(command, args, {
      cwd: "/",
      detached: true,
      windowsHide: true,
      stdio: ["pipe", "ignore", "ignore"],
    });
    for (const source of [started, started.stdin]) source.on("error", () => {});
    guard = started;
    started.once("close", (_code, signal) => {
      if (guard !== started) return;
      guard = null;
      // Whoever killed it, the agents at work need another. One that can't run is tried again with the next agent.
      if (signal) startGuard();
    });
    // It must not be what keeps the app running.
    started.unref();
    (started.stdin as Socket).unref();
    for (const pid of guarded) tell("+", pid);
  } catch {
    // A guard that fails to start is ignored: the agents have started, and work without one.
  }
}

function tell(change: "+" | "-", pid: number): void {
  guard?.stdin?.write(`${change} ${pid}\n`);
}
