import { readdirSync, readFileSync } from "node:fs";
import { setTimeout } from "node:timers/promises";

const MS_PER_TICK = 10;

/** In percent of a core over the next while. The app's own processes count, and not those of the agent or the backend. */
export async function processorShare(dataDir: string, watchMs: number) {
  const browserBefore = browserTimes(dataDir);
  const mainBefore = process.cpuUsage();
  await setTimeout(watchMs);
  const { user, system } = process.cpuUsage(mainBefore);
  let browserMs = 0;
  for (const [pid, ms] of browserTimes(dataDir)) browserMs += ms - (browserBefore.get(pid) ?? 0);
  return { main: ((user + system) / 1000 / watchMs) * 100, browser: (browserMs / watchMs) * 100 };
}

/** The processor time so far of the browser and of all that it started, by process id. */
function browserTimes(dataDir: string): Map<string, number> {
  const all = readdirSync("/proc").flatMap((pid) => (/^\d+$/.test(pid) ? (readProcess(pid) ?? []) : []));
  const family = all.filter(
    ({ parent, line }) => parent === String(process.pid) && line.includes(`--user-data-dir=${dataDir}`),
  );
  if (family.length === 0) throw new Error("The app's browser was not found.");
  for (const { pid } of family) family.push(...all.filter(({ parent }) => parent === pid));
  return new Map(family.map(({ pid, ms }) => [pid, ms]));
}

function readProcess(pid: string) {
  try {
    // The fields follow the program's name, which may hold spaces and brackets itself.
    const fields = readFileSync(`/proc/${pid}/stat`, "utf8").split(") ").at(-1)!.split(" ");
    const ms = (Number(fields[11]) + Number(fields[12])) * MS_PER_TICK;
    return { pid, parent: fields[1], ms, line: readFileSync(`/proc/${pid}/cmdline`, "utf8") };
  } catch {
    return null;
  }
}
