import { once } from "node:events";
import { type AddressInfo, createServer } from "node:net";

/** The port, which is free then. For 0 the system gives any. Rejects when it is taken. */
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
