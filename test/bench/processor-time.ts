/** What processes cost, read from Linux's own lists. */
import { readdirSync, readFileSync } from "node:fs";
import { setTimeout } from "node:timers/promises";

const MS_PER_TICK = 10;

interface Running {
  pid: number;
  parent: number;
  /** The processor time so far. */
  ms: number;
  line: string;
}

/**
 * How much of a core the app takes during `watchMs`, in percent. This process and the app's browser count,
 * but not the agent and the backend.
 */
export async function processorShare(dataDir: string, watchMs: number) {
  const browserBefore = times(browserOf(dataDir));
  const mainBefore = process.cpuUsage();
  await setTimeout(watchMs);
  const { user, system } = process.cpuUsage(mainBefore);
  const browserMs = spent(browserBefore, times(browserOf(dataDir)));
  return { main: ((user + system) / 1000 / watchMs) * 100, browser: (browserMs / watchMs) * 100 };
}

/** The same for a process and all that it has started, or for those of them that `counts` picks. */
export async function processorShareOf(
  root: number,
  watchMs: number,
  counts = (_: Running) => true,
): Promise<number> {
  const before = times(family(root).filter(counts));
  await setTimeout(watchMs);
  return (spent(before, times(family(root).filter(counts))) / watchMs) * 100;
}

/**
 * The memory of a process and all that it has started, in MB, as if nothing else ran on the computer. What is
 * mapped from a file is counted once and whole. If it were shared out among all processes, the figure would
 * change by 100 MB with the number of other browsers that happen to run.
 */
export function memoryOf(root: number, counts = (_: Running) => true): number {
  let own = 0;
  /** How much of each file is mapped, in the process that has the most of it. */
  const files = new Map<string, number>();
  for (const { pid } of family(root).filter(counts)) {
    const rollup = read(`/proc/${pid}/smaps_rollup`);
    own += kbOf(rollup, "Pss_Anon") + kbOf(rollup, "Pss_Shmem");
    const mapped = new Map<string, number>();
    for (const mapping of read(`/proc/${pid}/smaps`).split(/^(?=[\da-f]+-[\da-f]+ )/m)) {
      const file = /^(?:\S+\s+){5}(\/.*)/.exec(mapping)?.[1];
      if (!file || /^\/(?:dev|memfd)/.test(file)) continue;
      const held = kbOf(mapping, "Rss") - kbOf(mapping, "Anonymous");
      mapped.set(file, (mapped.get(file) ?? 0) + held);
    }
    for (const [file, held] of mapped) files.set(file, Math.max(held, files.get(file) ?? 0));
  }
  return [...files.values()].reduce((sum, held) => sum + held, own) / 1024;
}

function kbOf(text: string, field: string): number {
  return Number(new RegExp(`^${field}:\\s+(\\d+)`, "m").exec(text)?.[1] ?? 0);
}

function browserOf(dataDir: string): Running[] {
  const browser = running().find(
    ({ parent, line }) => parent === process.pid && line.includes(`--user-data-dir=${dataDir}`),
  );
  if (!browser) throw new Error("The app's browser was not found.");
  return family(browser.pid);
}

function family(root: number): Running[] {
  const all = running();
  const found = all.filter(({ pid }) => pid === root);
  for (const { pid } of found) found.push(...all.filter(({ parent }) => parent === pid));
  return found;
}

const times = (processes: Running[]) => new Map(processes.map(({ pid, ms }) => [pid, ms]));

function spent(before: Map<number, number>, after: Map<number, number>): number {
  return [...after].reduce((sum, [pid, ms]) => sum + ms - (before.get(pid) ?? 0), 0);
}

function running(): Running[] {
  return readdirSync("/proc")
    .filter((name) => /^\d+$/.test(name))
    .flatMap((name) => {
      // The fields follow the program's name, which may hold spaces and brackets itself.
      const fields = read(`/proc/${name}/stat`).split(") ").at(-1)!.split(" ");
      if (fields.length < 13) return [];
      const ms = (Number(fields[11]) + Number(fields[12])) * MS_PER_TICK;
      return [{ pid: Number(name), parent: Number(fields[1]), ms, line: read(`/proc/${name}/cmdline`) }];
    });
}

/** Empty for a process that has ended meanwhile. */
function read(file: string): string {
  try {
    return readFileSync(file, "utf8");
  } catch {
    return "";
  }
}
