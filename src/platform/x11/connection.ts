/** One connection to an X server, with promises and with atoms by name. Whatever speaks X11 goes through it. */
import type { Callback, Client, Display } from "x11";
import { Signal } from "../signal.ts";

export interface XConnection {
  readonly root: number;
  /** Empty when the property or the window isn't there. */
  readProperty(window: number, name: string): Promise<Buffer>;
  /** Does nothing to a window that is gone. */
  writeProperty(
    window: number,
    name: string,
    value: { type: string; format: 8 | 32; data: Buffer },
  ): Promise<void>;
  /** The answer ends the subscription. */
  watchProperty(window: number, name: string, changed: () => void): () => void;
  close(): void;
}

const ANY_TYPE = 0;
const REPLACE = 0;
/** In units of four bytes. */
const MAX_PROPERTY_LENGTH = 65_536;
const EMPTY = Buffer.alloc(0);

/** Null when there is no X server at `display`. After the server has gone, reads are empty and writes do nothing. */
export async function connectToX(display: string): Promise<XConnection | null> {
  try {
    const { default: x11 } = await import("x11");
    const opened = await new Promise<Display>((resolve, reject) => {
      const client = x11.createClient({ display }, (error, value) =>
        error ? reject(error) : resolve(value),
      );
      // A request about a window that has just closed fails, and nobody waits for it.
      client.on("error", () => {});
    });
    return wrap(opened.client, opened.screen[0]!.root, x11.eventMask.PropertyChange);
  } catch {
    return null;
  }
}

function wrap(client: Client, root: number, propertyMask: number): XConnection {
  const propertyChanged = new Signal<[window: number, atom: number]>();
  const pending = new Set<() => void>();
  let isOpen = true;

  client.stream.unref();
  client.stream.once("close", () => {
    isOpen = false;
    for (const abandon of pending) abandon();
  });
  client.on("event", (event: { name: string; wid: number; atom: number }) => {
    if (event.name === "PropertyNotify") propertyChanged.emit(event.wid, event.atom);
  });

  function request<Reply>(send: (done: Callback<Reply>) => void): Promise<Reply | null> {
    if (!isOpen) return Promise.resolve(null);
    return new Promise((resolve) => {
      const abandon = () => resolve(null);
      pending.add(abandon);
      send((error, reply) => {
        pending.delete(abandon);
        resolve(error ? null : reply);
        return true;
      });
    });
  }

  const atom = async (name: string) =>
    (await request<number>((done) => client.InternAtom(false, name, done))) ?? 0;

  return {
    root,
    async readProperty(window, name) {
      const property = await atom(name);
      const reply = await request<{ data: Buffer }>((done) =>
        client.GetProperty(0, window, property, ANY_TYPE, 0, MAX_PROPERTY_LENGTH, done),
      );
      return reply?.data ?? EMPTY;
    },
    async writeProperty(window, name, { type, format, data }) {
      const [property, typeAtom] = await Promise.all([atom(name), atom(type)]);
      if (isOpen) client.ChangeProperty(REPLACE, window, property, typeAtom, format, data);
    },
    watchProperty(window, name, changed) {
      if (isOpen) client.ChangeWindowAttributes(window, { eventMask: propertyMask });
      const watched = atom(name);
      return propertyChanged.listen(async (where, what) => {
        if (where === window && what === (await watched)) changed();
      });
    },
    close() {
      if (isOpen) client.terminate();
      isOpen = false;
    },
  };
}
