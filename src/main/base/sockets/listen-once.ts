import { once } from "node:events";
import { type AddressInfo, createServer } from "node:net";

/**
 * Listens on a port for a moment, to see that it is free, and returns it. For 0 the system chooses one.
 * Rejects when the port is taken.
 */
export async function listenOnce(port: number): Promise<number> {
  const server = createServer((socket) => socket.destroy()).listen({
    host: "127.0.0.1",
    port,
    exclusive: true,
  });
  await once(server, "listening");
  const given = (server.address() as AddressInfo).port;
  await once(server.close(), "close");
  return given;
}
