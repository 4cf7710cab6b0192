/**
 * Where agy fetches the microphone's sound: a port on this computer, which any program could connect to. So only agy's
 * connection counts, whenever it comes. It carries nothing until a dictation runs.
 */
import { once } from "node:events";
import { type AddressInfo, createServer, type Socket } from "node:net";

export interface SoundListenerParts {
  isAgy(socket: Socket): Promise<boolean>;
  onConnected(): void;
  onBroken(): void;
}

export interface SoundListener {
  /** The address at which agy is told to fetch the sound. */
  readonly address: string;
  isConnected(): boolean;
  /** What agy has not taken yet. */
  waitingBytes(): number;
  write(pcm: Buffer): void;
  close(): void;
}

const MAX_CONNECTIONS = 8;

export async function openSoundListener(parts: SoundListenerParts): Promise<SoundListener> {
  const sockets = new Set<Socket>();
  let agy: Socket | null = null;

  async function admit(socket: Socket): Promise<void> {
    sockets.add(socket);
    socket.on("close", () => {
      sockets.delete(socket);
      if (agy === socket) agy = null;
    });
    socket.on("error", () => agy === socket && parts.onBroken());
    // What agy may say is read and dropped, so that its end of the connection is noticed.
    socket.resume();
    const mayStay = () => !agy && !socket.destroyed;
    if (!mayStay() || !(await parts.isAgy(socket).catch(() => false)) || !mayStay()) {
      socket.destroy();
      return;
    }
    agy = socket;
    parts.onConnected();
  }

  const server = createServer((socket) => void admit(socket));
  server.maxConnections = MAX_CONNECTIONS;
  server.listen(0, "127.0.0.1");
  await once(server, "listening");
  server.on("error", parts.onBroken);

  return {
    address: `127.0.0.1:${(server.address() as AddressInfo).port}`,
    isConnected: () => agy !== null,
    waitingBytes: () => agy?.writableLength ?? 0,
    write: (pcm) => void agy?.write(pcm),
    close() {
      server.close();
      for (const socket of sockets) socket.destroy();
    },
  };
}
