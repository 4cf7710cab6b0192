/**
 * An app that is killed can end nothing. Its agents see their input close, but a CLI finishes its turn first, waits
 * for its background work without limit, and in a one-shot run has no open input at all. It would go on changing files
 * with nobody watching, beside the process that the next start resumes its session in.
 */
import { type ChildProcess, spawn } from "node:child_process";
import { KILL_GRACE_MS } from "../engine-constants.ts";

/** The guard's script. A line on its input makes it exit; if the input ends without one, the app has died. */
const GUARD = `read -r _ || { kill -s TERM -- "-$1" && sleep ${KILL_GRACE_MS / 1000} && kill -s KILL -- "-$1"; }`;

/** Ends the group that this child leads if the app dies before it. Windows does that by itself, and has no `sh`. */
export function killWhenAppDies(child: ChildProcess): void {
  if (child.pid === undefined) return;
  try {
    // The guard gets a process group of its own, or a signal to the app's group would end it too.
    const guard = spawn("/bin/sh", ["-c", GUARD, "tamsel-orphan-guard", String(child.pid)], {
      cwd: "/",
      detached: true,
      stdio: ["pipe", "ignore", "ignore"],
    });
    for (const source of [guard, guard.stdin]) source?.on("error", () => {});
    child.once("close", () => guard.stdin?.end("\n"));
  } catch {
    // A guard that fails to start is ignored: the agent has started, and works without one.
  }
}
