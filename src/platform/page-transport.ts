/**
 * What a page's bridge script is given by the host, before any script of the page runs. The page itself never sees
 * this, only the objects that the bridge script exposes.
 */
export interface PageTransport {
  /** What kind of page this is. */
  readonly kind: string;
  /** The texts the page was made with. They stay the same over reloads. */
  readonly startArguments: readonly string[];
  readonly os: "darwin" | "win32" | "linux";

  /** Puts an object on the page's window. The page can't replace it. */
  expose(name: string, value: object): void;
  /** Resolves with the one answer; rejects when nobody answers the name or the handler throws. */
  request(name: string, values: unknown[]): Promise<unknown>;
  notice(name: string, values: unknown[]): void;
  /** Callbacks run in the order the main process sent the pushes. The answer ends this one subscription. */
  on(channel: string, callback: (payload: unknown) => void): () => void;

  /** The local path of a file the user dropped, pasted or picked; "" when it has none. Never throws. */
  pathOfFile(file: unknown): string;
}

/**
 * Pushes wait until the page has loaded. With `<html data-listens-later>`, some of the page's listeners are
 * added after that. They too get the pushes that they missed, until the page's window has this event.
 */
export const LISTENING_EVENT = "tamsel:listening";
export const LISTENS_LATER = "listensLater";

/** A bridge script is a module that exports this function as `install`. */
export type InstallBridge = (transport: PageTransport) => void;
