/** One connection to the session's message bus. Whatever speaks D-Bus goes through it. */
import type { EventEmitter } from "node:events";
import { connect, type Socket } from "node:net";
import { Signal } from "../signal.ts";

/** A value with its type, as it is sent. */
export type Variant = [signature: string, value: unknown];

export interface BusObject {
  /** The name of the program that has it. */
  destination: string;
  path: string;
  interface: string;
}

// biome-ignore lint/suspicious/noExplicitAny: what a message holds follows from its signature
type Body = any[];

export interface ServedInterface {
  properties: Record<string, Variant>;
  /** Each has the signature of its answer, and returns the list of its results. */
  methods: Record<string, [answer: string, run: (...body: Body) => Body]>;
}

export interface Bus {
  /** The name by which others on the bus know this connection, such as ":1.42". */
  readonly name: string;
  /** Rejects with the bus's error, and when no answer comes. */
  call(to: BusObject, member: string, signature?: string, body?: Body): Promise<Body>;
  /** Hears a signal, from whichever program. The answer ends the subscription. */
  onSignal(
    from: { interface: string; member: string; path?: string; arg0?: string },
    listener: (...body: Body) => void,
  ): () => void;
  /** Each path has one interface. */
  serve(path: string, served: ServedInterface): void;
  emit(path: string, name: string, member: string, signature: string, body: Body): void;
  readonly closed: Promise<void>;
  close(): void;
}

export const THE_BUS: BusObject = {
  destination: "org.freedesktop.DBus",
  path: "/org/freedesktop/DBus",
  interface: "org.freedesktop.DBus",
};

interface Message extends Partial<BusObject> {
  type: number;
  serial?: number;
  replySerial?: number;
  sender?: string;
  member?: string;
  errorName?: string;
  signature?: string;
  body?: Body;
}

/** The package's lowest layer, which only turns messages into bytes and back. Its own types leave that out. */
interface Wire extends EventEmitter {
  message(message: Message): void;
}

const [CALL, ANSWER, ERROR, SIGNAL] = [1, 2, 3, 4];
const ANSWER_MS = 5000;

/** Null when there is no bus at that address. After the bus has gone, calls reject and signals go nowhere. */
export async function connectToBus(address: string): Promise<Bus | null> {
  const path = socketOf(address);
  if (!path) return null;
  const library = (await import("@homebridge/dbus-native")).default as unknown as {
    createConnection(options: object): Wire;
  };
  const stream = connect(path).unref();
  const bus = wrap(library.createConnection({ stream, authMethods: ["EXTERNAL"] }), stream);
  try {
    const [name] = await bus.call(THE_BUS, "Hello");
    return { ...bus, name };
  } catch {
    bus.close();
    return null;
  }
}

function socketOf(address: string): string | null {
  const [, kind, name = ""] = /(?:^|;)unix:(?:[^;]*,)?(path|abstract)=([^,;]+)/.exec(address) ?? [];
  const path = name.replace(/%([\da-f]{2})/gi, (_, code) => String.fromCharCode(Number.parseInt(code, 16)));
  return kind ? `${kind === "abstract" ? "\0" : ""}${Buffer.from(path, "latin1")}` : null;
}

function wrap(wire: Wire, stream: Socket): Omit<Bus, "name"> {
  const signals = new Signal<[Message]>();
  const waiting = new Map<number, (answer: Message) => void>();
  const objects = new Map<string, ServedInterface>();
  let lastSerial = 0;

  function send(message: Message): number {
    if (stream.writable) wire.message({ ...message, serial: ++lastSerial });
    return lastSerial;
  }

  wire.on("error", () => stream.destroy());
  wire.on("message", (message: Message) => {
    if (message.type === CALL) answer(message);
    else if (message.type === SIGNAL) signals.emit(message);
    else waiting.get(message.replySerial!)?.(message);
  });
  const closed = new Promise<void>((resolve) =>
    stream.once("close", () => {
      for (const settle of waiting.values()) settle({ type: ERROR, errorName: "The bus has gone." });
      resolve();
    }),
  );

  function answer({ path = "", member = "", body = [], sender, serial, ...call }: Message): void {
    const to = { destination: sender, replySerial: serial };
    const { properties = {}, methods = {} } = objects.get(path) ?? {};
    const offered =
      call.interface === "org.freedesktop.DBus.Properties" ? propertyMethods(properties) : methods;
    try {
      if (!Object.hasOwn(offered, member)) throw new Error(`There is no method ${member}.`);
      const [signature, run] = offered[member]!;
      const results = run(...body);
      send({ type: ANSWER, ...to, ...(signature && { signature, body: results }) });
    } catch (error) {
      const errorName = "org.freedesktop.DBus.Error.UnknownMethod";
      send({ type: ERROR, ...to, errorName, signature: "s", body: [String(error)] });
    }
  }

  const call: Bus["call"] = (to, member, signature, body) =>
    new Promise((resolve, reject) => {
      if (!stream.writable) throw new Error("The bus has gone.");
      const serial = send({ type: CALL, ...to, member, ...(signature && { signature, body }) });
      const timer = setTimeout(settle, ANSWER_MS, { type: ERROR, errorName: "No answer came." });
      waiting.set(serial, settle);
      function settle(answer: Message): void {
        clearTimeout(timer);
        waiting.delete(serial);
        if (answer.type === ERROR) reject(new Error(`${member}: ${answer.errorName}`));
        else resolve(answer.body ?? []);
      }
    });

  return {
    call,
    onSignal(from, listener) {
      const rule = Object.entries({ type: "signal", ...from }).map(([key, value]) => `${key}='${value}'`);
      const match = (how: "AddMatch" | "RemoveMatch") =>
        void call(THE_BUS, how, "s", [rule.join(",")]).catch(() => {});
      match("AddMatch");
      const stop = signals.listen(({ member, path, body = [], ...signal }) => {
        const found = { interface: signal.interface, member, path, arg0: body[0] };
        const keys = Object.keys(from) as (keyof typeof from)[];
        if (keys.every((key) => found[key] === from[key])) listener(...body);
      });
      return () => {
        stop();
        match("RemoveMatch");
      };
    },
    serve: (path, served) => void objects.set(path, served),
    emit: (path, name, member, signature, body) =>
      void send({ type: SIGNAL, path, interface: name, member, signature, body }),
    closed,
    close: () => void stream.destroy(),
  };
}

function propertyMethods(properties: ServedInterface["properties"]): ServedInterface["methods"] {
  return {
    Get: ["v", (_, name) => [properties[name]]],
    GetAll: ["a{sv}", () => [Object.entries(properties)]],
  };
}
