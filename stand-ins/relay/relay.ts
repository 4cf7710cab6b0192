/**
 * Plays the relay service: one computer on a real socket, phones in this process. It keeps which browsers are
 * approved, forwards what is sent, and cuts the connection of a computer that sends too large a frame.
 */
import { once } from "node:events";
import type { AddressInfo } from "node:net";
import { WebSocket, WebSocketServer } from "ws";
import { type Fields, fieldsOf, parseJson, textOf } from "../../src/common/rules/loose-json.ts";

const LARGEST_FRAME = 32 * 1024;

export interface RelayPhone {
  /** What the phone was sent, oldest first, with pieces put together. */
  readonly heard: Fields[];
  /** Returns false when no computer was there to take it. */
  send(body: object): boolean;
  close(): void;
}

export type Relay = Awaited<ReturnType<typeof startRelay>>;

export async function startRelay() {
  const server = new WebSocketServer({ host: "127.0.0.1", port: 0, maxPayload: LARGEST_FRAME });
  await once(server, "listening");
  const { port } = server.address() as AddressInfo;
  const approved = new Map<string, Fields>();
  const phones = new Map<string, (body: Fields) => void>();
  const frames: Fields[] = [];
  let computer: WebSocket | null = null;
  let isLost = (_frame: Fields) => false;
  let lastPhone = 0;

  const tell = (frame: object) => {
    if (computer?.readyState !== WebSocket.OPEN) return false;
    computer.send(JSON.stringify(frame));
    return true;
  };

  const actions: Record<string, (frame: Fields) => void> = {
    approvals: () => tell({ action: "approvals", approvals: [...approved.values()] }),
    approve({ browserId, allow, name }) {
      if (allow) approved.set(textOf(browserId), { browserId, name, approvedAt: 1_767_607_200_000 });
      tell({ action: "approved" });
    },
    revoke({ browserId }) {
      approved.delete(textOf(browserId));
      tell({ action: "revoked" });
    },
    relay: ({ to, body }) => phones.get(textOf(to))?.(fieldsOf(body)),
  };

  server.on("connection", (socket) => {
    computer = socket;
    socket.on("error", () => {});
    socket.on("message", (data) => {
      const frame = fieldsOf(parseJson(String(data)));
      if (isLost(frame)) return;
      frames.push(frame);
      actions[textOf(frame.action)]?.(frame);
    });
  });

  return {
    approved,
    /** What the computer has sent, oldest first. */
    frames,
    isConnected: () => computer?.readyState === WebSocket.OPEN,
    /** Dials the address of a ticket, which always asks for an encrypted connection. */
    connect: (url: string) => new WebSocket(url.replace(/^wss:\/\/[^/?]+/, `ws://127.0.0.1:${port}`)),
    /** Cuts the computer's connection without a word. */
    drop: () => computer?.terminate(),
    /** From now on, those of the computer's frames that `which` picks are lost on the way. */
    lose(which: typeof isLost) {
      isLost = which;
    },

    phone(browserId: string, name = "Safari on iPhone"): RelayPhone {
      const from = `connection-${++lastPhone}`;
      const heard: Fields[] = [];
      const pieces: string[] = [];
      phones.set(from, (body) => {
        if (body.type !== "chunk") return void heard.push(body);
        pieces.push(textOf(body.data));
        if (pieces.length === body.count) heard.push(fieldsOf(parseJson(pieces.splice(0).join(""))));
      });
      return {
        heard,
        send: (body) =>
          tell({
            action: "relay",
            from,
            peer: { kind: "phone", browserId, name, approved: approved.has(browserId) },
            body,
          }),
        close() {
          phones.delete(from);
          tell({ action: "gone", to: from });
        },
      };
    },

    async close(): Promise<void> {
      for (const client of server.clients) client.terminate();
      server.close();
      await once(server, "close");
    },
  };
}
