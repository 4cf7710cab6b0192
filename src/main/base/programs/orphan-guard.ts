/**
 * An app that is killed can end nothing. Its dev servers would go on. Its agents see their input close, but a CLI finishes
 * its turn first, waits for its background work without limit, and in a one-shot run has no open input at all. It would go
 * on changing files with nobody watching, beside the process that the next start resumes its session in. One that hangs
 * over a question, such as for its models, would stay for good.
 */
import { type ChildProcess, spawn } from "node:child_process";
import type { Socket } from "node:net";
import type { Os } from "../../../platform/desktop.ts";
import { hostOs } from "../system.ts";
import { isGroupAlive, type Leader, leaderOf, SHELL_SIGNAL } from "./process-group.ts";
import { LIST_PARENTS, type Program, powerShell, type RunProgram, runProgram } from "./run-program.ts";

/** A dev server has as long when the app stops it. */
const GRACE_S = 3;

/**
 * The guard's script. It is told of each group that begins (+ name id), and how that ends: let go (- name) or by the
 * failure of its program (! name). When its input ends, the app has.
 *
 * Some agents run each command in a group of its own, which would outlive them. Only while the agent lives does the system
 * tell whose child that is, and one that talks ends at once with the app. So the guard is told when to look (? name id).
 * What a finished command has left behind, such as a server, is no child of the agent, and stays. So does a further process
 * of the agent's own program.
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
 * The same for Windows, where the app's own children end with it, but not what those have started. A process keeps the id
 * of its parent when that has long ended, so what is older than the guarded one is no child of it.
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
/** How long an agent that goes on talking may put the guard's look off. */
const LATEST_LOOK_MS = 3000;
/** The app often asks several CLIs something in a row. */
const IDLE_MS = 5000;

/** By the name that the guard knows each by: an id may come again before its last owner is let go. */
const guarded = new Map<number, { leader: Leader; since: number }>();
let lastName = 0;
/** One for all, while there are any and shortly after. */
let guard: ChildProcess | null = null;
let idle: NodeJS.Timeout | undefined;

/** Ends what this child has started, and itself, if the app dies before it. */
export function killWhenAppDies(child: ChildProcess): void {
  // Windows does that by itself, unless the agent runs behind a PowerShell.
  if (hostOs() === "win32" && !/\bpowershell\.exe$/i.test(child.spawnfile)) return;
  child.once("close", guardGroup(child));
}

/** Also ends the commands that the agent runs when it dies itself: they would go on beside whoever takes its work up. */
export function guardAgent(child: ChildProcess): void {
  if (hostOs() === "win32") {
    killWhenAppDies(child);
    return;
  }
  const name = begin(child);
  // An agent tells of a command before it runs it, and then mostly waits in silence. Another may run in the background.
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

/** Ends the child's group if the app dies before it lets the group go, which is what the answer does. */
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
  // To start a process halts the app for a moment, and the agent's own start has just done that. What came in
  // meanwhile is answered in between.
  else setTimeout(startGuard, START_AFTER_MS);
  return name;
}

function letGo(name: number, how: "-" | "!" = "-"): void {
  if (!guarded.delete(name)) return;
  tell(`${how} ${name}`);
  if (guarded.size === 0) idle = setTimeout(endGuard, IDLE_MS).unref();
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
    for (const name of guarded.keys()) introduce(name);
  } catch {
    // A guard that fails to start is ignored: the agents have started, and work without one.
  }
}

/** The guard looks by itself when the leader began, which by now may have ended. */
function introduce(name: number): void {
  const { leader, since } = guarded.get(name)!;
  if (isGroupAlive(leader)) tell(`+ ${name} ${leader.pid} ${since}`);
}

function tell(line: string): void {
  guard?.stdin?.write(`${line}\n`);
}
