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
 * In percent of a core over the next while. The app's own processes count, and not those of the agent or the backend.
 */
export async function processorShare(dataDir: string, watchMs: number) {
  const browserBefore = times(browserOf(dataDir));
  const mainBefore = process.cpuUsage();
  await setTimeout(watchMs);
  const { user, system } = process.cpuUsage(mainBefore);
  const browserMs = spent(browserBefore, times(browserOf(dataDir)));
  return { main: ((user + system) / 1000 / watchMs) * 100, browser: (browserMs / watchMs) * 100 };
}

/** The share of a process and all that it started, or of those of them that `counts` names. */
export async function processorShareOf(
  root: number,
  watchMs: number,
  counts = (_: Running) => true,
): Promise<number> {
  const before = times(family(root).filter(counts));
  await setTimeout(watchMs);
  return (spent(before, times(family(root).filter(counts))) / watchMs) * 100;
}

/** In MB, with its share of what several processes hold together. */
export function memoryOf(root: number, counts = (_: Running) => true): number {
  const sizes = family(root)
    .filter(counts)
    .map(({ pid }) => Number(/^Pss:\s+(\d+)/m.exec(read(`/proc/${pid}/smaps_rollup`))?.[1] ?? 0));
  return sizes.reduce((sum, size) => sum + size, 0) / 1024;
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
