/** The DevTools protocol over the browser's two private pipes: commands, their answers, and events. */
import type { Readable, Writable } from "node:stream";
import { HEAD_BYTES, lengthOf, readMessage, writeMessage } from "./cbor.ts";

export type Parameters = Record<string, unknown>;
// biome-ignore lint/suspicious/noExplicitAny: the protocol has hundreds of shapes; callers name the fields they read
export type Result = any;

/** One session: with the browser itself, or with one of its pages. Pictures and files are bytes here, not base64. */
export interface Session {
  readonly id: string;
  send(method: string, parameters?: Parameters): Promise<Result>;
  on(method: string, listener: (parameters: Result) => void): () => void;
}

export interface DevTools {
  readonly browser: Session;
  session(id: string): Session;
  /** Ends a session's records. Its open commands fail, and all later ones, since the browser would answer none. */
  forget(id: string): void;
  readonly closed: Promise<void>;
}

interface Pending {
  session: string;
  method: string;
  resolve(result: Result): void;
  reject(error: Error): void;
}

export function connectDevTools(input: Writable, output: Readable): DevTools {
  const sessions = new Map<string, { session: Session; listeners: Map<string, Set<(p: Result) => void>> }>();
  const pending = new Map<number, Pending>();
  let lastId = 0;
  let open = true;

  const fail = (entry: Pending, reason: string) => entry.reject(new Error(`${entry.method}: ${reason}`));

  function makeSession(id: string) {
    const listeners = new Map<string, Set<(parameters: Result) => void>>();
    const session: Session = {
      id,
      send(method, parameters = {}) {
        if (!open) return Promise.reject(new Error(`${method}: the browser has ended`));
        if (sessions.get(id)?.session !== session)
          return Promise.reject(new Error(`${method}: the page has closed`));
        const call = ++lastId;
        const message: Parameters = { id: call, method, params: parameters };
        if (id) message.sessionId = id;
        return new Promise((resolve, reject) => {
          pending.set(call, { session: id, method, resolve, reject });
          input.write(writeMessage(message));
        });
      },
      on(method, listener) {
        const group = listeners.get(method) ?? new Set();
        listeners.set(method, group.add(listener));
        return () => group.delete(listener);
      },
    };
    return { session, listeners };
  }

  function ensure(id: string) {
    const known = sessions.get(id);
    if (known) return known;
    const made = makeSession(id);
    sessions.set(id, made);
    return made;
  }

  function receive(message: Result): void {
    if (message.id) {
      const entry = pending.get(message.id);
      pending.delete(message.id);
      if (!entry) return;
      if (message.error) fail(entry, message.error.message);
      else entry.resolve(message.result);
      return;
    }
    const listeners = sessions.get(message.sessionId ?? "")?.listeners.get(message.method);
    for (const listener of [...(listeners ?? [])]) listener(message.params);
  }

  /** What has come of the next message, and its length once that is known. */
  let chunks: Buffer[] = [];
  let held = 0;
  let length = 0;
  output.on("data", (chunk: Buffer) => {
    chunks.push(chunk);
    held += chunk.length;
    while (held >= (length || HEAD_BYTES)) {
      const all = chunks.length === 1 ? chunks[0]! : Buffer.concat(chunks);
      length ||= lengthOf(all);
      chunks = [all];
      if (held < length) return;
      const message = all.subarray(0, length);
      held -= length;
      chunks = held > 0 ? [all.subarray(length)] : [];
      length = 0;
      receive(readMessage(message));
    }
  });

  const closed = new Promise<void>((resolve) => {
    const end = () => {
      if (!open) return;
      open = false;
      for (const entry of pending.values()) fail(entry, "the browser has ended");
      pending.clear();
      resolve();
    };
    output.on("close", end).on("end", end).on("error", end);
    input.on("error", end);
  });

  return {
    browser: ensure("").session,
    session: (id) => ensure(id).session,
    forget(id) {
      sessions.delete(id);
      for (const [call, entry] of pending) {
        if (entry.session !== id) continue;
        pending.delete(call);
        fail(entry, "the page has closed");
      }
    },
    closed,
  };
}
