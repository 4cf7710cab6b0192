/** A bus that is connected again after it has gone, as when the session restarts its own. */
import { Signal } from "../signal.ts";
import { type Bus, connectToBus } from "./connection.ts";

const FIRST_RETRY_MS = 250;
const LONGEST_RETRY_MS = 60_000;

export interface LastingBus {
  /** The present connection. Null while the bus is away. */
  current(): Bus | null;
  /** Hears the connection that stands now, and each later one. */
  onConnected(listener: (bus: Bus) => void): void;
  close(): void;
}

/** Null when there is no bus at that address. One that has never been there is not waited for. */
export async function keepBusConnected(address: string): Promise<LastingBus | null> {
  const connected = new Signal<[Bus]>();
  let current: Bus | null = null;
  let isClosed = false;

  async function connect(): Promise<boolean> {
    const bus = await connectToBus(address);
    if (isClosed) bus?.close();
    if (isClosed || !bus) return false;
    current = bus;
    void bus.closed.then(() => {
      current = null;
      retryAfter(FIRST_RETRY_MS);
    });
    connected.emit(bus);
    return true;
  }

  function retryAfter(ms: number): void {
    const retry = async () => isClosed || (await connect()) || retryAfter(Math.min(2 * ms, LONGEST_RETRY_MS));
    setTimeout(retry, ms).unref();
  }

  if (!(await connect())) return null;
  return {
    current: () => current,
    onConnected(listener) {
      if (current) listener(current);
      connected.listen(listener);
    },
    close() {
      isClosed = true;
      current?.close();
    },
  };
}
