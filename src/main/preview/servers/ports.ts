import { once } from "node:events";
import { connect } from "node:net";
import { isOwnServer } from "../../../platform/own-port.ts";
import { listenOnce } from "../../base/sockets/listen-once.ts";

const PROBE_MS = 600;
const AUTO_PORT_SPAN = 50;
const PAGE_MS = 5000;

/** A server that listens on "localhost" may have taken either address. */
export async function portAnswers(port: number, timeoutMs = PROBE_MS): Promise<boolean> {
  const probes = ["127.0.0.1", "::1"].map(async (host) => {
    const socket = connect({ host, port });
    await once(socket, "connect", { signal: AbortSignal.timeout(timeoutMs) }).finally(() => socket.destroy());
  });
  return Promise.any(probes).then(
    () => true,
    () => false,
  );
}

/**
 * Whether the server at this port may have a page. An API answers at once, and without one. A server that
 * takes long may be building a page, and one that isn't up yet may have one.
 */
export async function mayHavePage(port: number): Promise<boolean> {
  const page = fetch(`http://localhost:${port}/`, { signal: AbortSignal.timeout(PAGE_MS) });
  return page.then(async (answer) => answer.ok && /^\s*</.test(await answer.text())).catch(() => true);
}

/** Whether nobody but this user answers at "localhost". */
export function isOwnPort(port: number): Promise<boolean> {
  return isOwnServer(`http://localhost:${port}/`);
}

export async function isPortFree(port: number): Promise<boolean> {
  return !(await portAnswers(port)) && (await listenOnce(port).catch(() => 0)) === port;
}

/** The first port after this one that `isFree`, or else any that the system gives. */
export async function freePortNear(port: number, isFree: typeof isPortFree): Promise<number> {
  for (let next = port + 1; next <= Math.min(port + AUTO_PORT_SPAN, 65_535); next++)
    if (await isFree(next)) return next;
  return listenOnce(0);
}
