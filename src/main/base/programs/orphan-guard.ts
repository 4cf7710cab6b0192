/**
 * Ends what the app has started when the app itself is killed.
 *
 * Otherwise dev servers would go on. Agents see their input close, but a CLI first finishes its turn, and
 * waits for its background work without limit. In a one-shot run it has no open input at all. It would go on
 * changing files with nobody watching, beside the process in which the app's next start resumes its session.
 * And a CLI that hangs when it is asked something, such as for its models, would stay for good.
 */
import { type ChildProcess, spawn } from "node:child_process";
import type { Socket } from "node:net";
import type { Os } from "../../../platform/desktop.ts";
import { hostOs } from "../system.ts";
import { isGroupAlive, type Leader, leaderOf, SHELL_SIGNAL } from "./process-group.ts";
import { LIST_PARENTS, type Program, powerShell, type RunProgram, runProgram } from "./run-program.ts";

/**
 * How long programs have from being asked to end to the kill signal. Dev servers have as long when the app
 * stops them.
 */
const GRACE_S = 3;

/**
 * The script of the guard, a process that outlives the app. The app tells it of each change in a line:
 * - `+ name id`: a process group has begun
 * - `? name id`: look which commands the agent of this group runs now
 * - `- name`: the group is let go
 * - `! name`: its program has failed, so end what is left of it
 *
 * When the input ends, the app has ended, and the guard ends all groups that are left.
 *
 * The guard has to look for commands in advance. Some agents run each command in a group of its own, which
 * outlives them, and only while the agent lives does the system tell whose child it is. An agent that is
 * talking when the app dies ends at once. What a finished command has left behind, such as a server, is no
 * child of the agent, and stays. So does another process of the agent's own program.
 */
const GUARD = `${SHELL_SIGNAL}
groups=" "
commands() {
  for id in $(ps -A -o pid= -o ppid= -o pgid= -o comm= | awk -v agent="$1" '
    { parent[$1] = $2; group[$1] = $3; program[$1] = $4 }
    END {
      for (id in parent) {
        by = parent[id]
        if (group[id] == id && group[by] == agent && program[id] != program[by]) print id
      }
    }'); do
    echo "$id=$(began "$id")"
  done
}
running() {
  for group; do [ "$(began "\${group%=*}")" != "\${group#*=}" ] || echo "$group"; done
}
end() {
  for group; do signal TERM "\${group%=*}" "\${group#*=}"; done
  sleep ${GRACE_S}
  for group; do signal KILL "\${group%=*}" "\${group#*=}"; done
}
while read -r change name id _; do
  case "$change$groups" in
    +*) groups="$groups$name=$id=$(began "$id") " ;;
    \\?*) eval "commands$name='$(commands "$id")'" ;;
    [-!]*" $name="*)
      rest=\${groups#* $name=}
      groups="\${groups%% $name=*} \${rest#* }"
      eval "last=\\$commands$name"
      [ "$change" = - ] || end "\${rest%% *}" $(running $last) &
      ;;
  esac
done
left=
for group in $groups; do
  eval "last=\\$commands\${group%%=*}"
  group=\${group#*=}
  left="$left $group $(commands "\${group%=*}") $(running $last)"
done
[ -z "$left" ] || end $left`;

/**
 * The same for Windows, where the app's own children end with it, but not what those have started. There a
 * process names its parent's id even when the parent has long ended and another one has the id. So a process
 * that is older than the guarded one is no child of it.
 */
const WINDOWS_GUARD = `
const { spawnSync } = require("node:child_process");
const run = (command, args) => spawnSync(command, args, { encoding: "utf8", windowsHide: true }).stdout;
const [lister, ...words] = process.argv.slice(1);
const guarded = new Map();
require("node:readline")
  .createInterface({ input: process.stdin })
  .on("line", (line) => {
    const [change, name, id, began] = line.split(" ");
    if (change === "+") guarded.set(name, { id, began: Number(began) });
    else guarded.delete(name);
  })
  .on("close", () => {
    if (guarded.size === 0) return;
    for (const [, pid, parent, began] of run(lister, words).matchAll(/(\\d+) (\\d+) (\\d+)/g))
      if ([...guarded.values()].some((group) => group.id === parent && group.began <= Number(began)))
        run("taskkill", ["/pid", pid, "/T", "/F"]);
  });`;

