/** How much memory the app and its agents take: the processes below the app's own, never those of a like name. */
import { readFile } from "node:fs/promises";
import type { MemoryUsage } from "../../common/contract/memory-usage.ts";
import type { Os } from "../../platform/desktop.ts";
import type { Clock } from "../base/clock.ts";
import { type Program, powerShell, type RunPlainly } from "../base/programs/run-program.ts";
import type { Environment } from "../base/system.ts";

/** PowerShell takes a second to start, so its answer is given again for a while, a failed one too. */
const WINDOWS_REUSE_MS = 15_000;

/** One line without a double quote, since it travels as one argument. The counters may be switched off. */
const WINDOWS_PROCESS_QUERY = [
  "$ErrorActionPreference = 'Stop';",
  "try { Get-CimInstance Win32_PerfFormattedData_PerfProc_Process -Property IDProcess,CreatingProcessID,WorkingSetPrivate",
  "| Where-Object { $_.IDProcess -gt 0 }",
  "| ForEach-Object { '{0} {1} {2}' -f $_.IDProcess, $_.CreatingProcessID, [math]::Floor($_.WorkingSetPrivate / 1024) } }",
  "catch { Get-CimInstance Win32_Process -Property ProcessId,ParentProcessId,WorkingSetSize",
  "| Where-Object { $_.ProcessId -gt 0 }",
  "| ForEach-Object { '{0} {1} {2}' -f $_.ProcessId, $_.ParentProcessId, [math]::Floor($_.WorkingSetSize / 1024) } }",
].join(" ");

interface ProcessRow {
  pid: number;
  ppid: number;
  rssKb: number;
}

export interface ReaderParts {
  os: Os;
  env: Environment;
  clock: Clock;
  rootPid: number;
  /** These two are asked at every reading: pages come and go, and the backend restarts. */
  shellPids(): Promise<number[]>;
  backendPid(): number | undefined;
  run: RunPlainly;
}

/** Calls that come while a reading runs share it. */
export function createMemoryUsageReader(parts: ReaderParts): () => Promise<MemoryUsage> {
  const { os, clock } = parts;
  let last: { reading: Promise<MemoryUsage>; staleAt: number } | undefined;

  return () => {
    if (last && clock.steady() < last.staleAt) return last.reading;
    const own = { reading: measure(parts), staleAt: Number.POSITIVE_INFINITY };
    last = own;
    return own.reading.finally(() => {
      own.staleAt = os === "win32" ? clock.steady() + WINDOWS_REUSE_MS : 0;
    });
  };
}

async function measure(parts: ReaderParts): Promise<MemoryUsage> {
  const { os, env, rootPid, run } = parts;
  const listing: Program =
    os === "win32"
      ? powerShell(env, WINDOWS_PROCESS_QUERY)
      : { command: "/bin/ps", args: ["-Ao", "pid=,ppid=,rss="] };
  const [table, shellPids] = await Promise.all([
    run(listing, { timeoutMs: os === "win32" ? 15_000 : 4000 }),
    parts.shellPids().catch(() => []),
  ]);
  const rows = table.ok ? parseProcessTable(table.stdout) : [];
  if (rows.length === 0) return { ok: false };

  // A browser has helpers below it that it doesn't name.
  const ownRoots = [...shellPids, parts.backendPid() ?? 0].filter((pid) => pid !== rootPid);
  const own = new Set([rootPid, ...descendantsOf(rows, ownRoots)]);
  const tree = [...descendantsOf(rows, [...own])];
  const shares = os === "linux" ? await Promise.all(tree.map(proportionalBytes)) : [];
  const hasShares = shares.some((bytes) => bytes !== undefined);
  const resident = new Map(rows.map(({ pid, rssKb }) => [pid, rssKb * 1024]));
  const sums = { appBytes: 0, agentBytes: 0 };
  for (const [index, pid] of tree.entries())
    sums[own.has(pid) ? "appBytes" : "agentBytes"] += shares[index] ?? resident.get(pid) ?? 0;
  const totalBytes = sums.appBytes + sums.agentBytes;
  return {
    ok: true,
    ...sums,
    totalBytes,
    measure: hasShares ? "footprint" : "resident",
    processCount: tree.length,
  };
}

function parseProcessTable(text: string): ProcessRow[] {
  return [...text.matchAll(/^[ \t]*(\d+)[ \t]+(\d+)[ \t]+(\d+)[ \t]*$/gm)].map(([, pid, ppid, rssKb]) => ({
    pid: Number(pid),
    ppid: Number(ppid),
    rssKb: Number(rssKb),
  }));
}

/** The roots and all processes below them. Ids wrap round, so a child may be listed before its parent. */
function descendantsOf(rows: ProcessRow[], roots: number[]): Set<number> {
  const children = Map.groupBy(rows, ({ ppid }) => ppid);
  const found = new Set(roots.filter((pid) => pid > 0));
  for (const parent of found) for (const { pid } of children.get(parent) ?? []) found.add(pid);
  return found;
}

/**
 * A process's share of the pages it uses, swapped ones included. The resident size would count what a browser's
 * processes have in common once for each. Undefined when the process has ended or is closed to us.
 */
async function proportionalBytes(pid: number): Promise<number | undefined> {
  const text = await readFile(`/proc/${pid}/smaps_rollup`, "utf8").catch(() => "");
  const sizes = [...text.matchAll(/^(?:Swap)?Pss:\s+(\d+)/gm)];
  return sizes.length > 0 ? sizes.reduce((sum, [, kb]) => sum + Number(kb) * 1024, 0) : undefined;
}
