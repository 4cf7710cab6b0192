/**
 * OpenAI on this computer: a speech service that is joined over real WebRTC, voice samples over a real socket, and a
 * text model. It hears no words by itself: a test or a scene says what it heard and what Wren says.
 */
import { createServer, type IncomingMessage, type ServerResponse } from "node:http";
import type { AddressInfo } from "node:net";
import { text } from "node:stream/consumers";
import { type RTCDataChannel, RTCPeerConnection } from "werift";
import { type Fields, fieldsOf, parseJson } from "../../src/common/rules/loose-json.ts";
import { acceptSocket } from "./socket.ts";

export interface OpenAiRequest {
  path: string;
  /** Without "Bearer ". */
  token: string;
  body: string;
}

export interface OpenAiReply {
  status?: number;
  body: string | object;
}

/** A talk that a page has joined. */
export interface JoinedTalk {
  /** Resolves with the first event that passes, also one that came before. Each is given once. */
  next(passes: (event: Fields) => boolean): Promise<Fields>;
  send(type: string, more?: object): void;
  /** How many packets of the microphone's sound have come. */
  packets(): number;
  isOver(): boolean;
}

export interface OpenAiStandIn {
  readonly url: string;
  readonly requests: OpenAiRequest[];
  /**
   * Sets what a path answers from now on. Without a reply it answers as usual again. The socket sends its
   * reply as an error event.
   */
  answer(path: string, reply?: OpenAiReply): void;
  /** The next talk, once its channel is open. */
  talk(): Promise<JoinedTalk>;
  close(): void;
}

export const SAMPLE_SOUND = Buffer.alloc(4800, 1);

const SECRET = "ek_for_one_talk";
const USAGE = { input_tokens: 1000, output_tokens: 200, total_tokens: 1200 };

export async function startOpenAi(): Promise<OpenAiStandIn> {
  const requests: OpenAiRequest[] = [];
  const replies = new Map<string, OpenAiReply | undefined>();
  const connections = new Set<RTCPeerConnection>();
  let joined = Promise.withResolvers<JoinedTalk>();

  async function serve(path: string, body: string): Promise<OpenAiReply> {
    if (path === "/v1/realtime/client_secrets") return { body: { value: SECRET } };
    if (path === "/v1/realtime/calls") return { body: await join(body) };
    const content = [{ type: "output_text", text: "They are both done." }];
    if (path === "/v1/responses") return { body: { output: [{ type: "message", content }], usage: USAGE } };
    return { status: 404, body: { error: { message: `No such path: ${path}` } } };
  }

  async function join(offer: string): Promise<string> {
    const connection = new RTCPeerConnection({
      iceServers: [],
      iceUseIpv6: false,
      iceAdditionalHostAddresses: ["127.0.0.1"],
    });
    connections.add(connection);
    let packets = 0;
    connection.onTrack.subscribe((track) => track.onReceiveRtp.subscribe(() => packets++));
    connection.onDataChannel.subscribe((channel) =>
      joined.resolve(talkOver(channel, connection, () => packets)),
    );
    await connection.setRemoteDescription({ type: "offer", sdp: offer });
    await connection.setLocalDescription(await connection.createAnswer());
    return connection.localDescription!.sdp;
  }

  async function handle(request: IncomingMessage, response: ServerResponse): Promise<void> {
    const path = request.url ?? "";
    const body = await text(request);
    requests.push({ path, token: tokenOf(request), body });
    const reply = replies.get(path) ?? (await serve(path, body));
    response.writeHead(reply.status ?? 200);
    response.end(typeof reply.body === "string" ? reply.body : JSON.stringify(reply.body));
  }

  const server = createServer((request, response) => {
    handle(request, response).catch((error) => response.destroy(error));
  });
  server.on("upgrade", (request, socket) => {
    requests.push({ path: request.url ?? "", token: tokenOf(request), body: "" });
    const send = acceptSocket(request, socket, (message) => {
      if (fieldsOf(parseJson(message)).type !== "response.create") return;
      const refusal = replies.get("/v1/realtime");
      if (refusal) return send({ type: "error", ...fieldsOf(refusal.body) });
      send({ type: "response.output_audio.delta", delta: SAMPLE_SOUND.toString("base64") });
      send({ type: "response.done", response: { usage: USAGE } });
    });
  });
  await new Promise<void>((resolve) => server.listen(0, "127.0.0.1", resolve));

  return {
    url: `http://127.0.0.1:${(server.address() as AddressInfo).port}`,
    requests,
    answer: (path, reply) => replies.set(path, reply),
    async talk() {
      const talk = await joined.promise;
      joined = Promise.withResolvers();
      return talk;
    },
    close() {
      for (const connection of connections) void connection.close();
      server.close();
      server.closeAllConnections();
    },
  };
}

const tokenOf = ({ headers }: IncomingMessage) => (headers.authorization ?? "").replace("Bearer ", "");

function talkOver(channel: RTCDataChannel, connection: RTCPeerConnection, packets: () => number): JoinedTalk {
  let events: Fields[] = [];
  let waiting: { passes(event: Fields): boolean; resolve(event: Fields): void }[] = [];
  channel.onMessage.subscribe((message) => {
    const event = fieldsOf(parseJson(String(message)));
    const taker = waiting.find(({ passes }) => passes(event));
    if (!taker) return void events.push(event);
    waiting = waiting.filter((other) => other !== taker);
    taker.resolve(event);
  });
  return {
    packets,
    isOver: () => connection.connectionState !== "connected" || channel.readyState !== "open",
    send: (type, more) => channel.send(JSON.stringify({ type, ...more })),
    next(passes) {
      const found = events.find(passes);
      if (!found) return new Promise((resolve) => waiting.push({ passes, resolve }));
      events = events.filter((event) => event !== found);
      return Promise.resolve(found);
    },
  };
}
