/** One connection to an X server, with promises and with atoms by name. Whatever speaks X11 goes through it. */
import type { Callback, Client, Display, EventMasks, Extensions, XEvent } from "x11";
import type { Listen } from "../desktop.ts";
import { Signal } from "../signal.ts";

export interface XConnection {
  readonly root: number;
  /** The visual for windows with an alpha channel. Null when the server has none. */
  readonly alphaVisual: number | null;
  readonly keycodes: { first: number; count: number };
  isOpen(): boolean;
  newId(): number;
  atom(name: string): Promise<number>;
  /** For requests without a reply. */
  send(requests: (client: Client) => void): void;
  /** Null when the request failed. */
  request<Reply>(send: (client: Client, done: Callback<Reply>) => void): Promise<Reply | null>;
  /** Null when the server lacks it. */
  extension<Name extends keyof Extensions>(name: Name): Promise<Extensions[Name] | null>;
  readonly onEvent: Listen<[event: XEvent]>;
  /** Empty when the property or the window isn't there. */
  readProperty(window: number, name: string): Promise<Buffer>;
  /** Does nothing to a window that is gone. */
  writeProperty(
    window: number,
    name: string,
    value: { type: string; format: 8 | 32; data: Buffer },
  ): Promise<void>;
  /** The answer ends the subscription, and so does the window's end. */
  watchProperty(window: number, name: string, changed: () => void): () => void;
  /**
   * Calls `ended` when the window is destroyed, and at once if it is gone already. The server then gives its
   * number to windows of other programs, so the caller must not use it any more. The answer ends the
   * subscription.
   */
  watchEnd(window: number, ended: () => void): () => void;
  /** Follows a window. The answer tells at any time whether this very window is still there. */
  follow(window: number): () => boolean;
  /** Hears of each window that any program makes, before it is on the screen. The answer ends the subscription. */
  watchNewWindows(made: (window: number, event: XEvent) => void): () => void;
  /**
   * Called when a window may have come to lie above others, unless it is one that the window manager doesn't look
   * after. The answer ends the subscription.
   */
  watchStacking(changed: () => void): () => void;
  /** Whether one program has made both windows. */
  areOfOneOwner(one: number, other: number): boolean;
  /** Hears what the window's owner asks of the window manager. The answer ends the subscription. */
  watchRequests(window: number, asked: (request: XEvent) => void): () => void;
  close(): void;
}

/** The one connection to a display. It is made on first use, and made again when the server has come back. */
export interface XDisplay {
  connect(): Promise<XConnection | null>;
  close(): void;
}

export function createXDisplay(display: string | undefined): XDisplay {
  let current: Promise<XConnection | null> = Promise.resolve(null);
  let isClosed = false;
  return {
    connect() {
      current = current.then((x) => (x?.isOpen() ? x : display && !isClosed ? connectToX(display) : null));
      return current;
    },
    close() {
      isClosed = true;
      void current.then((x) => x?.close());
    },
  };
}

/** A property's value of format 32. */
export function cardinals(...values: number[]): Buffer {
  return Buffer.from(Uint32Array.from(values).buffer);
}

const TRUE_COLOUR = 4;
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
    return wrap(opened, x11.eventMask);
  } catch {
    return null;
  }
}

