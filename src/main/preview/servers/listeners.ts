/** The servers that run in a folder, whoever has started them: an agent, or the user in a terminal. */
import { readdir, readFile, readlink } from "node:fs/promises";
import { relative, sep } from "node:path";
import type { Os } from "../../../platform/desktop.ts";
import { type RunProgram, runProgram } from "../../base/programs/run-program.ts";
import { isInside, realFolder, WORKTREE_DIR_NAME } from "../../projects/index.ts";

export interface Listener {
  /** 0 where only its address is known. */
  pid: number;
  port: number;
  /** Empty where it isn't known beyond its port. */
  url: string;
  /** The script of the folder's own package that it runs in. Empty when there is none, or the system doesn't tell. */
  script: string;
  command: string;
}

interface Process extends Pick<Listener, "pid" | "script" | "command"> {
  cwd: string;
  ports: number[];
}

const LIMITS = { timeoutMs: 5000 };

/** Lowest port first: what a server opens for its own tools mostly lies higher. */
export async function listenersIn(folder: string, os: Os, run: RunProgram = runProgram): Promise<Listener[]> {
  const real = await realFolder(folder);
  if (!real) return [];
  const found = await PROCESSES[os]((cwd) => isOfPlace(cwd, real), run);
  return found
    .flatMap(({ pid, ports, cwd, script, command }) =>
      ports.map((port) => ({ pid, port, url: "", script: cwd === real ? script : "", command })),
    )
    .sort((one, other) => one.port - other.port);
}

/** A worktree lies in its project's folder, and has servers of its own. */
export function isOfPlace(cwd: string, folder: string): boolean {
  return isInside(cwd, folder) && !relative(folder, cwd).split(sep).includes(WORKTREE_DIR_NAME);
}

/** Windows doesn't tell in which folder a program works. */
const PROCESSES: Record<Os, (isMeant: (cwd: string) => boolean, run: RunProgram) => Promise<Process[]>> = {
  async linux(isMeant) {
    const ports = await portsBySocket();
    const pids = (await readdir("/proc")).filter((name) => /^\d+$/.test(name));
    const found = await Promise.all(pids.map((pid) => processOf(Number(pid), isMeant, ports)));
    return found.filter((process) => process !== null);
  },

  async darwin(isMeant, run) {
    const ask = async (...words: string[]) =>
      (await run({ command: "/usr/sbin/lsof", args: ["-nP", ...words, "-Fcn"] }, LIMITS)).stdout;
    // One record for each process: its id after "p", its program after "c", and what each of its files is after "n".
    const records = (text: string) =>
      text
        .split(/^p(?=\d)/m)
        .slice(1)
        .map((record) => ({
          pid: Number.parseInt(record, 10),
          command: /^c(.*)$/m.exec(record)?.[1] ?? "",
          names: [...record.matchAll(/^n(.*)$/gm)],
        }));
    const listening = records(await ask("-iTCP", "-sTCP:LISTEN"));
    if (listening.length === 0) return [];
    const folders = records(await ask("-a", "-d", "cwd", "-p", listening.map(({ pid }) => pid).join()));
    const folderOf = new Map(folders.map(({ pid, names }) => [pid, names[0]?.[1] ?? ""]));
    return listening
      .map(({ pid, command, names }) => ({
        pid,
        cwd: folderOf.get(pid) ?? "",
        ports: names.map(([, name]) => Number(name!.split(":").at(-1))),
        script: "",
        command,
      }))
      .filter(({ cwd }) => isMeant(cwd));
  },

  win32: async () => [],
};

async function portsBySocket(): Promise<Map<string, number>> {
  const tables = await Promise.all(
    ["tcp", "tcp6"].map((name) => readFile(`/proc/net/${name}`, "utf8").catch(() => "")),
  );
  const rows = tables.flatMap((table) => table.split("\n")).map((line) => line.trim().split(/\s+/));
  const LISTENS = "0A";
  return new Map(
    rows
      .filter((row) => row[3] === LISTENS)
      .map((row) => [`socket:[${row[9]}]`, Number.parseInt(row[1]!.split(":")[1]!, 16)]),
  );
}

/** Null for one that works elsewhere, listens nowhere or has ended meanwhile. */
async function processOf(
  pid: number,
  isMeant: (cwd: string) => boolean,
  sockets: Map<string, number>,
): Promise<Process | null> {
  const place = `/proc/${pid}`;
  try {
    const cwd = await readlink(`${place}/cwd`);
    if (!isMeant(cwd)) return null;
    const files = await readdir(`${place}/fd`);
    const links = await Promise.all(files.map((file) => readlink(`${place}/fd/${file}`).catch(() => "")));
    const ports = new Set(links.flatMap((link) => sockets.get(link) ?? []));
    if (ports.size === 0) return null;
    const [words, variables] = await Promise.all(
      ["cmdline", "environ"].map(async (name) => (await readFile(`${place}/${name}`, "utf8")).split("\0")),
    );
    // Every package manager gives its scripts this variable.
    const NAME = "npm_lifecycle_event=";
    const script = variables!.find((variable) => variable.startsWith(NAME))?.slice(NAME.length) ?? "";
    return { pid, cwd, ports: [...ports], script, command: words!.join(" ").trim() };
  } catch {
    return null;
  }
}
