/**
 * Which agent processes and Codex sessions the app started itself. The backend program watches every agent on the
 * computer, and names them "proc:<pid>" and "codex:<session>".
 */
import type { ChildProcess } from "node:child_process";
import { statSync } from "node:fs";
import { fieldsOf } from "../../../common/rules/loose-json.ts";
import type { Clock } from "../../base/clock.ts";
import { readJsonFile, writeWhole } from "../../base/files/whole-file.ts";
import { attempt } from "../../base/thrown.ts";

/** A report on a Codex run can come hours after it, and after a restart. */
const RETENTION_MS = 24 * 3_600_000;
const MAX_SESSIONS = 4096;
/** A report can come a little after the exit. Any longer, and a reused id would hide somebody else's agent. */
const PROCESS_GRACE_MS = 60_000;
const REMEMBER_AGAIN_MS = 60_000;
const MAX_FILE_BYTES = 1024 * 1024;
const CODEX_BANNER_BYTES = 8192;
const CODEX_ID = /^[0-9a-f]{8}(?:-[0-9a-f]{4}){3}-[0-9a-f]{12}$/i;

export type Ownership = ReturnType<typeof createOwnershipStore>;

/** The file only saves a needless notice, so one that can't be read or written is no failure. */
export function createOwnershipStore(file: string, clock: Pick<Clock, "now">) {
  let sessions: Map<string, number> | undefined;
  /** By process id: when the process exited, or null while it runs. */
  const processes = new Map<number, number | null>();

  const isRecent = (at: unknown): at is number =>
    typeof at === "number" && at > clock.now() - RETENTION_MS && at <= clock.now();
  const isOver = (exitedAt: number | null) => exitedAt !== null && clock.now() - exitedAt >= PROCESS_GRACE_MS;

  function pruned(entries: Iterable<[string, unknown]>): Map<string, number> {
    const kept = [...entries].flatMap(([id, at]) =>
      CODEX_ID.test(id) && isRecent(at) ? [[id.toLowerCase(), at] as const] : [],
    );
    return new Map(kept.sort((one, other) => one[1] - other[1]).slice(-MAX_SESSIONS));
  }

  function known(): Map<string, number> {
    sessions ??= pruned(Object.entries(fieldsOf(readSmallFile(file))));
    return sessions;
  }

  function remember(cli: string, sessionId: string): void {
    if (cli !== "codex" || !CODEX_ID.test(sessionId)) return;
    const id = sessionId.toLowerCase();
    const before = known().get(id);
    if (before !== undefined && clock.now() - before < REMEMBER_AGAIN_MS) return;
    sessions = pruned(known().set(id, clock.now()));
    const text = JSON.stringify(Object.fromEntries(sessions));
    // Where they can't be written, the sessions stay known for this run.
    attempt(() => writeWhole(file, text, { ownerOnly: true }));
  }

  function ownChildProcess(child: ChildProcess): void {
    const { pid, stderr } = child;
    if (!pid) return;
    for (const [other, exitedAt] of processes) if (isOver(exitedAt)) processes.delete(other);
    processes.set(pid, null);
    child.once("exit", () => processes.set(pid, clock.now()));

    // A one-shot Codex names its session here before it works. The listener stays, so that the pipe never
    // fills.
    let banner = "";
    stderr?.on("data", (piece: Buffer | string) => {
      if (banner.length > CODEX_BANNER_BYTES) return;
      banner += piece.toString();
      const id = /^session id: ([0-9a-f-]{36})[ \t\r]*\n/im.exec(banner.slice(0, CODEX_BANNER_BYTES))?.[1];
      if (id) remember("codex", id);
    });
  }

  function owns(target: string): boolean {
    if (target.startsWith("codex:"))
      return isRecent(known().get(target.slice("codex:".length).toLowerCase()));
    const exitedAt = /^proc:[1-9]\d*$/.test(target) ? processes.get(Number(target.slice(5))) : undefined;
    return exitedAt !== undefined && !isOver(exitedAt);
  }

  return { remember, ownChildProcess, owns };
}

function readSmallFile(file: string): unknown {
  try {
    const stored = statSync(file).size <= MAX_FILE_BYTES && readJsonFile(file);
    return stored && stored.state === "read" ? stored.value : null;
  } catch {
    return null;
  }
}
