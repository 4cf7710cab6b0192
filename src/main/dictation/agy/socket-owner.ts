/** Which process is at the other end of a connection on this computer. */
import { readdir, readFile, readlink } from "node:fs/promises";
import type { Socket } from "node:net";
import type { Os } from "../../../platform/desktop.ts";
import { LIST_PARENTS, powerShell, type RunProgram, runProgram } from "../../base/programs/run-program.ts";
import { type Environment, hostOs } from "../../base/system.ts";

export interface OwnerParts {
  os?: Os;
  env: Environment;
  run?: RunProgram;
}

interface Question extends Omit<Required<OwnerParts>, "os"> {
  theirs: number;
  ours: number;
  /** The process that most likely has the connection. */
  root: number;
}

const LIMITS = { timeoutMs: 10_000 };

/** Whether the connection comes from that process or from one below it. False when nobody can tell. */
export async function isFromProcess(
  socket: Socket,
  root: number,
  { os = hostOs(), env, run = runProgram }: OwnerParts,
): Promise<boolean> {
  const [theirs, ours] = [socket.remotePort ?? 0, socket.localPort ?? 0];
  const owners = await OWNERS[os]({ theirs, ours, root, env, run });
  if (owners.length === 0) return false;
  if (owners.includes(root)) return true;
  const parents = await parentsOf({ os, env, run });
  return owners.some((owner) => isBelow(owner, root, parents));
}

const OWNERS: Record<Os, (question: Question) => Promise<number[]>> = {
  async linux({ theirs, ours, root }) {
    const table = await readFile("/proc/net/tcp", "utf8").catch(() => "");
    const hex = (port: number) => port.toString(16).toUpperCase().padStart(4, "0");
    const row = table
      .split("\n")
      .map((line) => line.trim().split(/\s+/))
      .find(([, local, remote]) => local?.endsWith(`:${hex(theirs)}`) && remote?.endsWith(`:${hex(ours)}`));
    const link = `socket:[${row?.[9]}]`;
    if (!row) return [];
    // The likely process is asked first: to look through all of them takes a busy computer a second.
    return (await holds(root, link)) ? [root] : holdersOf(link);
  },

  async darwin({ theirs, ours, run }) {
    const listing = {
      command: "/usr/sbin/lsof",
      args: ["-nP", `-iTCP:${theirs}`, "-sTCP:ESTABLISHED", "-Fpn"],
    };
    const { stdout } = await run(listing, LIMITS);
    // One record for each process: its id after "p", and after it the connection of each file after "n".
    return stdout
      .split(/^p(?=\d)/m)
      .filter((record) => record.includes(`:${theirs}->`) && record.includes(`:${ours}\n`))
      .map((record) => Number.parseInt(record, 10));
  },

  async win32({ theirs, ours, run, env }) {
    const root = env.SystemRoot || env.SYSTEMROOT || "C:\\Windows";
    const { stdout } = await run(
      { command: `${root}\\System32\\NETSTAT.EXE`, args: ["-ano", "-p", "TCP"] },
      LIMITS,
    );
    // The state's name follows the language of the system.
    const rows = stdout.matchAll(/^\s*TCP\s+\S+:(\d+)\s+\S+:(\d+)\s.*\s(\d+)\s*$/gm);
    return [...rows]
      .filter(([, local, remote]) => Number(local) === theirs && Number(remote) === ours)
      .map(([, , , pid]) => Number(pid));
  },
};

async function holdersOf(link: string): Promise<number[]> {
  const pids = (await readdir("/proc")).filter((name) => /^\d+$/.test(name)).map(Number);
  const found = await Promise.all(pids.map((pid) => holds(pid, link)));
  return pids.filter((_, at) => found[at]);
}

async function holds(pid: number, link: string): Promise<boolean> {
  // A process that has ended or belongs to somebody else has no files for us.
  const files = await readdir(`/proc/${pid}/fd`).catch(() => []);
  const links = await Promise.all(files.map((file) => readlink(`/proc/${pid}/fd/${file}`).catch(() => "")));
  return links.includes(link);
}

async function parentsOf({ os, env, run }: Required<OwnerParts>): Promise<Map<number, number>> {
  const listing =
    os === "win32" ? powerShell(env, LIST_PARENTS) : { command: "/bin/ps", args: ["-Ao", "pid=,ppid="] };
  const { stdout } = await run(listing, LIMITS);
  const rows = [...stdout.matchAll(/^\s*(\d+)\s+(\d+)(?:\s+(\d+))?\s*$/gm)];
  const began = new Map(rows.map(([, pid, , time = 0]) => [pid, Number(time)]));
  // On Windows an orphan keeps its parent's id, which a younger process may have by now.
  const real = rows.filter(([, pid, parent]) => (began.get(parent) ?? 0) <= began.get(pid)!);
  return new Map(real.map(([, pid, parent]) => [Number(pid), Number(parent)]));
}

function isBelow(pid: number, root: number, parents: Map<number, number>): boolean {
  const seen = new Set<number>();
  for (let at: number | undefined = pid; at && !seen.has(at); at = parents.get(at)) {
    if (at === root) return true;
    seen.add(at);
  }
  return false;
}
