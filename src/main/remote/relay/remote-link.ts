/**
 * The one connection to the relay service, through which phones reach this computer without any open port. It is
 * dialled anew after every drop, and changed before the relay would cut it.
 */
import type { WebSocket } from "ws";
import { fieldsOf, isFields, parseJson } from "../../../common/rules/loose-json.ts";
import { Signal } from "../../../platform/signal.ts";
import type { CancelTimer, Clock } from "../../base/clock.ts";

/** The relay cuts a connection that says nothing for 10 minutes, and every one after 2 hours. */
export const PING_MS = 4 * 60_000;
export const REFRESH_MS = 110 * 60_000;
export const REFRESH_DEADLINE_MS = 118 * 60_000;
const REFRESH_RETRY_MS = 5000;
export const BACKOFF_MS = [1000, 2000, 4000, 8000, 16_000, 30_000];
/** How often the connection is tested: only a missing answer tells that it has lost its network. */
const PROBE_MS = 30_000;

export interface Ticket {
  ticket: string;
  url: string;
}

export interface RemoteLinkParts {
  /** Asked before every connection, and has its own time limit. */
  ticket(): Promise<Ticket>;
  /** The socket gives up by itself when nobody answers. */
  connect(url: string): WebSocket;
  /** While true, a planned change of connection waits. */
  busy(): boolean;
  clock: Clock;
  random?(): number;
}

/** A JSON record with an `action`. */
export type RemoteFrame = { action: string } & Record<string, unknown>;

/** The time from a start of the link to its stop. */
interface Run {
  everOpen: boolean;
  /** Tries since the last connection. */
  attempt: number;
}

export class RemoteLink {
  readonly opened = new Signal();
  readonly closed = new Signal();
  readonly frame = new Signal<[Record<string, unknown>]>();
  readonly failed = new Signal<[Error]>();
  /** The account may not connect, so there is no further attempt. */
  readonly refused = new Signal<[Error]>();

  readonly #parts: RemoteLinkParts;
  /** The present connection. The timers end with it. */
  #socket: WebSocket | null = null;
  #timers: CancelTimer[] = [];
  #run: Run | null = null;

  constructor(parts: RemoteLinkParts) {
    this.#parts = parts;
  }

  get open(): boolean {
    return this.#socket?.readyState === 1;
  }

  start(): void {
    if (this.#run) return;
    this.#run = { everOpen: false, attempt: 0 };
    void this.#connect(this.#run);
  }

  stop(): void {
    const socket = this.#socket;
    this.#run = null;
    this.#socket = null;
    this.#clearTimers();
    socket?.close(1000, "stop");
  }

  /** False when the frame wasn't sent. */
  send(frame: RemoteFrame): boolean {
    if (!this.open) return false;
    this.#socket!.send(JSON.stringify(frame));
    return true;
  }

  async #connect(run: Run): Promise<void> {
    try {
      const { ticket, url } = await this.#parts.ticket();
      if (this.#run !== run) return;
      if (!url.startsWith("wss://") || !ticket) throw new Error("The relay address is not available.");
      const query = `${url.includes("?") ? "&" : "?"}ticket=${encodeURIComponent(ticket)}`;
      this.#follow(run, this.#parts.connect(url + query));
    } catch (thrown) {
      if (this.#run !== run) return;
      const error = thrown instanceof Error ? thrown : new Error(String(thrown));
      this.failed.emit(error);
      if (run.everOpen || !isFinal(error)) this.#retry(run);
      else {
        this.stop();
        this.refused.emit(error);
      }
    }
  }

  #follow(run: Run, socket: WebSocket): void {
    this.#socket = socket;
    const isCurrent = () => this.#socket === socket;
    let isPlanned = false;
    let isAlive = true;

    socket.on("open", () => {
      if (!isCurrent()) return;
      Object.assign(run, { everOpen: true, attempt: 0 });
      const { clock } = this.#parts;
      const openedAt = clock.now();
      const refresh = () => {
        if (this.#parts.busy() && clock.now() - openedAt < REFRESH_DEADLINE_MS)
          return void this.#timers.push(clock.after(REFRESH_RETRY_MS, refresh));
        isPlanned = true;
        socket.close(1000, "refresh");
      };
      const probe = () => {
        if (!isAlive) return socket.terminate();
        isAlive = false;
        socket.ping();
      };
      this.#timers.push(
        clock.after(REFRESH_MS, refresh),
        clock.every(PING_MS, () => this.send({ action: "ping" })),
        clock.every(PROBE_MS, probe),
      );
      this.opened.emit();
    });
    socket.on("pong", () => {
      isAlive = true;
    });
    socket.on("message", (data) => {
      const frame = parseJson(String(data));
      if (isCurrent() && isFields(frame)) this.frame.emit(frame);
    });
    socket.on("error", () => isCurrent() && this.failed.emit(new Error("The relay connection failed.")));
    socket.on("close", () => {
      if (!isCurrent()) return;
      this.#socket = null;
      this.#clearTimers();
      this.closed.emit();
      if (this.#run === run) this.#retry(run, isPlanned ? 0 : undefined);
    });
  }

  #retry(run: Run, delay?: number): void {
    const { clock, random = Math.random } = this.#parts;
    const wait = delay ?? Math.round(BACKOFF_MS[Math.min(run.attempt++, 5)]! * (0.5 + random()));
    this.#timers.push(clock.after(wait, () => this.#run === run && void this.#connect(run)));
  }

  #clearTimers(): void {
    for (const cancel of this.#timers) cancel();
    this.#timers = [];
  }
}

/** Signed out, or refused by the cloud. */
function isFinal(error: Error): boolean {
  const { code, status } = fieldsOf(error);
  return code === "signed-out" || status === 401 || status === 403;
}
