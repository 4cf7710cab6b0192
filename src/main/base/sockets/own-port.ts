/** Every user of a computer can listen at its own ports, and connect to them. */
import { readFile } from "node:fs/promises";
import { hostOs } from "../system.ts";

const ROOT = 0;

/**
 * Whether all who listen at the port work for this user, or all who have connected from it to the port `peer`. The system
 * may do so for them, as it does for a container's server. True where nobody can tell.
 */
export async function isOwnPort(port: number, peer = 0): Promise<boolean> {
  if (hostOs() !== "linux") return true;
  const tables = await Promise.all(
    ["tcp", "tcp6"].map((name) => readFile(`/proc/net/${name}`, "utf8").catch(() => "")),
  );
  return tables
    .flatMap((table) => table.split("\n"))
    .map((line) => line.trim().split(/\s+/))
    .filter(([, local, remote]) => portOf(local) === port && portOf(remote) === peer)
    .every(([, , , , , , , user, , socket]) => {
      // One whose program has already left it counts as root's.
      const isLeft = socket === "0";
      return !isLeft && [ROOT, process.getuid!()].includes(Number(user));
    });
}

function portOf(address = ""): number {
  return Number.parseInt(address.split(":")[1] ?? "", 16);
}
