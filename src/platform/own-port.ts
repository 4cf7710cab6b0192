/**
 * Every user of a computer can listen at its own ports, and connect to them. Only Linux tells who does: elsewhere all count
 * as the user's own.
 */
import { readFile } from "node:fs/promises";
import type { Socket } from "node:net";

const ROOT = 0;
/** As the system's tables write them. */
const EVERY_ADDRESS = ["0".repeat(8), "0".repeat(32)];
const LOCALHOST_6 = "00000000000000000000000001000000";

/**
 * Whether all who listen where the address leads on this computer work for this user. Where nobody is listed, the system
 * itself may send the call on.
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

/** Whether a program of this user has called 127.0.0.1 here. One that has broken off is listed no longer. */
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
      // One whose program has already left it counts as root's, who may work for the user: so is a container's server.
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