const START_AFTER_MS = 5;
const QUIET_MS = 1000;
/** The guard looks when an agent falls silent, or after this time if it goes on talking. */
const LATEST_LOOK_MS = 3000;
/** How long the guard stays with nothing to guard: the app often asks several CLIs something in a row. */
const IDLE_MS = 5000;

/**
 * What is guarded now, by the names that the guard is told. A process id won't do as a name: the system may
 * give it out again before its last owner is let go.
 */
const guarded = new Map<number, { leader: Leader; since: number }>();
let lastName = 0;
/** One guard for all groups. It runs while there are any, and for a moment after. */
let guard: ChildProcess | null = null;
let idle: NodeJS.Timeout | undefined;

/** Ends what this child has started, and itself, if the app dies before it. */
export function killWhenAppDies(child: ChildProcess): void {
  // Windows does that by itself, unless the agent runs behind a PowerShell.
  if (hostOs() === "win32" && !/\bpowershell\.exe$/i.test(child.spawnfile)) return;
  child.once("close", guardGroup(child));
}

/**
 * The same for an agent. If the agent dies by itself, the commands that it runs are ended too. They would go
 * on beside the agent that takes up its work.
 */
export function guardAgent(child: ChildProcess): void {
  if (hostOs() === "win32") {
    killWhenAppDies(child);
    return;
  }
  const name = begin(child);
  // The guard should look while commands run. An agent tells of a command before it runs it, and then mostly
  // waits in silence. But it may also talk on while one runs in the background.
  let talksSince = performance.now();
  const look = setTimeout(() => {
    talksSince = Number.POSITIVE_INFINITY;
    tell(`? ${name} ${child.pid}`);
  }, QUIET_MS).unref();
  child.stdout?.on("data", () => {
    const now = performance.now();
    talksSince = Math.min(talksSince, now);
    if (now - talksSince < LATEST_LOOK_MS) look.refresh();
  });
  child.once("exit", (code) => code !== 0 && letGo(name, "!"));
  child.once("close", () => letGo(name));
}

/** Ends the child's group if the app dies, until the returned function is called. */
export function guardGroup(child: ChildProcess): () => void {
  const name = begin(child);
  return () => letGo(name);
}

/** Answers the name that the guard knows the child's group by, or 0 when it never ran. */
function begin(child: ChildProcess): number {
  const leader = leaderOf(child);
  if (!leader) return 0;
  const name = ++lastName;
  guarded.set(name, { leader, since: Date.now() });
  clearTimeout(idle);
  if (guard) introduce(name);
  // Starting a process halts the app for a moment, and the agent's own start has just done that. So the app
  // first answers what has come in since.
  else setTimeout(startGuard, START_AFTER_MS);
  return name;
}

function letGo(name: number, how: "-" | "!" = "-"): void {
  if (!guarded.delete(name)) return;
  tell(`${how} ${name}`);
  if (guarded.size === 0) idle = setTimeout(endGuard, IDLE_MS).unref();
}

/** Runs a program that may hang. It is ended if the app dies. */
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
    // The guard gets a process group of its own, or a signal to the app's group would end it too.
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
      // Somebody has killed the guard, and the agents at work need another. A guard that ended by itself
      // can't run here, and is tried again with the next agent.
      if (signal) startGuard();
    });
    // The guard must not keep the app running.
    started.unref();
    (started.stdin as Socket).unref();
    for (const name of guarded.keys()) introduce(name);
  } catch {
    // A guard that fails to start is ignored: the agents have started, and work without one.
  }
}

/** Tells the guard of a group that still lives. The guard itself finds out when the group's leader began. */
function introduce(name: number): void {
  const { leader, since } = guarded.get(name)!;
  if (isGroupAlive(leader)) tell(`+ ${name} ${leader.pid} ${since}`);
}

function tell(line: string): void {
  guard?.stdin?.write(`${line}\n`);
}