function wrap(display: Display, masks: EventMasks): XConnection {
  const { client, min_keycode: first, max_keycode: last } = display;
  const { root, depths } = display.screen[0]!;
  const events = new Signal<[XEvent]>();
  const pending = new Set<() => void>();
  let isOpen = true;
  let rootWatchers = 0;

  /** Asks for all events of a window: a client has one mask for each, but watches it for several things. */
  function selectEvents(window: number, failed = () => {}): void {
    if (!isOpen) return;
    const structure = rootWatchers > 0 ? masks.SubstructureNotify : 0;
    const eventMask =
      masks.PropertyChange | (window === root ? structure : masks.StructureNotify | masks.FocusChange);
    client.ChangeWindowAttributes(window, { eventMask }, (error) => {
      if (error) failed();
      return true;
    });
  }

  /** Listens to a window until it is destroyed, since its number then goes to windows of other programs. */
  function watchWindow(window: number, heard: (event: XEvent) => void, ended = () => {}): () => void {
    let isWatched = true;
    const unlisten = events.listen((event) => {
      if (event.wid !== window) return;
      if (event.name === "DestroyNotify") end();
      else heard(event);
    });
    const stop = () => {
      isWatched = false;
      unlisten();
    };
    const end = () => {
      if (!isWatched) return;
      stop();
      ended();
    };
    selectEvents(window, end);
    return stop;
  }

  const watchEnd = (window: number, ended: () => void) => watchWindow(window, () => {}, ended);

  function watchRoot(happened: (event: XEvent) => void): () => void {
    rootWatchers++;
    selectEvents(root);
    const stop = events.listen(happened);
    return () => {
      stop();
      rootWatchers--;
      // Otherwise the server would go on reporting every move of a window.
      selectEvents(root);
    };
  }

  // The package keeps one table of atoms for all connections, but each server numbers its own.
  client.atoms = { ...client.atoms };
  client.stream.unref();
  client.stream.once("close", () => {
    isOpen = false;
    for (const abandon of pending) abandon();
  });
  client.on("event", (event: XEvent) => events.emit(event));

  function request<Reply>(send: (client: Client, done: Callback<Reply>) => void): Promise<Reply | null> {
    if (!isOpen) return Promise.resolve(null);
    return new Promise((resolve) => {
      const abandon = () => resolve(null);
      pending.add(abandon);
      send(client, (error, reply) => {
        pending.delete(abandon);
        resolve(error ? null : reply);
        return true;
      });
    });
  }

  const atom = async (name: string) =>
    (await request<number>((_, done) => client.InternAtom(false, name, done))) ?? 0;

  return {
    root,
    alphaVisual: Object.values(depths[32] ?? {}).find((visual) => visual.class === TRUE_COLOUR)?.vid ?? null,
    keycodes: { first, count: last - first + 1 },
    isOpen: () => isOpen,
    newId: () => client.AllocID(),
    atom,
    send(requests) {
      if (isOpen) requests(client);
    },
    request,
    extension: (name) => request((_, done) => client.require(name, done)),
    onEvent: events.listen,
    async readProperty(window, name) {
      const property = await atom(name);
      const reply = await request<{ data: Buffer }>((_, done) =>
        client.GetProperty(0, window, property, ANY_TYPE, 0, MAX_PROPERTY_LENGTH, done),
      );
      return reply?.data ?? EMPTY;
    },
    async writeProperty(window, name, { type, format, data }) {
      const [property, typeAtom] = await Promise.all([atom(name), atom(type)]);
      if (isOpen) client.ChangeProperty(REPLACE, window, property, typeAtom, format, data);
    },
    watchProperty(window, name, changed) {
      const watched = atom(name);
      return watchWindow(window, async (event) => {
        if (event.name === "PropertyNotify" && event.atom === (await watched)) changed();
      });
    },
    watchEnd,
    follow(window) {
      let isThere = true;
      watchEnd(window, () => {
        isThere = false;
      });
      return () => isThere;
    },
    watchNewWindows: (made) =>
      watchRoot((event) => {
        if (event.name === "CreateNotify" && event.parent === root) made(event.wid, event);
      }),
    watchStacking: (changed) =>
      watchRoot(({ name, overrideRedirect }) => {
        if (/^(?:Create|Configure)Notify$/.test(name) && !overrideRedirect) changed();
      }),
    areOfOneOwner: (one, other) => ((one ^ other) & ~display.resource_mask) === 0,
    watchRequests: (window, asked) =>
      watchRoot((event) => {
        if (event.name === "ClientMessage" && event.wid === window) asked(event);
      }),
    close() {
      if (isOpen) client.terminate();
      isOpen = false;
    },
  };
}
