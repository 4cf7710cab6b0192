/**
 * Tells whether a program at the other end of a local connection is the user's own. Every user of a computer
 * can listen at its ports, and connect to them. Only Linux tells who does: elsewhere all count as the user's
 * own.
 */
import { readFile } from "node:fs/promises";
import type { Socket } from "node:net";

const ROOT = 0;
/** "Every address", as the system's tables write it. */
const EVERY_ADDRESS = ["0".repeat(8), "0".repeat(32)];
const LOCALHOST_6 = "00000000000000000000000001000000";

/**
 * Whether all programs that listen at the address's port are this user's. With none listed, the answer is
 * yes: the system itself may pass the call on.
 */
export async function isOwnServer(address: string): Promise<boolean> {
  const { protocol, hostname, port } = new URL(address);
  const host = hostname.startsWith("127.") ? hostname : "127.0.0.1";
  const listeners = await socketsAt(
    [...EVERY_ADDRESS, LOCALHOST_6, ...writtenAs(host)],
    Number(port) || (protocol === "https:" ? 443 : 80),
    0,
  );
  return listeners.every(({ isOwn }) => isOwn);
}

/**
 * Whether the other end of this connection to 127.0.0.1 is a program of this user's. A broken connection
 * isn't listed any more.
 */
export async function isOwnCaller({
  remoteAddress = "",
  remotePort = 0,
  localPort = 0,
}: Socket): Promise<boolean> {
  if (process.platform !== "linux") return true;
  const callers = await socketsAt(writtenAs(remoteAddress), remotePort, localPort);
  return callers.length > 0 && callers.every(({ isOwn }) => isOwn);
}

/** `peer` is the port at the other end, and 0 for those who listen. */
async function socketsAt(addresses: string[], port: number, peer: number): Promise<{ isOwn: boolean }[]> {
  const tables = await Promise.all(
    ["tcp", "tcp6"].map((name) => readFile(`/proc/net/${name}`, "utf8").catch(() => "")),
  );
  const places = addresses.map((address) => `${address}:${hex(port, 4)}`);
  return tables
    .flatMap((table) => table.split("\n"))
    .map((line) => line.trim().split(/\s+/))
    .filter(([, local = "", remote]) => places.includes(local) && remote?.endsWith(`:${hex(peer, 4)}`))
    .map(([, , , , , , , user, , socket]) => {
      // Root's programs may work for the user, as a container's server does. A socket that its program has
      // left is listed as root's too, but doesn't count.
      const isLeft = socket === "0";
      return { isOwn: !isLeft && [ROOT, process.getuid!()].includes(Number(user)) };
    });
}

/** An address such as 127.0.0.1 by itself, and within one of the newer kind. */
function writtenAs(address: string): string[] {
  const bytes = address.split(".").map((byte) => hex(Number(byte), 2));
  const written = bytes.toReversed().join("");
  return [written, `0000000000000000FFFF0000${written}`];
}

function hex(value: number, digits: number): string {
  return value.toString(16).toUpperCase().padStart(digits, "0");
}
